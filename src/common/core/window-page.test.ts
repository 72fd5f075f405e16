/*
 * Checks the choice of the window's page as a table, its rows going in the order in which pageOf
 * asks its questions.
 */
import { expect, test } from "vitest";
import type { Account } from "../../shared/core-port/account.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import { pageOf } from "./window-page.ts";

const userId = "@ada:home" as UserId;
const signedIn: Account = { kind: "SignedIn", userId, sync: "Running" };

// Several rows hold conditions that compete, to pin which wins: closing beats a held set-up, and a
// soft logout leads to SignIn although recovery has passed. With recovery passed, the held flag
// alone decides between RecoverySetUp and Workspace.
test.each<[string, Parameters<typeof pageOf>]>([
  ["Closing", [{ kind: "Restoring" }, undefined, false, "BackingUpKeys"]],
  ["Closing", [signedIn, { kind: "Passed" }, true, "BackingUpKeys"]],
  ["None", [{ kind: "Restoring" }, undefined, true, undefined]],
  ["None", [{ kind: "SigningOut" }, { kind: "Passed" }, true, undefined]],
  ["SignIn", [{ kind: "SoftLoggedOut", userId, way: "Password" }, { kind: "Passed" }, true, undefined]],
  ["SignIn", [{ kind: "SigningIn", step: "Browser" }, undefined, false, undefined]],
  ["RecoveryWaiting", [signedIn, undefined, false, undefined]],
  ["RecoveryWaiting", [signedIn, { kind: "Checking" }, false, undefined]],
  ["RecoverySetUp", [signedIn, { kind: "SetUp" }, false, undefined]],
  ["RecoverySetUp", [signedIn, { kind: "Passed" }, true, undefined]],
  ["Workspace", [signedIn, { kind: "Passed" }, false, undefined]],
])("%s for %o", (page, choice) => {
  expect(pageOf(...choice)).toBe(page);
});
