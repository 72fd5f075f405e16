import { useRef, useState } from "react";
import type { Core } from "../../common/core/core.ts";
import type { System } from "../../common/core/system.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { ACCOUNT_PAGE_FAILED, resetProblemOf } from "./reset-problems.ts";

const logger = new Logger("features/encryption/use-reset-approval");

/** A reset that the reader approves on their account page. */
interface ResetApproval {
  readonly url: string;
  /** The core waits for the approval. */
  readonly waiting: boolean;
  readonly problem?: string;
}

const problemOf = (error: unknown): string =>
  error instanceof CoreError && error.kind === "NotApproved"
    ? "The reset was not approved within two minutes."
    : resetProblemOf(error);

/** Takes the reader to their account page and waits for the approval. What an approval left behind hears is dropped. */
export function useResetApproval(core: Core, system: System, onFinished: (recoveryKey: string) => void) {
  const [state, setState] = useState<ResetApproval>();
  const generation = useRef(0);

  const leave = (): void => {
    generation.current += 1;
    setState(undefined);
  };

  const approve = async (url: string): Promise<void> => {
    generation.current += 1;
    const own = generation.current;
    const isLeft = (): boolean => generation.current !== own;
    setState({ url, waiting: false });
    const opened = await system.openInBrowser(url);
    if (isLeft()) return;
    if (!opened) {
      setState({ url, waiting: false, problem: ACCOUNT_PAGE_FAILED });
      return;
    }
    setState({ url, waiting: true });
    try {
      const recoveryKey = await core.finishIdentityReset();
      if (isLeft()) return;
      leave();
      onFinished(recoveryKey);
    } catch (error) {
      if (isLeft()) return;
      logger.warn("the identity reset was not approved", { error });
      setState({ url, waiting: false, problem: problemOf(error) });
    }
  };

  const openAgain = async (): Promise<void> => {
    if (!state) return;
    if (!state.waiting) return approve(state.url);
    const own = generation.current;
    const opened = await system.openInBrowser(state.url);
    if (opened || generation.current !== own) return;
    // The approval may have failed meanwhile, which has its own problem.
    setState((now) => (now?.waiting ? { ...now, problem: ACCOUNT_PAGE_FAILED } : now));
  };

  return { state, approve, openAgain, leave };
}
