import { type Editor, textblockTypeInputRule } from "@tiptap/core";
import { CodeBlock } from "@tiptap/extension-code-block";
import type { Node, Schema } from "@tiptap/pm/model";
import { Plugin, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import styles from "../code/code-block.module.css";

/** The lines of a code as lines of the text. */
export const linesOfCode = (schema: Schema, text: string): readonly Node[] =>
  text.split("\n").map((line) => schema.node("paragraph", null, line ? schema.text(line) : undefined));

/** Makes code of the line at the caret when it holds nothing but a fence with its language; tells whether it did. */
export function openTypedFence({ state, view, schema }: Editor): boolean {
  const { empty, $from } = state.selection;
  const { parent } = $from;
  const language = FENCE_LINE.exec(parent.textContent)?.[1];
  const isAtEnd = empty && $from.parentOffset === parent.content.size;
  if (language === undefined || !isAtEnd || $from.depth > 1 || parent.type.spec.code) return false;
  const start = $from.before();
  const step = state.tr.replaceWith(start, $from.after(), schema.node("codeBlock", { language: language || null }));
  view.dispatch(step.setSelection(TextSelection.create(step.doc, start + 1)).scrollIntoView());
  return true;
}

const FENCE_LINE = /^```([\w+#.-]*)$/;

/** The fence that ends code: its last line, or behind the only one. */
const LAST_FENCE = /(?:\n|(?<=^[^\n`]*[^\s`])[ \t]*)```$/;

/** Ends code at the last character of its fence: the text goes on below it. */
function closeTypedFence({ state, dispatch }: EditorView, from: number, to: number, typed: string): boolean {
  const { $from } = state.selection;
  const { parent } = $from;
  if (from !== to || from !== $from.end() || !parent.type.spec.code) return false;
  const fence = LAST_FENCE.exec(`${parent.textContent}${typed}`);
  if (!fence) return false;
  const step = state.tr.delete(from - fence[0].length + typed.length, from);
  const below = step.mapping.map($from.after());
  step.insert(below, state.schema.node("paragraph"));
  dispatch(step.setSelection(TextSelection.create(step.doc, below + 1)).scrollIntoView());
  return true;
}

/**
 * Code that stands as it is typed, between fences or not. Backspace at the start of a message's first block, or in an
 * empty one, ends it.
 */
export const CodeBlockNode = CodeBlock.extend({
  // Behind a word a blank opens nothing: "```npm install```" is no code in the language npm.
  addInputRules() {
    return [textblockTypeInputRule({ find: /^```\s$/, type: this.type })];
  },
  addKeyboardShortcuts() {
    return {
      ...this.parent?.(),
      Backspace: ({ editor: { state, view, schema } }) => {
        const { empty, $from } = state.selection;
        const { parent } = $from;
        if (!empty || parent.type !== this.type || ($from.pos > 1 && parent.content.size > 0)) return false;
        const start = $from.before();
        const step = state.tr.replaceWith(start, $from.after(), linesOfCode(schema, parent.textContent));
        view.dispatch(step.setSelection(TextSelection.create(step.doc, start + 1)));
        return true;
      },
    };
  },
  addProseMirrorPlugins() {
    return [...(this.parent?.() ?? []), new Plugin({ props: { handleTextInput: closeTypedFence } })];
  },
}).configure({ HTMLAttributes: { class: styles.box } });
