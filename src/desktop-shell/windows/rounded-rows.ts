import type { Bounds, Size } from "../interface.ts";

/** A rectangle with round corners, `inset` from the edges of a larger one, as rows that don't overlap. */
export function roundedRows({ width, height }: Size, inset: number, radius: number): readonly Bounds[] {
  const edge = Math.round(inset);
  const corner = Math.round(radius);
  const [innerWidth, innerHeight] = [width - 2 * edge, height - 2 * edge];
  const corners = Array.from({ length: corner }, (_, row) => {
    // How far the circle has come in at the middle of the row.
    const indent = Math.round(corner - Math.sqrt(corner ** 2 - (corner - row - 0.5) ** 2));
    const across = { left: edge + indent, width: innerWidth - 2 * indent, height: 1 };
    return [
      { ...across, top: edge + row },
      { ...across, top: edge + innerHeight - 1 - row },
    ];
  });
  const middle = { left: edge, top: edge + corner, width: innerWidth, height: innerHeight - 2 * corner };
  return [middle, ...corners.flat()];
}
