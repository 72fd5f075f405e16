import { type Editor, Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import { emojiPieces } from "../messages/emoji-pieces.ts";
import emoji from "../messages/emoji-spans.module.css";
import { isCode } from "./text-marks.ts";

interface Preview {
  readonly on: boolean;
  readonly marks: DecorationSet;
}

export const PREVIEW_KEY = new PluginKey<Preview>("chatPreview");

const previewOf = (document: Node, on: boolean): Preview => ({ on, marks: previewDecorations(document, on) });

/** Draws emoji and pills in the field as the sent message will show them, or plainly when the reader wants that. */
export const ChatPreview = Extension.create({
  name: "chatPreview",
  addProseMirrorPlugins: () => [
    new Plugin<Preview>({
      key: PREVIEW_KEY,
      state: {
        init: (_, { doc }) => previewOf(doc, true),
        apply(step, preview) {
          const on = step.getMeta(PREVIEW_KEY) as boolean | undefined;
          return on === undefined && !step.docChanged ? preview : previewOf(step.doc, on ?? preview.on);
        },
      },
      props: { decorations: (state) => PREVIEW_KEY.getState(state)?.marks },
    }),
  ],
});

/** What is drawn on the document beside its own look: emoji while the preview is on, plain pills while it is off. */
function previewDecorations(document: Node, on: boolean): DecorationSet {
  const marks: Decoration[] = [];
  document.descendants((node, position) => {
    if (node.type.spec.code) return false;
    if (node.type.name === "pill") {
      if (!on) marks.push(Decoration.node(position, position + node.nodeSize, { "data-plain": "" }));
      return false;
    }
    if (!on || !node.text || isCode(node.marks)) return true;
    let from = position;
    for (const piece of emojiPieces(node.text)) {
      const to = from + piece.text.length;
      if (piece.emoji) marks.push(Decoration.inline(from, to, { "data-emoji": "", class: emoji.emoji ?? "" }));
      from = to;
    }
    return true;
  });
  return DecorationSet.create(document, marks);
}

/** Turns the preview on or off; that is no step to undo. */
export function setPreview({ view, state }: Editor, on: boolean): void {
  if (PREVIEW_KEY.getState(state)?.on === on) return;
  view.dispatch(state.tr.setMeta(PREVIEW_KEY, on).setMeta("addToHistory", false));
}
