/*
 * Pairs each recovery status and notice with the sentence and the buttons they should lead to.
 * Both functions run on every row, so a status can't gain a sentence without its actions being
 * checked too.
 */
import { expect, test } from "vitest";
import type { EncryptionNotice, RecoveryStatus } from "../../../shared/core-port/encryption.ts";
import { offeredRecoveryActions, recoveryStatusSentence } from "./recovery-offers.ts";

const unverified = { verification: { kind: "Unverified" } } as const;

// The order of the actions counts, because the section draws the first as its primary button.
// "Verify" is expected only for an unverified device, and not while a verification is running.
test.each<[RecoveryStatus | undefined, EncryptionNotice | undefined, RegExp | undefined, readonly string[]]>([
  [undefined, undefined, /^Checking/, []],
  ["Unknown", unverified, /^Checking/, []],
  ["Disabled", unverified, undefined, []],
  ["Enabled", unverified, /^Recovery is set up/, ["ChangeKey"]],
  ["WithoutBackup", {}, /^Your recovery key verifies a new device. Your homeserver keeps no backup/, ["ChangeKey"]],
  ["NotOffered", {}, /^Your homeserver keeps no backup/, []],
  ["Incomplete", { ...unverified, recovery: "ResetIdentity" }, /Reset your identity/, ["ResetIdentity"]],
  [
    "Incomplete",
    { ...unverified, recovery: "EnterKey" },
    /Enter your recovery key/,
    ["EnterKey", "Verify", "ResetIdentity"],
  ],
  ["Incomplete", { verification: { kind: "Running" } }, /Enter your recovery key/, ["EnterKey", "ResetIdentity"]],
])("recovery that is %s with the notice %j", (status, notice, sentence, actions) => {
  expect(offeredRecoveryActions(status, notice)).toEqual(actions);
  // A row without a sentence expects the empty string, so an unexpected sentence fails it.
  expect(recoveryStatusSentence(status, notice) ?? "").toMatch(sentence ?? /^$/);
});
