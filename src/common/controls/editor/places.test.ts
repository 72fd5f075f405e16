/*
 * Pins down, in plain numbers and without a page, where the completion card and the formatting bar
 * land as the room round the text shrinks.
 */
import { expect, test } from "vitest";
import { completionPlace } from "./completion-place.ts";
import { formattingBarPlace } from "./formatting-bar-place.ts";

// The card keeps 8 from what it stands by: 700 - 8 - 300 gives 392, and 170 + 8 gives 178. A
// shortened card starts at 11, so above a box at 260 it gets 260 - 8 - 11 = 241.
test.each([
  ["over the box", [700, 750], [710, 730], { top: 392, height: 300 }],
  ["over the box with the rows that fit, too", [260, 790], [760, 780], { top: 11, height: 241 }],
  ["under an edit at the top of the messages", [90, 170], [110, 130], { top: 178, height: 300 }],
  ["over the line of a text that fills the window", [60, 790], [760, 780], { top: 452, height: 300 }],
  ["under the first line of such a text", [60, 790], [80, 100], { top: 108, height: 300 }],
  ["in the roomier place where there is too little anywhere", [150, 700], [170, 660], { top: 11, height: 151 }],
] as const)("the completion card stands %s", (_, [top, bottom], [over, under], place) => {
  expect(completionPlace({ top, bottom }, { top: over, bottom: under }, 300, 800)).toEqual(place);
});

test("the formatting bar stands over the selected text, and under or on it where the messages' edges would cut it off", () => {
  const selection = { top: 20, bottom: 40, start: 100, end: 300, lines: "OneLine", floor: 500 } as const;
  // The selection's middle is 200, so a bar 240 wide starts at 80 and points at its own 120.
  const over = { left: 80, side: "Over", tip: 14, pointer: 120 };
  expect(formattingBarPlace({ ...selection, ceiling: -500 }, 240, 600)).toEqual(over);
  // The tip keeps 6 from the selection: 20 - 6 = 14 over it, 40 + 6 = 46 under it.
  expect(formattingBarPlace({ ...selection, ceiling: -10 }, 240, 600)).toEqual({ ...over, side: "Under", tip: 46 });
  expect(formattingBarPlace({ ...selection, ceiling: 0, floor: 90 }, 240, 600)).toEqual({ ...over, tip: 48 });
});
