import { CodeBlock } from "@tiptap/extension-code-block";
import type { Node, Schema } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import styles from "../code/code-block.module.css";

/** The lines of a code as lines of the text. */
export const linesOfCode = (schema: Schema, text: string): readonly Node[] =>
  text.split("\n").map((line) => schema.node("paragraph", null, line ? schema.text(line) : undefined));

/** Code that stands as it is typed. Backspace at the start of a message's first block, or in an empty one, ends it. */
export const CodeBlockNode = CodeBlock.extend({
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
}).configure({ HTMLAttributes: { class: styles.box } });
