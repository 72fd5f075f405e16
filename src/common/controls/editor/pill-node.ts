import { Node } from "@tiptap/core";
import type { Node as TextNode } from "@tiptap/pm/model";
import { pillText } from "../../../shared/markup/document.ts";
import { pillOfAttributes } from "../../../shared/markup/editor-tree.ts";
import styles from "./editor-text.module.css";

/** What a pill says where there are only words. */
export function pillWords({ attrs }: TextNode): string {
  const pill = pillOfAttributes(attrs);
  return pill ? pillText(pill) : "";
}

/** A person, a room or a room-wide mention in the text. The caret steps over it as over one letter. */
export const PillNode = Node.create({
  name: "pill",
  group: "inline",
  inline: true,
  atom: true,
  selectable: false,
  marks: "",

  addAttributes() {
    return {
      kind: { default: "Member", rendered: false },
      label: { default: null, rendered: false },
      href: { default: null, rendered: false },
    };
  },

  renderHTML({ node }) {
    const pill = pillOfAttributes(node.attrs);
    const attributes = { "data-pill": pill?.kind ?? "", class: styles.pill ?? "", contenteditable: "false" };
    return pill ? ["span", attributes, pillText(pill)] : ["span", attributes];
  },

  renderText: ({ node }) => pillWords(node),
});
