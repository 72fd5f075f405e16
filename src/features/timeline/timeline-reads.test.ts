/*
 * Checks, pair by pair, when a display setting and a reader's rights reveal spoilers from the
 * start.
 */
import { expect, test } from "vitest";
import { everyRight } from "../../testing/stories.ts";
import { spoilersStartRevealed } from "./timeline-reads.ts";

/**
 * Differs from `everyRight` in this flag alone, so the "Moderated" rows turn on nothing else.
 */
const member = { ...everyRight, moderates: false };

test.each([
  ["Always", member, true],
  ["Moderated", everyRight, true],
  ["Moderated", member, false],
  ["Moderated", "Reading", false],
  ["Moderated", undefined, false],
  ["OnClick", everyRight, false],
  [undefined, everyRight, false],
] as const)("spoilers that are shown %s, to a reader with the rights %o: %s", (display, rights, revealed) => {
  expect(spoilersStartRevealed(display, rights)).toBe(revealed);
});
