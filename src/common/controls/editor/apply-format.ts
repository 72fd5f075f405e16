import type { Editor } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import { AllSelection, Selection, TextSelection } from "@tiptap/pm/state";
import { pillText } from "../../../shared/markup/document.ts";
import { pillOfAttributes } from "../../../shared/markup/editor-tree.ts";
import { linesOfCode } from "./code-block-node.ts";

export type FormatKind = "Bold" | "Italic" | "Underline" | "Strikethrough" | "Quote" | "Code" | "Spoiler";

/** Gives the selected text a format, or takes it away where the text has it. */
export function applyFormat(editor: Editor, format: FormatKind): void {
  const { view, state } = editor;
  view.focus();
  if (state.selection instanceof AllSelection) {
    // The formats are made for texts from one letter to another.
    const [first, last] = [Selection.atStart(state.doc), Selection.atEnd(state.doc)];
    view.dispatch(state.tr.setSelection(TextSelection.between(first.$from, last.$to)));
  }
  switch (format) {
    case "Bold":
      editor.commands.toggleBold();
      break;
    case "Italic":
      editor.commands.toggleItalic();
      break;
    case "Underline":
      editor.commands.toggleUnderline();
      break;
    case "Strikethrough":
      editor.commands.toggleStrike();
      break;
    case "Spoiler":
      editor.commands.toggleMark("spoiler");
      break;
    case "Quote":
      editor.commands.toggleBlockquote();
      break;
    case "Code":
      if (isInOneLine(editor)) editor.commands.toggleCode();
      else toggleCodeBlock(editor);
  }
}

function isInOneLine({ state }: Editor): boolean {
  const { $from, $to } = state.selection;
  return $from.sameParent($to) && !$from.parent.type.spec.code;
}

/**
 * Makes one code block of the selected lines, or lines of the selected code. Lines of a quote leave it first, and its
 * other lines stay quoted.
 */
function toggleCodeBlock({ state, view, schema }: Editor): void {
  const { $from, $to } = state.selection;
  const first = $from.index(0);
  const last = $to.index(0);
  const blocks = Array.from({ length: last - first + 1 }, (_, index) => state.doc.child(first + index));
  const linesBefore = $from.depth > 1 ? linesOf($from.node(1)).slice(0, $from.index(1)) : [];
  const linesAfter = $to.depth > 1 ? linesOf($to.node(1)).slice($to.index(1) + 1) : [];
  const lines = blocks
    .flatMap(linesOf)
    .slice(linesBefore.length, linesAfter.length === 0 ? undefined : -linesAfter.length);

  const text = lines.map((line) => line.textBetween(0, line.content.size, undefined, pillWords)).join("\n");
  const quoted = (kept: readonly Node[]) => (kept.length > 0 ? [schema.node("blockquote", null, kept)] : []);
  const formatted = blocks.every(({ type }) => type.spec.code)
    ? linesOfCode(schema, text)
    : [schema.node("codeBlock", null, text ? schema.text(text) : undefined)];

  const start = $from.before(1);
  const before = Fragment.from(quoted(linesBefore));
  const made = Fragment.from(formatted);
  const step = state.tr.replaceWith(start, $to.after(1), before.append(made).append(Fragment.from(quoted(linesAfter))));
  const from = start + before.size;
  step.setSelection(TextSelection.between(step.doc.resolve(from + 1), step.doc.resolve(from + made.size - 1)));
  view.dispatch(step.scrollIntoView());
}

const linesOf = (block: Node): readonly Node[] => (block.type.name === "blockquote" ? block.children : [block]);

/** Code holds no pills: their words stay. */
function pillWords({ attrs }: Node): string {
  const pill = pillOfAttributes(attrs);
  return pill ? pillText(pill) : "";
}
