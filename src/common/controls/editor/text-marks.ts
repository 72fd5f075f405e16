import { Extension, Mark, markInputRule } from "@tiptap/core";
import styles from "./editor-text.module.css";

/**
 * Text that its readers uncover; its writer sees it. Typed as `||text||`, at a line's start or after a blank.
 */
export const Spoiler = Mark.create({
  name: "spoiler",
  parseHTML: () => [{ tag: "span[data-spoiler]" }],
  renderHTML: () => ["span", { "data-spoiler": "", class: styles.spoiler ?? "" }, 0],
  addInputRules() {
    return [markInputRule({ find: SPOILER_TYPED, type: this.type })];
  },
});

const SPOILER_TYPED = /(?:^|\s)\|\|(?=[^|]*[^|\s])([^|]+)\|\|$/;

/** Underlines what is typed as `__text__`. It comes before the framework's own rules, one of which makes it bold. */
export const UnderlineTyped = Extension.create({
  name: "underlineTyped",
  priority: 1000,
  addInputRules() {
    const type = this.editor.schema.marks.underline;
    return type ? [markInputRule({ find: UNDERLINE_TYPED, type })] : [];
  },
});

const UNDERLINE_TYPED = /(?:^|\s)__(?=[^_]*[^_\s])([^_]+)__$/;
