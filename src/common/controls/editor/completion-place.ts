import { clamp, WINDOW_MARGIN } from "../cards/placing.ts";

/** An element's or a line's upper and lower edge in the window, in pixels. */
export interface Edges {
  readonly top: number;
  readonly bottom: number;
}

interface CompletionPlace {
  readonly top: number;
  /** What the card may take. */
  readonly height: number;
}

const GAP = 8;
/** With less room the card would show too few rows to choose from. */
const ENOUGH_HEIGHT = 200;

/**
 * Where the completion card stands: over the field's host, else under it, else over or under the caret's line, wherever
 * it first has enough room. So whatever is lit can be seen, and so can the line that the reader types in.
 */
export function completionPlace(host: Edges, caret: Edges, wanted: number, clientHeight: number): CompletionPlace {
  const foot = clientHeight - WINDOW_MARGIN;
  const rooms = [host, caret].flatMap(({ top, bottom }) => [
    { start: WINDOW_MARGIN, end: Math.min(top - GAP, foot), isAbove: true },
    { start: Math.max(bottom + GAP, WINDOW_MARGIN), end: foot, isAbove: false },
  ]);
  const enough = Math.min(wanted, ENOUGH_HEIGHT);
  const roomiest = rooms.reduce((best, room) => (room.end - room.start > best.end - best.start ? room : best));
  const { start, end, isAbove } = rooms.find((room) => room.end - room.start >= enough) ?? roomiest;
  const height = clamp(wanted, 0, end - start);
  return { top: isAbove ? end - height : start, height };
}
