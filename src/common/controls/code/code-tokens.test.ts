/*
 * Checks how code becomes coloured tokens, from finding the language by name to the limits on the
 * token tree. Four recursive helpers boil a tree down to its text, its depth, its number of pieces
 * or its coloured texts, so that the tests can compare plain values. Wherever a reading may be cut
 * short, the joined text must still equal the input.
 */
import { describe, expect, test } from "vitest";
import { codeColourOf } from "./code-colours.ts";
import { codeLanguageOf, codeTokensOf } from "./code-languages.ts";
import { type CodeToken, CodeTokenTree, DEEPEST_SCOPE, keyColonsApart, MOST_SCOPES } from "./code-tokens.ts";

const textOf = (tokens: readonly CodeToken[]): string =>
  tokens.map((token) => (typeof token === "string" ? token : textOf(token.tokens))).join("");

/**
 * The leading 0 answers for an empty list, where `Math.max` alone would give -Infinity.
 */
const depthOf = (tokens: readonly CodeToken[]): number =>
  Math.max(0, ...tokens.map((token) => (typeof token === "string" ? 0 : 1 + depthOf(token.tokens))));

/** How many pieces the page draws. */
const piecesOf = (tokens: readonly CodeToken[]): number =>
  tokens.reduce((sum, token) => sum + (typeof token === "string" ? 1 : 1 + piecesOf(token.tokens)), 0);

/** The texts that a token list draws in colour, each with its innermost colour. */
function coloured(tokens: readonly CodeToken[], colour = "plain"): string[] {
  // A scope without a colour passes on the one round it. Blank texts drop out and the others are
  // trimmed, so " a = " counts as "plain a =".
  return tokens.flatMap((token) =>
    typeof token === "string"
      ? token.trim()
        ? [`${colour} ${token.trim()}`]
        : []
      : coloured(token.tokens, codeColourOf(token.scope) ?? colour),
  );
}

// "constructor" stands for names that every plain object inherits: they must not pass for a
// language.
test.each([
  [" TypeScript ", "typescript"],
  ["html", "xml"],
  ["sh", "bash"],
  ["js", "javascript"],
  ["  ", undefined],
  [undefined, undefined],
  ["klingon", undefined],
  ["constructor", undefined],
])("the language %j is read as %j", (name, language) => {
  expect(codeLanguageOf(name)).toBe(language);
});

// Without an expected list only the text is compared.
test.each([
  ["yaml", "name: 12", ["Attribute name", "plain :", "Literal 12"]],
  ["diff", "+ new\n- old", ["Addition + new", "Deletion - old"]],
  ["typescript", "let a = 'b' // c", ["Keyword let", "plain a =", "String 'b'", "Comment // c"]],
  ["xml", "<style>a{color:red}</style>", undefined],
  ["none", "a < b && c", ["plain a < b && c"]],
])("%s code is coloured and keeps its text", (language, text, expected) => {
  const tokens = codeTokensOf(text, language);
  expect(textOf(tokens)).toBe(text);
  if (expected) expect(coloured(tokens)).toEqual(expected);
});

test("a style sheet inside markup is read in its own language", () => {
  expect(coloured(codeTokensOf("<style>a{color:red}</style>", "html"))).toContain("Attribute color");
});

describe("the colon of a key", () => {
  test.each<[string, CodeToken, readonly CodeToken[]]>([
    ["moves out", { scope: "attr", tokens: ["key:"] }, [{ scope: "attr", tokens: ["key"] }, ":"]],
    ["leaves an empty key empty", { scope: "attr", tokens: [":"] }, [{ scope: "attr", tokens: [] }, ":"]],
    ["moves alone", { scope: "attr", tokens: ["a::"] }, [{ scope: "attr", tokens: ["a:"] }, ":"]],
    ["stays in another scope", { scope: "string", tokens: ["a:"] }, [{ scope: "string", tokens: ["a:"] }]],
  ])("%s", (_, token, expected) => {
    expect(keyColonsApart([token])).toEqual(expected);
  });

  // The key's last token is then a scope and not a text, so there is no colon to cut off.
  test("stays in a scope inside the key", () => {
    const token = { scope: "attr", tokens: [{ scope: "string", tokens: ["a:"] }] };
    expect(keyColonsApart([token])).toEqual([token]);
  });
});

test("scopes nested without end are kept to a depth that can be drawn, with all their text", () => {
  const nested = (levels: number) => {
    const tree = new CodeTokenTree();
    for (let level = 0; level < levels; level++) {
      tree.openNode("string");
      tree.addText("(");
    }
    return tree;
  };
  const outer = nested(60);
  // The inner tree has kept 100 levels. At level 60 there is room for 40 of them, and the text of
  // the others joins the 40th.
  outer.__addSublanguage(nested(5000));
  for (let level = 0; level < 60; level++) outer.closeNode();
  outer.addText("end");
  expect(depthOf(outer.tokens)).toBe(DEEPEST_SCOPE);
  expect(textOf(outer.tokens)).toBe(`${"(".repeat(5060)}end`);
  expect(outer.tokens.at(-1)).toBe("end");

  // Whether the grammar copes or the block falls back to one plain text, no character may be lost.
  const hostile = "{".repeat(4000);
  expect(textOf(codeTokensOf(`a${hostile}`, "scss"))).toBe(`a${hostile}`);
});

test.each([
  ["json", `[${"1,".repeat(25_000)}1]`],
  ["html", "<script>var a = 1;</script>".repeat(2500)],
])("a block of tens of thousands of %s tokens is coloured as far as it can be drawn at once", (language, text) => {
  const tokens = codeTokensOf(text, language);
  expect(textOf(tokens)).toBe(text);
  expect(piecesOf(tokens)).toBeGreaterThan(MOST_SCOPES);
  // Neighbouring texts merge, so n scopes leave room for at most 2n + 1 texts: with the scopes
  // themselves 3n + 1 pieces, here 15001.
  expect(piecesOf(tokens)).toBeLessThanOrEqual(3 * MOST_SCOPES + 1);
});
