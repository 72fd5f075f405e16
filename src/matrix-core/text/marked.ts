/*
 * Adds one mark to the text of a whole document and returns new blocks and nodes; the marks a node
 * already carries stay in front of the new one.
 */
import {
  type EditorDocument,
  joinedLine,
  type Line,
  type Mark,
  marksOf,
  pillNode,
} from "../../shared/markup/document.ts";

/** The whole text with a mark. Code blocks, which carry none, become plain lines. */
export function marked(document: EditorDocument, mark: Mark): EditorDocument {
  const withMark = (line: Line): Line =>
    joinedLine(
      line.map((node) =>
        node.type === "pill"
          ? pillNode(node.pill, [...marksOf(node), mark])
          : { ...node, marks: [...node.marks, mark] },
      ),
    );
  return document.flatMap((block): EditorDocument => {
    if (block.type === "paragraph") return [{ ...block, line: withMark(block.line) }];
    if (block.type === "blockquote") return [{ ...block, lines: block.lines.map(withMark) }];
    // Code "a\nb" gives two paragraphs; empty code still gives one, because split returns one
    // empty string.
    return block.text
      .split("\n")
      .map((text) => ({ type: "paragraph", line: withMark([{ type: "text", text, marks: [] }]) }));
  });
}
