/** Whether a message's text would show nothing. */
export const isBlankMarkdown = (markdown: string): boolean => markdown.trim() === "";

/** Whether a text shows as it is written: it holds no sign that may stand for a format. */
export const isPlainMarkdown = (markdown: string): boolean => !/[\\*_~`|<>[\]]/.test(markdown);

/** Whether an event comes from within a text that the reader edits. */
export const isInEditorField = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('[contenteditable="true"], [contenteditable="plaintext-only"]') !== null;
