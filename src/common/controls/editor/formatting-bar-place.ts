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
  const field = scrollerOf(view.dom) ?? box;
  const first = view.coordsAtPos(from, 1);
  const last = view.coordsAtPos(to, -1);
  return {
    top: Math.max(first.top, field.top) - box.top,
    bottom: Math.min(last.bottom, field.bottom) - box.top,
    start: first.left - box.left,
    end: last.right - box.left,
    lines: Math.abs(first.top - last.top) < 1 ? "OneLine" : "SeveralLines",
    ceiling: (scrollerOf(host)?.top ?? 0) - box.top,
  };
}

/** Stands the bar over the selected text, inside its host; where it would be cut off there, under it. */
export function formattingBarPlace(selection: SelectionPlace, width: number, hostWidth: number): FormattingBarPlace {
  const { top, bottom, start, end, lines, ceiling } = selection;
  const anchor = lines === "OneLine" ? (start + end) / 2 : start;
  const left = Math.max(0, Math.min(anchor - width / 2, hostWidth - width));
  const margin = CORNER + POINTER_HALF;
  const pointer = Math.max(margin, Math.min(anchor - left, width - margin));
  const fitsOver = top - TIP_GAP - FORMATTING_BAR_HEIGHT >= ceiling;
  return fitsOver
    ? { left, side: "Over", tip: top - TIP_GAP, pointer }
    : { left, side: "Under", tip: bottom + TIP_GAP, pointer };
}
