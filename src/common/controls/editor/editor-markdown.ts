import type { Editor } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import { Node, type Schema, Slice } from "@tiptap/pm/model";
import { Selection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { type EditorDocument, joinedLine } from "../../../shared/markup/document.ts";
import { documentJson, documentOfJson, type EditorNode } from "../../../shared/markup/editor-tree.ts";
import { documentOfMarkdown } from "../../../shared/markup/reader.ts";
import { markdownForOthers, markdownOf } from "../../../shared/markup/writer.ts";
import { hasSpoiler } from "./code-block-node.ts";
import { PREVIEW_KEY } from "./editor-preview.ts";
import { pillWords } from "./pill-node.ts";

/** The markdown of the documents written last; a document never changes, so each is written once. */
const written = new WeakMap<Node, string>();

/** The field's content in the message dialect. */
export function editorMarkdown({ state: { doc } }: Editor): string {
  const known = written.get(doc);
  if (known !== undefined) return known;
  const markdown = markdownOf(documentOfJson(doc.toJSON() as EditorNode));
  written.set(doc, markdown);
  return markdown;
}

const nodeOf = (schema: Schema, document: EditorDocument): Node => Node.fromJSON(schema, documentJson(document));

/**
 * Puts a text in place of everything in the field, with the caret at its end. Nobody is told of a change, and undoing
 * neither takes the text away nor brings back what stood there before.
 */
export function putMarkdown(editor: Editor, markdown: string): void {
  const { state, view } = editor;
  const selection = document.getSelection();
  // Without the focus the engine's caret would come to stand at the new text's start, and stay there as the focus comes back.
  if (!view.hasFocus() && view.dom.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
  const { content } = nodeOf(state.schema, documentOfMarkdown(markdown));
  const step = state.tr.replace(0, state.doc.content.size, new Slice(content, 0, 0));
  view.dispatch(
    step
      .setSelection(Selection.atEnd(step.doc))
      .setStoredMarks(null)
      .setMeta("addToHistory", false)
      .setMeta("preventUpdate", true)
      .setMeta("preventClearDocument", true),
  );
  // Plugins that a state didn't have begin anew in the next one, the undo history among them.
  const { plugins } = view.state;
  const kept = plugins.filter((plugin) => plugin.spec.key === PREVIEW_KEY);
  view.updateState(view.state.reconfigure({ plugins: kept }).reconfigure({ plugins }));
}

/** What was copied last from a field, and its text on the clipboard, by which it is known again. */
let copied: { readonly text: string; readonly document: EditorDocument } | undefined;

/** A copied piece of the document as the text on the clipboard. What lies inside a code block is copied as it stands. */
export function sliceMarkdown({ content, openStart, openEnd }: Slice): string {
  const first = content.firstChild;
  if (first && content.childCount === 1 && first.type.spec.code && openStart > 0 && openEnd > 0) {
    const text = first.textContent;
    const lines = text.split("\n").map((line) => joinedLine([{ type: "text", text: line, marks: [] }]));
    copied = { text, document: lines.map((line) => ({ type: "paragraph", line })) };
  } else {
    const nodes = content.toJSON() as readonly EditorNode[] | null;
    const blocks = first?.isInline ? [{ type: "paragraph", content: nodes ?? [] }] : (nodes ?? []);
    const document = documentOfJson({ type: "doc", content: blocks });
    copied = { text: markdownForOthers(document), document };
  }
  return copied.text;
}

/** Puts a pasted text in place of the selection: as markdown, or as it stands inside a code block. */
export function pasteMarkdown(view: EditorView, pasted: string): void {
  const { tr: step, schema, selection } = view.state;
  const { $from, $to } = selection;
  const text = pasted.replace(/\r\n?/g, "\n");
  const own = text === copied?.text ? nodeOf(schema, copied.document) : undefined;
  if ($from.parent.type.spec.code && $from.sameParent($to) && !(own && hasSpoiler(own))) {
    step.insertText(own ? own.textBetween(0, own.content.size, "\n", pillWords) : text);
  } else {
    const { content } = own ?? nodeOf(schema, documentOfMarkdown(text, "Elsewhere"));
    const end = openEnd(content.lastChild);
    step.replaceSelection(new Slice(content, openEnd(content.firstChild), end));
    const isAtLineEnd = $from.parentOffset > 0 && $to.parentOffset === $to.parent.content.size;
    if (end === 0 && isAtLineEnd) dropEmptyLine(step, $to.pos);
  }
  view.dispatch(closeHistory(step).scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
  // What is typed right after it is undone without it.
  view.dispatch(closeHistory(view.state.tr));
}

/** Takes out what a quote or a code block, pasted at a line's end, left of that line behind itself. */
function dropEmptyLine(step: Transaction, position: number): void {
  const $rest = step.doc.resolve(step.mapping.map(position));
  const { parent, depth } = $rest;
  if (!parent.isTextblock || parent.content.size > 0 || $rest.node(depth - 1).childCount === 1) return;
  step.delete($rest.before(), $rest.after());
  step.setSelection(Selection.near(step.doc.resolve($rest.before()), -1));
}

/** Only a line joins the line at the caret; a quote or a code block stays one. */
const openEnd = (block: Node | null): number => (block?.type.name === "paragraph" ? 1 : 0);
