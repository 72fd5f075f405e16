/*
 * Runs rejectionOf over four failures: a string `kind` on the value survives whatever class
 * carries it, while a TypeError or a bare null falls back to "Failed" with a message drawn from
 * the value itself.
 */
import { expect, test } from "vitest";
import { CoreError } from "../../shared/core-error.ts";
import { rejectionOf } from "./rejection.ts";

const REFUSED = { kind: "Store", message: "the disk is full" };

test.each([
  ["the core host's own refusal", new CoreError(REFUSED), REFUSED],
  ["the Matrix core's, which has a class of its own", Object.assign(new Error(REFUSED.message), REFUSED), REFUSED],
  ["a fault in the code", new TypeError("x is undefined"), { kind: "Failed", message: "x is undefined" }],
  ["what is no error at all", null, { kind: "Failed", message: "null" }],
])("a failure leaves the process with its kind: %s", (_, failure, rejection) => {
  expect(rejectionOf(failure)).toEqual(rejection);
});
