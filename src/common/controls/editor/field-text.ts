import { documentOfMarkdown } from "../../../shared/markup/reader.ts";
import { markdownOf } from "../../../shared/markup/writer.ts";

/** Whether a message's text would show nothing. */
export const isBlankMarkdown = (markdown: string): boolean => markdown.trim() === "";

/** Whether a text shows as it is written: it holds no sign that may stand for a format. */
export const isPlainMarkdown = (markdown: string): boolean => !/[\\*_~`|<>[\]]/.test(markdown);

/** What a plain field holds, without the empty line that the engine keeps at the end for the caret to stand in. */
export const plainFieldText = (field: Element): string => field.textContent.replace(/\n$/, "");

/**
 * The text of a plain field in the message dialect: what was put there is in it already, and the signs of what was
 * typed since may stand for themselves.
 */
export function plainFieldMarkdown(text: string, given = ""): string {
  let start = 0;
  while (start < given.length && given[start] === text[start]) start += 1;
  let end = text.length;
  for (let last = given.length; last > start && end > start && given[last - 1] === text[end - 1]; last -= 1) end -= 1;
  const typed = text.slice(start, end);
  if (isPlainMarkdown(typed)) return text;
  return `${text.slice(0, start)}${markdownOf(documentOfMarkdown(typed, "Typed"))}${text.slice(end)}`;
}

/** Whether an event comes from within a text that the reader edits. */
export const isInEditorField = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('[contenteditable="true"], [contenteditable="plaintext-only"]') !== null;
