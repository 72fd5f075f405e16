import { coldStarts, medianMegabytes, medianOf } from "./cold-starts.ts";
import { atMost, type Figure, plain } from "./figure.ts";
import { ROOMS } from "./prepared-reader.ts";

/** One start differs from the next by a tenth: fewer would tell little of a bar. */
const STARTS = 21;

/** A cold start as its reader sees it, beside an empty window of the same engine with the same switches. */
export async function run(): Promise<Figure[]> {
  const { empty, apps } = await coldStarts(STARTS);
  const app = apps[0] ?? [];
  const emptyPaint = medianOf(empty, "first paint");
  const inEmptyWindows = (part: string, bar: number): Figure =>
    atMost(`${part}, in first paints of an empty window`, medianOf(app, part) / emptyPaint, bar);
  return [
    plain("an empty window's first paint", emptyPaint, "ms"),
    inEmptyWindows("first paint", 1.4),
    inEmptyWindows("rooms' list", 1.6),
    inEmptyWindows("open room's text", 1.6),
    atMost("message box, after the text", medianOf(app, "message box") - medianOf(app, "open room's text"), 0, "ms"),
    plain("memory of an empty window", medianMegabytes(empty), "MB"),
    atMost(`with ${ROOMS} rooms, in empty windows`, medianMegabytes(app) / medianMegabytes(empty), 1.75),
  ];
}
