import type { Bounds, Size } from "../interface.ts";
import type { Edge } from "../pages/page-wire.ts";

/** The window's bounds once the pointer has dragged its edge by this much; the other edges stay where they are. */
export function draggedBounds(start: Bounds, edge: Edge, byX: number, byY: number, least: Size): Bounds {
  const along = (from: number, length: number, by: number, leastLength: number, first: boolean, last: boolean) => {
    if (!first && !last) return { from, length };
    const dragged = Math.max(leastLength, first ? length - by : length + by);
    return { from: first ? from + length - dragged : from, length: dragged };
  };
  const across = along(start.left, start.width, byX, least.width, edge.includes("w"), edge.includes("e"));
  const down = along(start.top, start.height, byY, least.height, edge.includes("n"), edge.includes("s"));
  return { left: across.from, top: down.from, width: across.length, height: down.length };
}
