import type { Editor } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import { AllSelection, Selection, TextSelection } from "@tiptap/pm/state";
import { hasSpoiler, linesOfCode } from "./code-block-node.ts";
import { pillWords } from "./pill-node.ts";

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
      toggleQuote(editor);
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

/** Makes one code block of the selected lines, or lines of the selected code. Where it would uncover words it does nothing. */
function toggleCodeBlock(editor: Editor): void {
  const { schema } = editor;
  remakeLines(editor, (lines) => {
    if (lines.some(hasSpoiler)) return lines;
    if (lines.every(isCode)) return lines.flatMap(linesOfCode);
    const text = lines.map((line) => line.textBetween(0, line.content.size, undefined, pillWords)).join("\n");
    return [schema.node("codeBlock", null, text ? schema.text(text) : undefined)];
  });
}

/** Takes the quote off the selected lines when all are quoted, else quotes them; beside code they only leave it. */
function toggleQuote(editor: Editor): void {
  // The framework doesn't know what to do with lines of which only some are quoted.
  if (editor.commands.toggleBlockquote()) return;
  remakeLines(editor, (lines) => (lines.some(isCode) ? lines : [editor.schema.node("blockquote", null, lines)]));
}

/**
 * Puts other blocks in place of the selected lines; a code block is one line here. Lines of a quote leave it first, and
 * its other lines stay quoted.
 */
function remakeLines({ state, view, schema }: Editor, make: (lines: readonly Node[]) => readonly Node[]): void {
  const { $from, $to } = state.selection;
  const linesBefore = $from.depth > 1 ? linesOf($from.node(1)).slice(0, $from.index(1)) : [];
  const linesAfter = $to.depth > 1 ? linesOf($to.node(1)).slice($to.index(1) + 1) : [];
  const lines = state.doc.children.slice($from.index(0), $to.index(0) + 1).flatMap(linesOf);
  const made = Fragment.from(make(lines.slice(linesBefore.length, lines.length - linesAfter.length)));

  const quoted = (kept: readonly Node[]) =>
    Fragment.from(kept.length > 0 ? schema.node("blockquote", null, kept) : undefined);
  const start = $from.before(1);
  const step = state.tr.replaceWith(start, $to.after(1), quoted(linesBefore).append(made).append(quoted(linesAfter)));
  const from = start + quoted(linesBefore).size;
  step.setSelection(TextSelection.between(step.doc.resolve(from + 1), step.doc.resolve(from + made.size - 1)));
  view.dispatch(step.scrollIntoView());
}

const isCode = ({ type }: Node): boolean => type.spec.code === true;

const linesOf = (block: Node): readonly Node[] => (block.type.name === "blockquote" ? block.children : [block]);
