import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import { textNodes } from "../text-nodes.ts";

/** Gives the engine the text of the field in the same pieces as a message's: see `textNodes`. */
export const LongWords = Extension.create({
  name: "longWords",
  addProseMirrorPlugins() {
    const plugin: Plugin<DecorationSet> = new Plugin({
      state: {
        init: (_, { doc }) => pieces(doc),
        apply: (step, known) => (step.docChanged ? pieces(step.doc) : known),
      },
      props: { decorations: (state) => plugin.getState(state) },
    });
    return [plugin];
  },
});

/** A decoration without any look for each piece: the view begins a text node with it. */
function pieces(document: Node): DecorationSet {
  const marks: Decoration[] = [];
  document.descendants(({ text }, position) => {
    if (text === undefined) return;
    const parts = textNodes(text);
    if (parts.length === 1) return;
    let from = position;
    for (const { length } of parts) {
      marks.push(Decoration.inline(from, from + length, {}));
      from += length;
    }
  });
  return DecorationSet.create(document, marks);
}
