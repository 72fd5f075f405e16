import { type Extensions, InputRule } from "@tiptap/core";
import { Blockquote } from "@tiptap/extension-blockquote";
import { Document } from "@tiptap/extension-document";
import { Paragraph } from "@tiptap/extension-paragraph";
import { Text } from "@tiptap/extension-text";
import { Underline } from "@tiptap/extension-underline";
import { UndoRedo } from "@tiptap/extensions";
import { CodeBlockNode } from "./code-block-node.ts";
import { ChatPreview } from "./editor-preview.ts";
import { LongWords } from "./long-words.ts";
import { PillNode } from "./pill-node.ts";
import { Bold, Code, Italic, Spoiler, Strike, UnderlineTyped } from "./text-marks.ts";

/** Everything that a message field can hold: the blocks, marks and atoms of the message's document, and no others. */
export const EDITOR_EXTENSIONS: Extensions = [
  Document,
  Paragraph,
  Text,
  // The message dialect has nothing nested in a quote; what the editor took in there would be lost on sending.
  Blockquote.extend({
    content: "paragraph+",
    addInputRules() {
      const quotedAlready = new InputRule({
        find: /^>\s$/,
        handler: ({ state: { tr }, range }) => void tr.delete(range.from, range.to),
      });
      return [...(this.parent?.() ?? []), quotedAlready];
    },
  }),
  CodeBlockNode,
  Bold,
  Italic,
  Underline,
  Strike,
  Code,
  UndoRedo,
  Spoiler,
  UnderlineTyped,
  PillNode,
  ChatPreview,
  LongWords,
];
