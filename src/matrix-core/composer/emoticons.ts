import { type EditorDocument, withNodes } from "../../shared/markup/document.ts";

const WORD = /(?<!\S)\S+(?!\S)/g;

/**
 * The document with every emoticon that stands as a word of its own turned into its emoji; code stays as it is. In a text
 * that was edited only new ones are turned: whoever puts ":)" back where its emoji stood means just that.
 */
export function withEmoticons(
  document: EditorDocument,
  emojiOf: (text: string) => string | undefined,
  before: EditorDocument = [],
): EditorDocument {
  const known = new Set<string>();
  inLines(before, (text) => {
    for (const [word] of text.matchAll(WORD)) known.add(word);
    return text;
  });
  const turned = (word: string): string => {
    const emoji = known.has(word) ? undefined : emojiOf(word);
    return emoji === undefined || known.has(emoji) ? word : emoji;
  };
  return inLines(document, (text) => text.replace(WORD, turned));
}

/** The document with other texts in its lines, but the same code. */
const inLines = (document: EditorDocument, textOf: (text: string) => string): EditorDocument =>
  withNodes(document, (node) =>
    node.type === "pill" || node.marks.includes("code") ? node : { ...node, text: textOf(node.text) },
  );
