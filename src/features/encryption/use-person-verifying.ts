/*
 * Turns the verification store into the two actions that a person's menu or card needs, and
 * reports trouble by toast. Starting a verification gives the store a callback for when another
 * one is running. Withdrawing goes through `withdraw`, which catches the store's error itself,
 * since the action returns nothing that a caller could wait for.
 */
import { useMemo } from "react";
import type { PeopleActions } from "../../common/controls/people/profile-host.ts";
import { type ShowToast, useToast } from "../../common/controls/toasts/use-toast.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/encryption/use-person-verifying");

export type PersonVerifying = Pick<PeopleActions, "verifyPerson" | "withdrawVerification">;

/** What menus and cards of people offer about their identity. */
export function usePersonVerifying(verification: VerificationStore): PersonVerifying {
  const toast = useToast();
  // Keeps the same object between renders while the store and the toast function stay the same, so
  // effects or memos that depend on it don't run again needlessly.
  return useMemo(
    () => ({
      verifyPerson: ({ userId, displayName }) =>
        verification.verifyPerson({ userId, displayName }, () =>
          toast({ kind: "Failure", text: "Another verification is running. Finish it first." }),
        ),
      withdrawVerification: (person) => void withdraw(verification, toast, person),
    }),
    [verification, toast],
  );
}

async function withdraw(
  verification: VerificationStore,
  toast: ShowToast,
  { userId, displayName }: PersonFace,
): Promise<void> {
  try {
    await verification.withdraw(userId);
  } catch (error) {
    logger.warn("a person's verification could not be withdrawn", { userId, error });
    toast({
      kind: "Failure",
      text: `The verification of ${displayName} could not be withdrawn: ${reasonOf(error)}.`,
    });
  }
}
