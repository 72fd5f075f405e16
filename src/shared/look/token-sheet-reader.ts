/** The sets of tokens that a rule of the sheet may hold, by its selector. */
const BLOCKS: ReadonlyMap<string, TokenSet | "layer"> = new Map([
  [":root", "root"],
  [':root[data-theme="light"]', "light"],
  [':root[data-theme="ash"], :root[data-theme="dark"], :root[data-theme="onyx"]', "darkThemes"],
  [':root[data-theme="ash"]', "ash"],
  [':root[data-theme="dark"]', "dark"],
  [':root[data-theme="onyx"]', "onyx"],
  [":root[data-colour-theme]", "layer"],
  [':root[data-colour-theme][data-theme="light"]', "layer"],
  [':root[data-colour-theme][data-theme="dark"]', "layer"],
]);

const GROUP_COMMENT = /^group: (\S+)$/;
const KEY_COMMENT = /^key: (\S+)$/;
const PROPERTY_NAME = /^--[a-z0-9-]+$/;

export type TokenSet = "root" | "light" | "darkThemes" | "ash" | "dark" | "onyx";

/** One token as the sheet declares it for one set. Offsets count from the start of the sheet's text. */
interface TokenDeclaration {
  readonly name: string;
  readonly value: string;
  readonly block: TokenSet;
  /** The section that it stands in. */
  readonly group?: string;
  /** Its dotted key, where a comment gives one: the name alone doesn't show where the dots stood. */
  readonly key?: string;
  readonly start: number;
}

interface SheetProblem {
  readonly at: number;
  readonly what: string;
}

interface TokenSheetReading {
  readonly declarations: readonly TokenDeclaration[];
  readonly problems: readonly SheetProblem[];
}

interface SheetComment {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** Reads a token sheet. It never fails: what does not fit the sheet's form is told among the problems. */
export function readTokenSheet(text: string): TokenSheetReading {
  return new Reader(text, commentSpans(text)).read();
}

/** Comment marks in quoted text open no comment, and quotes in a comment open no quoted text. */
function commentSpans(text: string): SheetComment[] {
  const comments: SheetComment[] = [];
  let quote = "";
  for (let at = 0; at < text.length; at += 1) {
    const character = text.charAt(at);
    if (quote !== "") {
      if (character === "\\") at += 1;
      else if (character === quote || character === "\n") quote = "";
    } else if (character === '"' || character === "'") {
      quote = character;
    } else if (text.startsWith("/*", at)) {
      const close = text.indexOf("*/", at + 2);
      const end = close < 0 ? text.length : close + 2;
      comments.push({ start: at, end, text: text.slice(at + 2, close < 0 ? end : close).trim() });
      at = end - 1;
    }
  }
  return comments;
}

/** The sheet with its comments blanked: what stays keeps its place and its line. */
function masked(text: string, comments: readonly SheetComment[]): string {
  let result = "";
  let from = 0;
  for (const { start, end } of comments) {
    result += text.slice(from, start) + text.slice(start, end).replace(/[^\n]/g, " ");
    from = end;
  }
  return result + text.slice(from);
}

const oneLine = (text: string): string => text.trim().replace(/\s+/g, " ");

/** One reading of one sheet. */
class Reader {
  readonly #text: string;
  readonly #masked: string;
  readonly #groups = new Map<number, string>();
  readonly #keys: SheetComment[];
  /** The first key comment of each line, by the offset at which the line starts. */
  readonly #keyOfLine = new Map<number, SheetComment>();
  readonly #usedKeys = new Set<SheetComment>();
  readonly #declarations: TokenDeclaration[] = [];
  readonly #problems: SheetProblem[] = [];

  #inRule = false;
  #block: TokenSet | "layer" | undefined;
  #group: string | undefined;
  /** What was taken since the last boundary, and where its first character that is no blank stands. */
  #pending = "";
  #pendingStart = 0;

