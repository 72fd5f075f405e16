import { Extension, InputRule, Mark } from "@tiptap/core";
import { Bold as BoldMark } from "@tiptap/extension-bold";
import { Code as CodeMark } from "@tiptap/extension-code";
import { Italic as ItalicMark } from "@tiptap/extension-italic";
import { Strike as StrikeMark } from "@tiptap/extension-strike";
import type { MarkType, Mark as NodeMark, ResolvedPos } from "@tiptap/pm/model";
import { PILL_CHARACTER } from "../../../shared/markup/document.ts";
import { BEFORE_WORDS } from "../../../shared/markup/syntax.ts";
import runs from "../messages/rich-runs.module.css";
import styles from "./editor-text.module.css";

export const isCode = (marks: readonly NodeMark[]): boolean => marks.some(({ type }) => type.name === "code");

/** A format doesn't reach further back from its last sign. */
const MOST_LETTERS = 5000;

/** The line up to a place, where mentions and the letters of code count as signs of nothing. */
function writtenBefore({ parent, parentOffset }: ResolvedPos): string {
  const start = Math.max(0, parentOffset - MOST_LETTERS);
  let written = "";
  parent.nodesBetween(start, parentOffset, ({ text, marks }, position) => {
    const piece = text?.slice(Math.max(0, start - position), parentOffset - position) ?? PILL_CHARACTER;
    written += isCode(marks) ? PILL_CHARACTER.repeat(piece.length) : piece;
  });
  return written;
}

/** A backtick before a word: what is typed behind it becomes code, and keeps its signs. */
const OPEN_CODE = new RegExp(`(?<=${BEFORE_WORDS})\`+(?=[^\`\\s])[^\`]*$`, "u");

/** Formats the words that were typed between two equal signs. What follows them looks as what stands round them. */
function typedFormat(find: RegExp, type: MarkType): InputRule {
  return new InputRule({
    // The framework would find neither mentions nor a long stretch, so that only the last sign is told to it.
    find: (text) => (/[*_~|`]$/.test(text) ? { index: text.length - 1, text: text.slice(-1) } : null),
    handler: ({ state: { tr }, range: { to } }) => {
      const written = writtenBefore(tr.doc.resolve(to));
      const match = find.exec(written);
      if (!match || (type.name !== "code" && OPEN_CODE.test(written))) return null;
      const from = to - written.length + match.index;
      const words = match.groups?.words ?? "";
      const sign = (match[0].length - words.length) / 2;
      const around = tr.doc.nodeAt(from)?.marks ?? [];
      tr.delete(to - sign, to).delete(from, from + sign);
      tr.addMark(from, from + words.length, type.create()).setStoredMarks(around);
      return undefined;
    },
  });
}

/** Finds words between two equal signs at a text's end. Most signs that stand apart from the words are none: "5 * 3 * 2". */
function between(sign: string, blanks: "Blanks" | "NoBlanks" = "NoBlanks"): RegExp {
  const [letter] = sign;
  const [other, visible] = [`[^${letter}]`, `[^${letter}\\s]`];
  const words = blanks === "Blanks" ? `(?=${other}*${visible})${other}+` : `(?=${visible})${other}*${visible}`;
  const signs = `[${letter}]{${sign.length}}`;
  const alone = sign.length === 1 ? `(?<!${signs})` : "";
  // A name that code has in quotation marks: "__main__".
  const noName = letter === "_" ? `(?<!["'])` : "";
  return new RegExp(`(?<=${BEFORE_WORDS})${alone}${noName}${signs}(?<words>${words})${signs}$`, "u");
}

/** Text that its readers uncover; its writer sees it. Typed as `||text||`. What is hidden is no code: that has no cover. */
export const Spoiler = Mark.create({
  name: "spoiler",
  excludes: "spoiler code",
  parseHTML: () => [{ tag: "span[data-spoiler]" }],
  renderHTML: () => ["span", { "data-spoiler": "", class: styles.spoiler ?? "" }, 0],
  addInputRules() {
    return [typedFormat(between("||", "Blanks"), this.type)];
  },
});

/** Underlines what is typed as `__text__`. It comes before the framework's own rules, one of which makes it bold. */
export const UnderlineTyped = Extension.create({
  name: "underlineTyped",
  priority: 1000,
  addInputRules() {
    const type = this.editor.schema.marks.underline;
    return type ? [typedFormat(between("__", "Blanks"), type)] : [];
  },
});

export const Bold = BoldMark.extend({
  addInputRules() {
    return [typedFormat(between("**"), this.type)];
  },
});

export const Italic = ItalicMark.extend({
  addInputRules() {
    return ["*", "_"].map((sign) => typedFormat(between(sign), this.type));
  },
});

export const Strike = StrikeMark.extend({
  addInputRules() {
    return [typedFormat(between("~~"), this.type)];
  },
});

/** Inline code, between one backtick and one, or several and as many. */
export const Code = CodeMark.extend({
  excludes: "code bold italic underline strike",
  // The framework would leave a sign alone that is typed right behind code.
  code: false,
  addInputRules() {
    return [
      typedFormat(/(?<!`|``.*)`(?<words>[^`\uFFFC]+)`$/, this.type),
      typedFormat(/(?<!`)(`{2,})(?!`)( ?)(?<words>[^\uFFFC]+?)\2(?<!`)\1$/, this.type),
    ];
  },
}).configure({ HTMLAttributes: { class: runs.code } });
