/*
 * Runs `readTokenSheet` over tiny sheets, well formed and malformed, and compares the whole
 * outcome. Each row holds a sheet, the declarations and the problems expected of it; `read`
 * flattens a reading into such strings, so the order within both lists counts too.
 */
import { expect, test } from "vitest";
import { readTokenSheet } from "./token-sheet-reader.ts";

/** The reading in short: `set --name=value (section, key)`, and `offset words` of each problem. */
function read(sheet: string): { readonly declared: string[]; readonly problems: string[] } {
  // A declaration's `start` is left out of the short form, so no row here checks it.
  const { declarations, problems } = readTokenSheet(sheet);
  return {
    declared: declarations.map(
      ({ name, value, block, group = "-", key = "-" }) => `${block} ${name}=${value} (${group}, ${key})`,
    ),
    problems: problems.map(({ at, what }) => `${at} ${what}`),
  };
}

// Keys are looked up by line: with `--a`, `--b` and two key comments on one line, both tokens get
// `A.B`, and the second comment, at 39, is told as unused. Rules don't nest either: in `:root {
// :root { … } }` the first `}` ends the rule, so the one at 26 closes nothing.
test.each<[string, string[], string[]]>([
  ["", [], []],
  [":root { --a: 1 }", ["root --a=1 (-, -)"], []],
  [":root { --A: 1; }", [], ["8 `--A: 1` is no custom property"]],
  [":root { color: red; }", [], ["8 `color: red` is no custom property"]],
  [".x { --a: 1; }", [], ["0 the rule `.x` is none of the token sets"]],
  [":root[data-colour-theme] { background: red; }", [], []],
  [
    ':root[data-theme="ash"],\n:root[data-theme="dark"],\n:root[data-theme="onyx"] { --a:  1\n 2; }',
    ["darkThemes --a=1 2 (-, -)"],
    [],
  ],
  [
    ":root { :root { --a: 1; } }",
    ["root --a=1 (-, -)"],
    ["8 the rule `:root` is none of the token sets", "26 a `}` closes no rule"],
  ],
  [":root { --a: 1;", ["root --a=1 (-, -)"], ["15 the file ends inside a rule or a declaration"]],
  ["/* group: x */ :root { }", [], ["0 the section `x` stands outside a rule"]],
  [":root { --a: 1 /* group: x */ ; }", ["root --a=1 (x, -)"], ["15 the section `x` opens inside a declaration"]],
  [
    ":root { /* key: A.B */\n --a: 1; /* a note */ }",
    ["root --a=1 (-, -)"],
    ["8 `key: A.B` stands on no declaration's line"],
  ],
  [
    ":root { --a: 1; --b: 2; /* key: A.B */ /* key: C */ }",
    ["root --a=1 (-, A.B)", "root --b=2 (-, A.B)"],
    ["39 `key: C` stands on no declaration's line"],
  ],
  [":root { --a: 1; } /* key: A.B", ["root --a=1 (-, A.B)"], []],
  [":root { --a: rgb(1, 2; 3); }", ["root --a=rgb(1, 2; 3) (-, -)"], []],
  [`:root { --a: "; /* } */ "; /* it's; } */ --b: 2; }`, ['root --a="; /* } */ " (-, -)', "root --b=2 (-, -)"], []],
])("%s", (sheet, declared, problems) => {
  expect(read(sheet)).toEqual({ declared, problems });
});
