import type { Size } from "../interface.ts";

export type Edge = "n" | "ne" | "e" | "se" | "s" | "sw" | "w" | "nw";

/** How far from the window's edge a press sizes it, and how much of an edge belongs to the corner. */
export const EDGE = 4;
const CORNER = 12;

/** The edge or corner that a place in the window belongs to, in the page's pixels. */
export function edgeAt(x: number, y: number, { width, height }: Size): Edge | undefined {
  const near = (distance: number, reach: number): boolean => distance >= 0 && distance < reach;
  const atEdge = [x, y, width - 1 - x, height - 1 - y].some((distance) => near(distance, EDGE));
  if (!atEdge) return undefined;
  const vertical = near(y, CORNER) ? "n" : near(height - 1 - y, CORNER) ? "s" : "";
  const horizontal = near(x, CORNER) ? "w" : near(width - 1 - x, CORNER) ? "e" : "";
  return `${vertical}${horizontal}` as Edge;
}
