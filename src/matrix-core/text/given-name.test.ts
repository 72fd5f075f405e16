/*
 * Checks what givenName leaves of a name: marks that turn text and line ends go, right-to-left
 * letters stay, and input with nothing visible or no string gives undefined.
 */
import { expect, test } from "vitest";
import { givenName } from "./given-name.ts";

test.each([
  ["a name that turns round what follows", "Kim\u202e gnp", "Kim gnp"],
  ["a turn that is never taken back", "\u2067\u202bAda", "Ada"],
  ["a name that runs from right to left", "\u05d3\u05e0\u05d4 \u200f(3)", "\u05d3\u05e0\u05d4 \u200f(3)"],
  ["a name on two lines", "Kim\r\n Lee", "Kim Lee"],
  ["nothing but marks", "\u202e \u2069", undefined],
  ["no text", { name: "Kim" }, undefined],
])("%s", (_, given, shown) => {
  expect(givenName(given)).toBe(shown);
});
