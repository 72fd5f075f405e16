import type { Editor } from "@tiptap/core";

/** Where the selected text lies, in pixels from the field's host. Of a long one, what can be seen counts. */
export interface SelectionPlace {
  readonly top: number;
  readonly bottom: number;
  /** The left edge of the selection's first character. */
  readonly start: number;
  /** The right edge of its last character. */
  readonly end: number;
  readonly lines: "OneLine" | "SeveralLines";
  /** The upper edge of what scrolls with the host in it, or of the window. */
  readonly ceiling: number;
  /** The lower edge of the same. */
  readonly floor: number;
}

interface FormattingBarPlace {
  readonly left: number;
  readonly side: "Over" | "Under";
  /** The height of the pointer's tip; the bar stands over or under it. */
  readonly tip: number;
  /** From the bar's left edge to the pointer's middle. */
  readonly pointer: number;
}

/** Seven buttons, a separator with room on both sides, and the card's padding and line. */
export const FORMATTING_BAR_WIDTH = 7 * 32 + 1 + 2 * 4 + 2 * 4 + 2;
/** A button, the card's padding and line, and the pointer. */
const FORMATTING_BAR_HEIGHT = 32 + 2 * 4 + 2 + 6;
const TIP_GAP = 6;
const POINTER_HALF = 6;
const CORNER = 8;

const scrollerOf = (element: Element): DOMRect | undefined => element.closest("[data-bar]")?.getBoundingClientRect();

/** Measures the selected text; none when nothing is selected. */
export function selectionPlace({ view, state }: Editor, host: Element): SelectionPlace | undefined {
  const { empty, from, to } = state.selection;
  if (empty) return undefined;
  const box = host.getBoundingClientRect();
  const room = scrollerOf(host);
  const field = scrollerOf(view.dom) ?? box;
  const first = view.coordsAtPos(from, 1);
  const last = view.coordsAtPos(to, -1);
  return {
    top: Math.max(first.top, field.top) - box.top,
    bottom: Math.min(last.bottom, field.bottom) - box.top,
    start: first.left - box.left,
    end: last.right - box.left,
    lines: Math.abs(first.top - last.top) < 1 ? "OneLine" : "SeveralLines",
    ceiling: (room?.top ?? 0) - box.top,
    floor: (room?.bottom ?? window.innerHeight) - box.top,
  };
}

/**
 * Stands the bar over the selected text, inside its host; where it would be cut off there, under it; and on the text
 * where that fills all there is.
 */
export function formattingBarPlace(selection: SelectionPlace, width: number, hostWidth: number): FormattingBarPlace {
  const { top, bottom, start, end, lines, ceiling, floor } = selection;
  const anchor = lines === "OneLine" ? (start + end) / 2 : start;
  const left = Math.max(0, Math.min(anchor - width / 2, hostWidth - width));
  const margin = CORNER + POINTER_HALF;
  const pointer = Math.max(margin, Math.min(anchor - left, width - margin));
  const highest = ceiling + FORMATTING_BAR_HEIGHT;
  const fitsUnder = bottom + TIP_GAP + FORMATTING_BAR_HEIGHT <= floor;
  return top - TIP_GAP < highest && fitsUnder
    ? { left, side: "Under", tip: bottom + TIP_GAP, pointer }
    : { left, side: "Over", tip: Math.max(top - TIP_GAP, highest), pointer };
}
