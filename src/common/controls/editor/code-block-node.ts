import { type Editor, textblockTypeInputRule } from "@tiptap/core";
import { CodeBlock } from "@tiptap/extension-code-block";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Plugin, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import styles from "../code/code-block.module.css";

/** The lines of a code as lines of the text. */
export function linesOfCode(code: Node): readonly Node[] {
  const { schema } = code.type;
  const lines: Node[][] = [[]];
  for (const { text = "", marks } of code.children) {
    for (const [at, line] of text.split("\n").entries()) {
      if (at > 0) lines.push([]);
      if (line !== "") lines.at(-1)?.push(schema.text(line, marks));
    }
  }
  return lines.map((line) => schema.node("paragraph", null, line));
}

/** Whether a spoiler covers anything in a text. */
export function hasSpoiler({ content, type }: Node): boolean {
  const { spoiler } = type.schema.marks;
  let isCovering = false;
  content.descendants(({ marks }) => {
    isCovering ||= marks.some((mark) => mark.type === spoiler);
    return !isCovering;
  });
  return isCovering;
}

/** Makes lines of code into which something covered has come, however it did: a code block has no cover. */
function uncodeSpoilers({ doc, selection, tr: step }: EditorState): Transaction | null {
  let start = 0;
  for (const block of doc.children) {
    const end = start + block.nodeSize;
    if (block.type.spec.code && hasSpoiler(block)) {
      step.replaceWith(start, end, linesOfCode(block));
      /** Between two lines there is one place more than in code. */
      const moved = (place: number): number => {
        if (place <= start || place >= end) return step.mapping.map(place);
        return place + block.textBetween(0, place - start - 1).split("\n").length - 1;
      };
      return step.setSelection(TextSelection.create(step.doc, moved(selection.anchor), moved(selection.head)));
    }
    start = end;
  }
  return null;
}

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
  marks: "spoiler",
  // Behind a word a blank opens nothing: "```npm install```" is no code in the language npm.
  addInputRules() {
    return [textblockTypeInputRule({ find: /^```\s$/, type: this.type })];
  },
  addKeyboardShortcuts() {
    return {
      ...this.parent?.(),
      Backspace: ({ editor: { state, view } }) => {
        const { empty, $from } = state.selection;
        const { parent } = $from;
        if (!empty || parent.type !== this.type || ($from.pos > 1 && parent.content.size > 0)) return false;
        const start = $from.before();
        const step = state.tr.replaceWith(start, $from.after(), linesOfCode(parent));
        view.dispatch(step.setSelection(TextSelection.create(step.doc, start + 1)));
        return true;
      },
    };
  },
  addProseMirrorPlugins() {
    return [
      ...(this.parent?.() ?? []),
      new Plugin({
        props: { handleTextInput: closeTypedFence },
        appendTransaction: (steps, _, state) =>
          steps.some(({ docChanged }) => docChanged) ? uncodeSpoilers(state) : null,
      }),
    ];
  },
}).configure({ HTMLAttributes: { class: styles.box } });
