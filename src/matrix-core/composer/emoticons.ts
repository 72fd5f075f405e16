import type { EditorDocument, Line } from "../../shared/markup/document.ts";

/** The document with every emoticon that stands as a word of its own turned into its emoji; code stays as it is. */
export function withEmoticons(document: EditorDocument, emojiOf: (text: string) => string | undefined): EditorDocument {
  const turned = (line: Line): Line =>
    line.map((node) =>
      node.type === "pill" || node.marks.includes("code")
        ? node
        : { ...node, text: node.text.replace(/(?<!\S)\S+(?!\S)/g, (word) => emojiOf(word) ?? word) },
    );
  return document.map((block) => {
    if (block.type === "paragraph") return { ...block, line: turned(block.line) };
    return block.type === "blockquote" ? { ...block, lines: block.lines.map(turned) } : block;
  });
}
