import type { Editor } from "@tiptap/core";

/** Where the selected text lies, in pixels from the field's host. */
export interface SelectionPlace {
  readonly top: number;
  /** The left edge of the selection's first character. */
  readonly start: number;
  /** The right edge of its last character. */
  readonly end: number;
  readonly lines: "OneLine" | "SeveralLines";
}

export interface FormattingBarPlace {
  readonly left: number;
  /** The height of the pointer's tip; the bar stands above it. */
  readonly tip: number;
  /** From the bar's left edge to the pointer's middle. */
  readonly pointer: number;
}

/** Seven buttons, a separator with room on both sides, and the card's padding and line. */
export const FORMATTING_BAR_WIDTH = 7 * 32 + 1 + 2 * 4 + 2 * 4 + 2;
const TIP_GAP = 6;
const POINTER_HALF = 6;
const CORNER = 8;

/** Measures the selected text; none when nothing is selected. */
export function selectionPlace({ view, state }: Editor, host: Element): SelectionPlace | undefined {
  const { empty, from, to } = state.selection;
  if (empty) return undefined;
  const box = host.getBoundingClientRect();
  const first = view.coordsAtPos(from, 1);
  const last = view.coordsAtPos(to, -1);
  return {
    top: first.top - box.top,
    start: first.left - box.left,
    end: last.right - box.left,
    lines: Math.abs(first.top - last.top) < 1 ? "OneLine" : "SeveralLines",
  };
}

/** Stands the bar over the selected text, inside its host. */
export function formattingBarPlace(
  { top, start, end, lines }: SelectionPlace,
  width: number,
  hostWidth: number,
): FormattingBarPlace {
  const anchor = lines === "OneLine" ? (start + end) / 2 : start;
  const left = Math.max(0, Math.min(anchor - width / 2, hostWidth - width));
  const margin = CORNER + POINTER_HALF;
  return { left, tip: top - TIP_GAP, pointer: Math.max(margin, Math.min(anchor - left, width - margin)) };
}
