import { plainFieldText } from "./field-text.ts";

/** Where the reader writes on in a field, in the steps of an arrow key: a letter may be made of several signs. */
export interface Caret {
  /** Without end where all of the text is selected. */
  readonly selected: number;
  readonly behind: number;
}

/** A caret that stands further from the text's end goes there, and a selection that begins further from it is dropped. */
const MOST_STEPS = 1000;
const letters = new Intl.Segmenter();

function stepsIn(text: string): number {
  let steps = 0;
  for (const _ of letters.segment(text)) {
    steps += 1;
    if (steps > MOST_STEPS) break;
  }
  return steps;
}

/** The caret in a field that holds plain text; none where the field doesn't have the focus. */
export function caretIn(field: Element): Caret | undefined {
  const selection = document.getSelection();
  if (document.activeElement !== field || !selection || selection.rangeCount === 0) return undefined;
  const range = selection.getRangeAt(0);
  const selected = range.toString();
  const isAll = selected !== "" && selected.length >= plainFieldText(field).length;
  const rest = range.cloneRange();
  rest.collapse(false);
  rest.setEnd(field, field.childNodes.length);
  return {
    selected: isAll ? Number.POSITIVE_INFINITY : stepsIn(selected),
    behind: stepsIn(rest.toString().replace(/\n$/, "")),
  };
}

/** Does for a field what its handle's operation of that name says. */
export function placeCaret({ selected, behind }: Caret): void {
  const selection = document.getSelection();
  if (!selection) return;
  if (selected === Number.POSITIVE_INFINITY) {
    // What is typed next takes the place of all of it.
    selection.modify("extend", "backward", "documentboundary");
  } else if (behind + selected <= MOST_STEPS) {
    for (let step = 0; step < behind; step += 1) selection.modify("move", "backward", "character");
    for (let step = 0; step < selected; step += 1) selection.modify("extend", "backward", "character");
  }
}
