/*
 * Checks the arithmetic of placing.ts without a browser: boxes go in as plain numbers and places
 * come out. A window, a card and a target of fixed size serve nearly all cases, so each expected
 * number can be worked out by hand from the gaps and the margin of 11.
 */
import { describe, expect, it } from "vitest";
import { besideSide, type CardAnchor, placeCard, placeTooltip } from "./placing.ts";

/**
 * With this card the greatest left inside the margin is 1000 - 11 - 100 = 889, and the greatest
 * top 800 - 11 - 60 = 729.
 */
const WINDOW = { width: 1000, height: 800 };
const CARD = { width: 100, height: 60 };
/**
 * Its right edge lies at 450, its bottom at 320 and its centre at 425, 310.
 */
const target = { left: 400, top: 300, width: 50, height: 20 };
const at = (left: number) => ({ ...target, left });

describe("placeCard", () => {
  // Near an edge the card flips to the point's other side: 950 + 100 passes 989, so it starts at
  // 850. From 1300 the flip gives 1200, still outside, and the clamp brings it to 889.
  const cases: readonly [string, CardAnchor, { left: number; top: number }][] = [
    ["from a point to the right and down", { kind: "Point", x: 50, y: 70 }, { left: 50, top: 70 }],
    ["from a point in the window's corner", { kind: "Point", x: 4, y: 2 }, { left: 4, top: 2 }],
    ["back from a point near the edges", { kind: "Point", x: 950, y: 760 }, { left: 850, top: 700 }],
    ["inside from a point that is outside", { kind: "Point", x: 1300, y: 760 }, { left: 889, top: 700 }],
    ["beside, on the right", { kind: "Beside", target, gap: 2 }, { left: 452, top: 300 }],
    ["beside, on the asked left", { kind: "Beside", target, gap: 2, side: "Left" }, { left: 298, top: 300 }],
    ["right for want of room left", { kind: "Beside", target: at(20), gap: 2, side: "Left" }, { left: 72, top: 300 }],
    ["left for want of room right", { kind: "Beside", target: at(900), gap: 2 }, { left: 798, top: 300 }],
    ["above the right edge", { kind: "AboveRightEdge", target }, { left: 350, top: 236 }],
    ["above the left edge by its gap", { kind: "AboveLeftEdge", target, gap: 10 }, { left: 400, top: 230 }],
    ["under the right edge", { kind: "UnderRightEdge", target }, { left: 350, top: 328 }],
    ["under a bar's line", { kind: "UnderLineRightEdge", target }, { left: 350, top: 323 }],
    ["on a bar's line", { kind: "OnLineRightEdge", target }, { left: 350, top: 319 }],
    ["under the left edge", { kind: "UnderLeftEdge", target }, { left: 400, top: 328 }],
    ["under the centre", { kind: "UnderCentre", target }, { left: 375, top: 324 }],
    ["pushed inside", { kind: "UnderLeftEdge", target: at(980) }, { left: 889, top: 328 }],
  ];
  it.each(cases)("places a card %s", (_, anchor, place) => {
    expect(placeCard(anchor, CARD, WINDOW)).toEqual(place);
  });

  it("keeps the near margin of a window that is too small, on the side asked for", () => {
    const small = { width: 300, height: 300 };
    expect(placeCard({ kind: "Point", x: 200, y: 20 }, { width: 400, height: 60 }, small)).toEqual({
      left: 11,
      top: 20,
    });
    // Neither side has room: the left start is 100 - 2 - 150 = -52, the right one 152. The asked
    // side decides, and the clamp then gives 11 or 300 - 11 - 150 = 139.
    const between = { ...target, left: 100 };
    const wide = { width: 150, height: 60 };
    expect(placeCard({ kind: "Beside", target: between, gap: 2, side: "Left" }, wide, small).left).toBe(11);
    expect(placeCard({ kind: "Beside", target: between, gap: 2 }, wide, small).left).toBe(139);
  });
});

describe("placeTooltip", () => {
  // Above the target there is 300 - 8 - 11 = 281 of room, below it 800 - 11 - 328 = 461. A card
  // 900 high fits in neither and goes to the larger one.
  it.each([
    ["above its control", target, CARD, { side: "Above", left: 375, top: 232, room: 281, pointer: 50 }],
    ["below it without room above", { ...target, top: 20 }, CARD, { side: "Below", top: 48, room: 741 }],
    ["below it, as high as fits", target, { width: 100, height: 900 }, { side: "Below", top: 328, room: 461 }],
    ["above it, as high as fits", { ...target, top: 700 }, { width: 100, height: 900 }, { side: "Above", top: 11 }],
  ])("stands %s", (_, control, card, place) => {
    expect(placeTooltip("Above", control, card, WINDOW)).toMatchObject(place);
  });
  it("keeps its pointer off the card's ends at the window's edge", () => {
    // The control's centre at 2.5 lies left of the card's start at 11, so the pointer would stand
    // at -8.5 and is held at 14.
    const narrow = { ...target, left: 0, width: 5 };
    expect(placeTooltip("Above", narrow, CARD, WINDOW)).toMatchObject({ left: 11, pointer: 14 });
  });
  it("stays at the right when asked, whatever the room", () => {
    // The left is 940 + 50 + 13, past the window's width of 1000: this side is never clamped
    // across, only along its height.
    expect(placeTooltip("Right", at(940), CARD, WINDOW)).toMatchObject({
      side: "Right",
      left: 1003,
      top: 280,
      pointer: 30,
    });
  });
});

it("finds the roomier side of a target", () => {
  // The centres are 425 and 505, on either side of the window's middle at 500.
  expect([besideSide(at(400), 1000), besideSide(at(480), 1000)]).toEqual(["Right", "Left"]);
});
