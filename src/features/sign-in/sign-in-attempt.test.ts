/*
 * Checks the pure step from one sign-in attempt to the next, without a page or a core: how
 * failures are worded, and what a new homeserver changes.
 */
import { expect, it } from "vitest";
import { CoreError } from "../../shared/core-error.ts";
import { FIRST_ATTEMPT, nextAttempt, type SignInAttempt, type SignInEvent } from "./sign-in-attempt.ts";

/**
 * The message "words" shows up in the expected line exactly where the reason is quoted.
 */
const failed = (kind: string): SignInEvent => ({ kind: "Failed", error: new CoreError({ kind, message: "words" }) });

// The kind "toString" is also the name of a method each object inherits. It must get the general
// line, not that function.
it.each([
  ["WrongPassword", "The user name or the password is wrong."],
  ["Network", "The homeserver could not be reached."],
  ["Forbidden", "The homeserver refused the sign-in: words."],
  ["NotOffered", "This homeserver is too old for Talvero. Whoever runs it can bring it up to date."],
  ["LoginFailed", "The homeserver refused the sign-in: words."],
  ["Failed", "Something went wrong. The log holds the details."],
  ["toString", "Something went wrong. The log holds the details."],
])("words a failure of kind %s", (kind, problem) => {
  expect(nextAttempt(FIRST_ATTEMPT, failed(kind)).outcome).toEqual({ kind: "Failed", problem });
});

it("counts a login that the reader cancelled in the browser as cancelled", () => {
  expect(nextAttempt(FIRST_ATTEMPT, failed("LoginCancelled")).outcome).toEqual({ kind: "Cancelled" });
});

// The second change finds nothing left to hide and has to return the very same object, which toBe
// checks by identity.
it("hides the password with a new homeserver, and keeps what the reader was told", () => {
  const refused: SignInAttempt = { passwordPart: true, outcome: { kind: "Failed", problem: "no" } };
  const hidden = nextAttempt(refused, { kind: "HomeserverChanged" });
  expect(hidden).toEqual({ ...refused, passwordPart: false });
  expect(nextAttempt(hidden, { kind: "HomeserverChanged" })).toBe(hidden);
});
