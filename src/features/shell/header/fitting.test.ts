/*
 * Checks `headerWidths` at the row widths where one part after another gives way: Files, the
 * search field, the title, then the other buttons. The channel's parts need 606 in all, so 700
 * leaves 94 for the topic.
 */
import { expect, test } from "vitest";
import { type HeaderButtonKind, headerWidths } from "./fitting.ts";

/** Threads, bell, pins, Files and the column's toggle. */
const CHANNEL: readonly HeaderButtonKind[] = ["Button", "Button", "Button", "Files", "Button"];
const none = undefined;

// At 295 all parts at their floors still lack 1, so Files goes. The rest needs 566, 271 too many:
// the field gives 100, the title 150, the first button 12 and the second 9.
test.each([
  // row, title, topic, buttons, field
  [700, 150, 94, [40, 40, 40, 40, 40], 244],
  [606, 150, 0, [40, 40, 40, 40, 40], 244],
  [605, 150, 0, [40, 40, 40, 39, 40], 244],
  [400, 56, 0, [40, 40, 40, 28, 40], 144],
  [296, 0, 0, [28, 28, 28, 28, 28], 144],
  [295, 0, 0, [28, 31, 40, none, 40], 144],
  [290, 0, 0, [28, 28, 38, none, 40], 144],
  [268, 0, 0, [28, 28, 28, none, 28], 144],
  [250, 90, 0, [40, 40, 40, none, 40], none],
  [100, 0, 0, [28, 28, 28, none, 28], none],
  [Number.POSITIVE_INFINITY, 150, 0, [40, 40, 40, 40, 40], 244],
])("a channel's header in a row of %d", (row, title, topic, buttons, field) => {
  expect(headerWidths(row, { title: 150, buttons: CHANNEL, field: true })).toEqual({ title, topic, buttons, field });
});

test("without a room only the toggle stands, at the row's end", () => {
  expect(headerWidths(500, { title: 0, buttons: ["Button"], field: false })).toEqual({
    title: 0,
    topic: 460,
    buttons: [40],
    field: undefined,
  });
});
