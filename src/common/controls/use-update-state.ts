import { useEffect, useState } from "react";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { UpdateState } from "../../shared/bridge/payloads.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("common/controls/use-update-state");

/** The page's reach to what keeps the app up to date. */
export type UpdateOperations = Pick<
  PageBridge,
  "currentUpdateState" | "onUpdateState" | "checkForUpdates" | "restartToUpdate"
>;

/** Follows where the updates stand; nothing until that is known. */
export function useUpdateState(updates: UpdateOperations): UpdateState | undefined {
  const [state, setState] = useState<UpdateState>();
  useEffect(() => {
    // The answer to the first question may come after a newer state.
    const take = (next: UpdateState): void =>
      setState((held) => (held === undefined || next.revision > held.revision ? next : held));
    let isFollowing = true;
    const stop = updates.onUpdateState(take);
    updates.currentUpdateState().then(
      (current) => isFollowing && take(current),
      (error) => logger.warn("a view could not read where the updates stand", { error }),
    );
    return () => {
      isFollowing = false;
      stop();
    };
  }, [updates]);
  return state;
}
