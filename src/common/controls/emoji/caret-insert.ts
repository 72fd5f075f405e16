import { type RefObject, useLayoutEffect, useRef } from "react";

/** A field's selection, in the text offsets that the field reports. */
interface TextSelection {
  readonly start: number;
  readonly end: number;
}

/**
 * The text with an insert in place of the selection, or at its end without one, and the caret after the insert. The whole
 * text is selected for whoever comes to the field by Tab; that is none of theirs.
 */
export function insertedAtCaret(
  text: string,
  selection: TextSelection | undefined,
  insert: string,
): { readonly text: string; readonly caret: number } {
  const isWhole = selection?.start === 0 && selection.end === text.length;
  const { start, end } = selection && !isWhole ? selection : { start: text.length, end: text.length };
  return { text: text.slice(0, start) + insert + text.slice(end), caret: start + insert.length };
}

function selectionOf(field: HTMLInputElement | null): TextSelection | undefined {
  const start = field?.selectionStart ?? undefined;
  return start === undefined ? undefined : { start, end: field?.selectionEnd ?? start };
}

/** Gives the function that inserts a text at a field's caret and puts the focus back there. */
export function useCaretInsert(
  field: RefObject<HTMLInputElement | null>,
  value: string,
  onChange: (text: string) => void,
): (text: string) => void {
  const pending = useRef<number>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies(value): the caret can stand in the new text only once the field has it.
  useLayoutEffect(() => {
    const caret = pending.current;
    if (caret === undefined || !field.current) return;
    pending.current = undefined;
    field.current.focus();
    field.current.setSelectionRange(caret, caret);
  }, [field, value]);

  return (insert) => {
    const { text, caret } = insertedAtCaret(value, selectionOf(field.current), insert);
    pending.current = caret;
    onChange(text);
  };
}
