/*
 * Signs a known reader in again, by password or browser, or signs them out instead. Two hooks run
 * the two ways; the card is busy while either is under way, which blocks submitting and hides the
 * sign-out. The account and the page's own attempt together decide which stage and problem the
 * foot shows.
 */
import { useEffect, useRef, useState } from "react";
import { SIGNING_OUT, useSignOut } from "../../common/controls/account/use-sign-out.ts";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { PageCard } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";
import type { Account, ResumeWay } from "../../shared/core-port/account.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import { CardField } from "./card-field.tsx";
import { CardFoot } from "./card-foot.tsx";
import { canCancel, isSigningIn, problemLineOf, stageOf } from "./sign-in-lines.ts";
import { usePasswordAgain } from "./use-password-again.ts";
import { useSignInAttempt } from "./use-sign-in-attempt.ts";

/** Whose session is to go on, and how its homeserver lets them in again. */
export interface ResumeSubject {
  readonly userId: UserId;
  /**
   * With "Browser" the card has no field at all.
   */
  readonly way: ResumeWay;
  /** The device has lost its keys, and goes on as a new one. */
  readonly isKeyless: boolean;
}

interface ResumeCardProps {
  readonly core: Core;
  readonly account: Account;
  readonly resume: ResumeSubject;
}

/** Signs the same reader in again, on a device that still has their messages. */
export function ResumeCard({ core, account, resume: { userId, way, isKeyless } }: ResumeCardProps) {
  const { state, resume, cancel } = useSignInAttempt(core);
  const { problem: signOutProblem, signOut, signingOut, clearProblem } = useSignOut(core);
  const [password, setPassword] = useState("");
  // Stays null when no password is asked for, hence the optional call below.
  const field = useRef<HTMLInputElement>(null);
  const signingIn = isSigningIn(account, state);
  const busy = signingIn || signingOut;
  const problem = problemLineOf(state);

  useEffect(() => field.current?.focus(), []);
  usePasswordAgain(field, problem);
  useFocusBack(signingIn);

  return (
    <PageCard
      title="Sign in again"
      lead={
        isKeyless
          ? `The encryption keys of this device are damaged or out of date. Sign in as ${userId} again to get new ones. This device keeps its messages, and sends those that wait.`
          : `The homeserver asks ${userId} to sign in again. This device keeps its keys and messages.`
      }
      onSubmit={() => {
        // Turns away a submit during a sign-in or a sign-out, so that the two can't run against
        // each other.
        if (busy) return;
        // The foot prefers a sign-out problem to a sign-in problem. Left standing, an old one
        // would hide how this attempt ends.
        clearProblem();
        // Both ways go through this one call; for the browser the password is still the empty text
        // of the start.
        void resume(way, password);
      }}
    >
      {way === "Password" && (
        <CardField
          ref={field}
          label="Password"
          kind="Password"
          value={password}
          autoComplete="current-password"
          onChange={setPassword}
        />
      )}
      <CardFoot
        label="Sign in"
        canSubmit={!busy}
        stage={signingOut ? SIGNING_OUT : stageOf(account, state)}
        problem={signOutProblem ?? problem}
        onCancel={canCancel(account, state) ? cancel : undefined}
        actions={busy ? [] : [{ label: "Sign out", onPress: signOut }]}
      />
    </PageCard>
  );
}
