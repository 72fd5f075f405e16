import { tokenSheet } from "./token-sheet.ts";
import { readTokenSheet, type TokenSet } from "./token-sheet-reader.ts";

export const THEMES = ["light", "ash", "dark", "onyx"] as const;
export type Theme = (typeof THEMES)[number];

const SET_THEMES: Readonly<Record<TokenSet, readonly Theme[]>> = {
  root: THEMES,
  light: ["light"],
  darkThemes: ["ash", "dark", "onyx"],
  ash: ["ash"],
  dark: ["dark"],
  onyx: ["onyx"],
};

interface TokenValue {
  /** The value as the sheet declares it. */
  readonly written: string;
  /**
   * The value as it is drawn without a colour theme, its references followed. It is worked out when it is first read;
   * that fails when the sheet's references don't lead to a value.
   */
  readonly drawn: string;
}

/** A theme's tokens by name, in the sheet's order. */
export type TokenValues = ReadonlyMap<string, TokenValue>;

/** The values of each theme in a sheet. Where a sheet declares a token twice for a theme, the later value counts. */
export function readTokenValues(sheet: string): ReadonlyMap<Theme, TokenValues> {
  const written = new Map(THEMES.map((theme) => [theme, new Map<string, string>()]));
  for (const { name, value, block } of readTokenSheet(sheet).declarations) {
    for (const theme of SET_THEMES[block]) written.get(theme)?.set(name, folded(value));
  }
  return new Map([...written].map(([theme, values]) => [theme, valuesOf(values)]));
}

/** Read when somebody first asks: most pages never do, and the sheet is long. */
let sheetValues: ReadonlyMap<Theme, TokenValues> | undefined;

/** The values of a theme in the product's own sheet. */
export function tokenValues(theme: Theme): TokenValues {
  sheetValues ??= readTokenValues(tokenSheet);
  return sheetValues.get(theme) ?? new Map();
}

/** The values of the product's own sheet under another one, such as a look sheet. Read anew at each call. */
export function tokenValuesUnder(sheet: string): ReadonlyMap<Theme, TokenValues> {
  return readTokenValues(`${tokenSheet}\n${sheet}`);
}

/** The pixels of a measured token, one length or four. */
export function lengths(name: string, tokens: TokenValues): number[] {
  const value = tokens.get(name)?.written ?? "";
  return value.split(" ").map((length) => {
    if (!/^-?\d+(\.\d+)?px$|^0$/.test(length)) {
      throw new Error(`the token sheet's ${name} is no length in pixels: \`${value}\``);
    }
    return Number.parseFloat(length);
  });
}

function folded(value: string): string {
  return value
    .trim()
    .replace(/\s+/g, " ")
    .replace(/\( | \)/g, (parenthesis) => parenthesis.trim());
}

function valuesOf(written: ReadonlyMap<string, string>): TokenValues {
  const drawn = new Map<string, string>();
  const following = new Set<string>();

  const drawnOf = (name: string): string | undefined => {
    const known = drawn.get(name);
    if (known !== undefined) return known;
    const value = written.get(name);
    if (value === undefined) return undefined;
    if (following.has(name)) throw new Error(`the token sheet's ${name} refers to itself`);
    following.add(name);
    try {
      const text = unmixed(followed(value, drawnOf));
      drawn.set(name, text);
      return text;
    } finally {
      following.delete(name);
    }
  };

  return new Map(
    [...written].map(([name, value]) => [
      name,
      {
        written: value,
        get drawn() {
          return drawnOf(name) ?? value;
        },
      },
    ]),
  );
}

/** The text with every `var()` replaced by the value of the token that it names, or else by its fallback. */
function followed(text: string, drawnOf: (name: string) => string | undefined): string {
  return replaceCalls(text, "var(", (inner) => {
    const comma = inner.indexOf(",");
    const name = (comma < 0 ? inner : inner.slice(0, comma)).trim();
    const value = drawnOf(name);
    if (value !== undefined) return value;
    if (comma < 0) throw new Error(`the token sheet's var(${name}) has neither a value nor a fallback`);
    return followed(inner.slice(comma + 1).trim(), drawnOf);
  });
}

/** The text with every mix that gives all the weight to its first colour replaced by that colour. */
function unmixed(text: string): string {
  return replaceCalls(text, "color-mix(", (inner, call) => {
    const [space, first = "", second = ""] = topLevelParts(inner);
    const colour = /^(\S+) 100%$/.exec(first)?.[1];
    return space === "in oklab" && colour !== undefined && second.endsWith(" 0%") ? colour : call;
  });
}

/** Replaces each outermost call that begins with `opening`. What comes in its place is not looked at again. */
function replaceCalls(text: string, opening: string, replace: (inner: string, call: string) => string): string {
  let result = "";
  let from = 0;
  for (;;) {
    const start = text.indexOf(opening, from);
    if (start < 0) return result + text.slice(from);
    const end = closingParenthesis(text, start + opening.length - 1);
    result += text.slice(from, start) + replace(text.slice(start + opening.length, end), text.slice(start, end + 1));
    from = end + 1;
  }
}

function closingParenthesis(text: string, opening: number): number {
  let depth = 0;
  for (let at = opening; at < text.length; at += 1) {
    if (text[at] === "(") depth += 1;
    if (text[at] === ")") depth -= 1;
    if (depth === 0) return at;
  }
  throw new Error(`the token sheet's \`${text}\` leaves a parenthesis open`);
}

/** The parts between the commas that stand outside any parentheses. */
function topLevelParts(text: string): string[] {
  const parts = [""];
  let depth = 0;
  for (const character of text) {
    if (character === "(") depth += 1;
    if (character === ")") depth -= 1;
    if (character === "," && depth === 0) parts.push("");
    else parts[parts.length - 1] += character;
  }
  return parts.map((part) => part.trim());
}
