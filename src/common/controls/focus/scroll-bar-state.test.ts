/*
 * Runs chains of events through the reducer from the resting state, with made-up times in place of
 * a real clock.
 */
import { expect, it } from "vitest";
import { isScrollBarShown, nextScrollBarState, SCROLL_BAR_AT_REST, type ScrollBarEvent } from "./scroll-bar-state.ts";

const after = (...events: readonly ScrollBarEvent[]): boolean =>
  isScrollBarShown(events.reduce(nextScrollBarState, SCROLL_BAR_AT_REST));

it("shows the bar under the pointer and until the hold of the last scroll is over", () => {
  expect(after()).toBe(false);
  expect(after({ kind: "PointerEntered" })).toBe(true);
  expect(after({ kind: "PointerEntered" }, { kind: "Scrolled", at: 0 }, { kind: "PointerLeft" })).toBe(true);
  const twoScrolls: readonly ScrollBarEvent[] = [
    { kind: "Scrolled", at: 0 },
    { kind: "Scrolled", at: 500 },
  ];
  // The second scroll moved the end to 500 + 800 = 1300, so this timer is early.
  expect(after(...twoScrolls, { kind: "Elapsed", at: 800 })).toBe(true);
  // The hold ends at 1300 itself, not after it.
  expect(after(...twoScrolls, { kind: "Elapsed", at: 1300 })).toBe(false);
});
