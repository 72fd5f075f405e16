/*
 * Checks `draggedBounds` from one start against a table of edge, pointer movement and expected
 * left, top, width and height.
 */
import { expect, it } from "vitest";
import type { Edge } from "../pages/page-wire.ts";
import { draggedBounds } from "./edge-drag.ts";

const START = { left: 100, top: 50, width: 1000, height: 600 };
const LEAST = { width: 940, height: 500 };

// Dragging "w" by 500 would leave 500, so the width stops at 940 and left at 100 + 1000 - 940 =
// 160.
it.each<[Edge, number, number, [number, number, number, number]]>([
  ["e", 30, 99, [100, 50, 1030, 600]],
  ["e", -500, 0, [100, 50, 940, 600]],
  ["w", 20, 0, [120, 50, 980, 600]],
  ["w", 500, 0, [160, 50, 940, 600]],
  ["n", 0, -20, [100, 30, 1000, 620]],
  ["nw", 500, 500, [160, 150, 940, 500]],
  ["se", 10, -20, [100, 50, 1010, 580]],
])("drags the edge %s by %i, %i", (edge, byX, byY, [left, top, width, height]) => {
  expect(draggedBounds(START, edge, byX, byY, LEAST)).toEqual({ left, top, width, height });
});
