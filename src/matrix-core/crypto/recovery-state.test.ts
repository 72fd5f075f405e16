/*
 * Pins down how one set of facts about an account's encryption turns into three answers: the
 * recovery status, the set-up step and the notice. Each table row lays its differences over a
 * common baseline, and the same merged facts go through all three functions, so a row also shows
 * that the answers agree. The functions share no state, so rows can be added or moved freely. A
 * separate test covers the time before there are any facts.
 */
import { expect, test } from "vitest";
import { type IdentityFacts, recoveryNoticeOf, recoveryStatusOf, recoveryStepOf } from "./recovery-state.ts";

/**
 * With nothing changed this gives "Enabled": the identity is here, the key opens everything and
 * the backup is in use. Rows state only what departs from it, so a change here shifts the meaning
 * of every row.
 */
const READY: IdentityFacts = {
  hasIdentity: true,
  offersIdentity: true,
  wantsApproval: false,
  holdsIdentity: true,
  isVerified: true,
  recoveryKey: "Opens",
  backup: "Used",
  hasOtherDevice: false,
};
/**
 * Without `as const` the backup would widen to `string` and no longer fit
 * `Partial<IdentityFacts>`.
 */
const NEW_DEVICE = { holdsIdentity: false, isVerified: false, backup: "Locked" } as const;

// The columns are name, differences, status, step and notice. "Lacks" shows why combinations
// matter: on a new device without another one, `refusalOf` gives "ResetIdentity" and the status is
// "Incomplete"; with the identity here it gives nothing, and the status is "Disabled".
test.each<[string, Partial<IdentityFacts>, string, object, string | undefined]>([
  ["everything in place", {}, "Enabled", { kind: "Passed" }, undefined],
  [
    "a fresh account",
    { hasIdentity: false, holdsIdentity: false, isVerified: false, recoveryKey: "None", backup: "None" },
    "Disabled",
    { kind: "SetUp" },
    undefined,
  ],
  [
    "a fresh account whose homeserver wants the reader's approval",
    {
      hasIdentity: false,
      wantsApproval: true,
      holdsIdentity: false,
      isVerified: false,
      recoveryKey: "None",
      backup: "None",
    },
    "Disabled",
    { kind: "SetUp", refusal: "ResetIdentity" },
    undefined,
  ],
  ["a new device with a recovery key", NEW_DEVICE, "Incomplete", { kind: "Passed" }, "EnterKey"],
  [
    "a new device whose keys lie on another one only",
    { ...NEW_DEVICE, recoveryKey: "None", hasOtherDevice: true },
    "Disabled",
    { kind: "SetUp", refusal: "OtherDevice" },
    undefined,
  ],
  [
    "a key backup from before there were identities",
    { hasIdentity: false, holdsIdentity: false, isVerified: false, recoveryKey: "None", backup: "Apart" },
    "Disabled",
    { kind: "SetUp", refusal: "RecoveryKey" },
    undefined,
  ],
  [
    "a recovery key that opens the identity, but not the backup",
    { ...NEW_DEVICE, backup: "Apart", hasOtherDevice: true },
    "Incomplete",
    { kind: "Passed" },
    "EnterKey",
  ],
  [
    "the same once it was entered",
    { backup: "Apart", hasOtherDevice: true },
    "Disabled",
    { kind: "SetUp", refusal: "RecoveryKey" },
    undefined,
  ],
  [
    "an old backup beside an identity that nobody can open",
    { ...NEW_DEVICE, recoveryKey: "None", backup: "Apart" },
    "Disabled",
    { kind: "SetUp", refusal: "RecoveryKey" },
    undefined,
  ],
  [
    "keys that nobody holds",
    { ...NEW_DEVICE, recoveryKey: "None" },
    "Disabled",
    { kind: "SetUp", refusal: "ResetIdentity" },
    undefined,
  ],
  [
    "a recovery key that opens too little, and no other device",
    { ...NEW_DEVICE, recoveryKey: "Lacks" },
    "Incomplete",
    { kind: "Passed" },
    "ResetIdentity",
  ],
  [
    "a backup that nobody can open, with the identity here",
    { recoveryKey: "None", backup: "Locked" },
    "Disabled",
    { kind: "SetUp" },
    undefined,
  ],
  [
    "a recovery that was not set up to its end",
    { recoveryKey: "Lacks", backup: "None" },
    "Disabled",
    { kind: "SetUp" },
    undefined,
  ],
  ["a backup that somebody has deleted", { backup: "None" }, "Disabled", { kind: "SetUp" }, undefined],
  ["a recovery key of an older identity", { recoveryKey: "Lacks" }, "Disabled", { kind: "SetUp" }, undefined],
  ["a homeserver without a key backup", { backup: "NotOffered" }, "WithoutBackup", { kind: "Passed" }, undefined],
  [
    "a homeserver without identities",
    { hasIdentity: false, offersIdentity: false, holdsIdentity: false, isVerified: false },
    "Enabled",
    { kind: "Passed" },
    undefined,
  ],
  [
    "a homeserver without either",
    {
      hasIdentity: false,
      offersIdentity: false,
      holdsIdentity: false,
      isVerified: false,
      recoveryKey: "None",
      backup: "NotOffered",
    },
    "NotOffered",
    { kind: "Passed" },
    undefined,
  ],
  [
    "an account with a key backup but no identity",
    { hasIdentity: false, holdsIdentity: false, isVerified: false, backup: "Locked" },
    "Incomplete",
    { kind: "Passed" },
    "EnterKey",
  ],
])("%s", (_, difference, status, step, notice) => {
  const facts = { ...READY, ...difference };
  expect(recoveryStatusOf(facts)).toBe(status);
  // The flag counts only while facts are undefined, so `false` changes nothing here. `toEqual`
  // compares by content, as the step is a new object at each call.
  expect(recoveryStepOf(facts, false)).toEqual(step);
  expect(recoveryNoticeOf(facts)).toBe(notice);
});

test("until the first check, the step is what the last run had found", () => {
  // Without facts the status is "Unknown", and the flag alone decides between the two kinds.
  expect(recoveryStepOf(undefined, true)).toEqual({ kind: "Passed" });
  expect(recoveryStepOf(undefined, false)).toEqual({ kind: "Checking" });
});