  constructor(text: string, comments: readonly SheetComment[]) {
    this.#text = text;
    this.#masked = masked(text, comments);
    for (const comment of comments) {
      const group = GROUP_COMMENT.exec(comment.text)?.[1];
      if (group !== undefined) this.#groups.set(comment.start, group);
    }
    this.#keys = comments.filter((comment) => KEY_COMMENT.test(comment.text));
    for (const comment of this.#keys.toReversed()) this.#keyOfLine.set(this.#lineStart(comment.start), comment);
  }

  read(): TokenSheetReading {
    let depth = 0;
    let quote = "";
    for (let at = 0; at < this.#masked.length; at += 1) {
      const character = this.#masked.charAt(at);
      const group = this.#groups.get(at);
      if (group !== undefined) this.#openSection(group, at);
      if (quote !== "" || character === '"' || character === "'") {
        if (quote === "") quote = character;
        else if (quote === character) quote = "";
        this.#take(character, at);
        continue;
      }
      if (character === "(") depth += 1;
      if (character === ")") depth -= 1;
      if (depth === 0 && character === "{") this.#openBlock(at);
      else if (depth === 0 && character === "}") this.#closeBlock(at);
      else if (depth === 0 && character === ";" && this.#inRule) this.#endDeclaration(at);
      else this.#take(character, at);
    }
    if (this.#inRule || this.#pending.trim() !== "") {
      this.#problem(this.#text.length, "the file ends inside a rule or a declaration");
    }
    for (const comment of this.#keys) {
      if (!this.#usedKeys.has(comment)) {
        this.#problem(comment.start, `\`${comment.text}\` stands on no declaration's line`);
      }
    }
    return { declarations: this.#declarations, problems: this.#problems };
  }

  #take(character: string, at: number): void {
    if (this.#pending.trim() === "") {
      this.#pending = "";
      this.#pendingStart = at;
    }
    this.#pending += character;
  }

  #openSection(group: string, at: number): void {
    if (!this.#inRule) this.#problem(at, `the section \`${group}\` stands outside a rule`);
    else if (this.#pending.trim() !== "") this.#problem(at, `the section \`${group}\` opens inside a declaration`);
    this.#group = group;
  }

  #openBlock(at: number): void {
    const selector = oneLine(this.#pending);
    const block = BLOCKS.get(selector);
    if (this.#inRule || block === undefined) {
      this.#problem(this.#pendingStart, `the rule \`${selector}\` is none of the token sets`);
    }
    this.#startRule(true, block);
    this.#pending = "";
    this.#pendingStart = at + 1;
  }

  #closeBlock(at: number): void {
    if (this.#pending.trim() !== "") this.#endDeclaration(at);
    if (!this.#inRule) this.#problem(at, "a `}` closes no rule");
    this.#startRule(false, undefined);
  }

  #startRule(inRule: boolean, block: TokenSet | "layer" | undefined): void {
    this.#inRule = inRule;
    this.#block = block;
    this.#group = undefined;
  }

  #endDeclaration(end: number): void {
    const declaration = this.#pending.trim();
    const start = this.#pendingStart;
    this.#pending = "";
    if (this.#block === undefined || this.#block === "layer") return;
    const colon = declaration.indexOf(":");
    const name = declaration.slice(0, Math.max(colon, 0)).trim();
    if (!PROPERTY_NAME.test(name)) {
      this.#problem(start, `\`${declaration}\` is no custom property`);
      return;
    }
    const comment = this.#keyOfLine.get(this.#lineStart(end));
    if (comment) this.#usedKeys.add(comment);
    const key = comment && KEY_COMMENT.exec(comment.text)?.[1];
    this.#declarations.push({
      name,
      value: oneLine(declaration.slice(colon + 1)),
      block: this.#block,
      ...(this.#group === undefined ? {} : { group: this.#group }),
      ...(key === undefined ? {} : { key }),
      start,
    });
  }

  #lineStart(at: number): number {
    return at === 0 ? 0 : this.#text.lastIndexOf("\n", at - 1) + 1;
  }

  #problem(at: number, what: string): void {
    this.#problems.push({ at, what });
  }
}
