/*
 * Checks the ring's arithmetic on plain boxes, without a page: how far it grows beyond the
 * control, and how much is cut at each side.
 */
import { expect, it } from "vitest";
import { ringPlaceOf } from "./ring-place.ts";

const viewport = { left: 100, top: 100, right: 300, bottom: 300 };
const outline = { line: 4, offset: 0, radius: 8 };

it("covers the band of the control's outline and cuts it one line beyond the viewport", () => {
  const inside = { left: 120, top: 120, right: 200, bottom: 140 };
  expect(ringPlaceOf(inside, outline, viewport)).toEqual({
    left: 116,
    top: 116,
    width: 88,
    height: 28,
    radius: 12,
    clip: { top: 0, right: 0, bottom: 0, left: 0 },
  });
  // The ring would span 86 to 334 across and 76 to 324 down, but may show only from 96 to 304 both
  // ways.
  const scrolledOut = { left: 90, top: 80, right: 330, bottom: 320 };
  expect(ringPlaceOf(scrolledOut, outline, viewport).clip).toEqual({ top: 20, right: 30, bottom: 20, left: 10 });
});

it("stays square round a square control, and grows by the outline's offset", () => {
  const control = { left: 120, top: 120, right: 200, bottom: 140 };
  expect(ringPlaceOf(control, { line: 4, offset: 2, radius: 0 }, viewport)).toMatchObject({ left: 114, radius: 0 });
});
