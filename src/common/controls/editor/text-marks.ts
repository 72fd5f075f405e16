import { Extension, Mark, markInputRule } from "@tiptap/core";
import { Bold as BoldMark } from "@tiptap/extension-bold";
import { Italic as ItalicMark } from "@tiptap/extension-italic";
import { Strike as StrikeMark } from "@tiptap/extension-strike";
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

/** Bold, italic and struck text as it is typed. With blanks inside them the signs stay what they are: "5 * 3 * 2". */
export const Bold = BoldMark.extend({
  addInputRules() {
    return [markInputRule({ find: /(?:^|\s)\*\*(?=[^*\s])([^*]*[^*\s])\*\*$/, type: this.type })];
  },
});

export const Italic = ItalicMark.extend({
  addInputRules() {
    return [/(?:^|\s)\*(?=[^*\s])([^*]*[^*\s])\*$/, /(?:^|\s)_(?=[^_\s])([^_]*[^_\s])_$/].map((find) =>
      markInputRule({ find, type: this.type }),
    );
  },
});

export const Strike = StrikeMark.extend({
  addInputRules() {
    return [markInputRule({ find: /(?:^|\s)~~(?=[^~\s])([^~]*[^~\s])~~$/, type: this.type })];
  },
});
