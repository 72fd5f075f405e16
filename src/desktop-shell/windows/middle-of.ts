import type { Bounds, Size } from "../interface.ts";

/** Where a window of a size stands in the middle of an area. It is no larger than that. */
export function inMiddleOf(area: Bounds, size: Size): Bounds {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  const left = Math.round(area.left + (area.width - width) / 2);
  const top = Math.round(area.top + (area.height - height) / 2);
  return { left, top, width, height };
}
