import { useReducer, useRef } from "react";
import { useNewest } from "../../common/controls/use-newest.ts";
import type { Core } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { FIRST_ATTEMPT, nextAttempt, type SignInAttempt, type SignInStep } from "./sign-in-attempt.ts";

const logger = new Logger("features/sign-in/use-sign-in-attempt");

/** Signs in step by step. No operation fails: how one ends is in `state`, or only in the log. */
interface SignInAttempts {
  readonly state: SignInAttempt;
  /** Asks the homeserver how it signs people in; once it has asked for a password, signs in with it. */
  readonly signIn: (homeserver: string, user: string, password: string) => Promise<void>;
  readonly resume: (way: ResumeWay, password: string) => Promise<void>;
  readonly cancel: () => Promise<void>;
  /** Takes what the field holds now, trimmed. */
  readonly homeserverChanged: (homeserver: string) => void;
}

/** The attempts of one card. What an overtaken or cancelled one still hears changes nothing. */
export function useSignInAttempt(core: Core): SignInAttempts {
  const [state, tell] = useReducer(nextAttempt, FIRST_ATTEMPT);
  const attempts = useNewest();
  const typedHomeserver = useRef("");

  const begin = (step: SignInStep): (() => boolean) => {
    tell({ kind: "Started", step });
    return attempts.next();
  };
  const failed = (error: unknown, isCurrent: () => boolean): void => {
    logger.warn("the sign-in failed", { kind: error instanceof CoreError ? error.kind : undefined, error });
    if (isCurrent()) tell({ kind: "Failed", error });
  };
  const settle = async (call: Promise<unknown>, isCurrent: () => boolean): Promise<void> => {
    try {
      await call;
      if (isCurrent()) tell({ kind: "Succeeded" });
    } catch (error) {
      failed(error, isCurrent);
    }
  };

  const askWay = async (homeserver: string): Promise<void> => {
    typedHomeserver.current = homeserver;
    const isCurrent = begin("AskingServer");
    try {
      const way = await core.signInWay(homeserver);
      if (!isCurrent()) return;
      if (typedHomeserver.current !== homeserver) {
        // Else a password for the server in the field would go to one that was never asked.
        tell({ kind: "WayOutdated" });
        return;
      }
      tell({ kind: "WayAnswered", way });
      if (way === "Browser") await settle(core.signInWithBrowser(homeserver), isCurrent);
    } catch (error) {
      failed(error, isCurrent);
    }
  };

  return {
    state,
    signIn: (homeserver, user, password) => {
      if (!state.passwordPart) return askWay(homeserver);
      const isCurrent = begin("Password");
      return settle(core.signInWithPassword(homeserver, user, password), isCurrent);
    },
    resume: (way, password) => {
      const isCurrent = begin(way);
      return settle(way === "Browser" ? core.resumeWithBrowser() : core.resumeWithPassword(password), isCurrent);
    },
    cancel: async () => {
      attempts.end();
      tell({ kind: "Cancelled" });
      try {
        await core.cancelSignIn();
      } catch (error) {
        logger.warn("the sign-in could not be cancelled", { error });
      }
    },
    homeserverChanged: (homeserver) => {
      typedHomeserver.current = homeserver;
      tell({ kind: "HomeserverChanged" });
    },
  };
}
