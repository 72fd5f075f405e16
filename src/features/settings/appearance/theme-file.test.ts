/*
 * Tests the way of a look into a theme file and back. Looks are written from a real look sheet,
 * not from hand-made tokens, and read with the function that the import uses. Other tests hold the
 * layout of the text, feed the reader single tokens at the edges of what it takes, and merge a
 * partial file into a look.
 */
import { expect, it } from "vitest";
import type { LookSettings } from "../../../shared/core-port/settings.ts";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { lookSheet } from "../../../shared/look/look-sheet.ts";
import { tokenValuesUnder } from "../../../shared/look/token-values.ts";
import { readThemeFile } from "./read-theme-file.ts";
import { lookWith, themeFileValuesOf } from "./theme-file-values.ts";
import { writeThemeFile } from "./write-theme-file.ts";

function exported(settings: LookSettings): string {
  const sheet = lookSheet({ settings, saturateCustomColours: false, colours: "Written" });
  return writeThemeFile(settings, tokenValuesUnder(sheet));
}

it("carries a look in a file and back", () => {
  // Sets all four fields that a file carries, so one that got lost on the way would show.
  // Roundness comes back by division: the file holds the drawn radius, and 12 over the usual 8
  // gives 1.5.
  const look: LookSettings = {
    ...{ ...defaultLookSettings(), accent: "#E91E63", fontSize: 20, roundness: 1.5 },
    messageDisplay: "Compact",
  };
  const text = exported(look);
  // Some editors put a mark before it.
  for (const file of [text, `\uFEFF${text}`]) {
    expect(readThemeFile(file)).toEqual({ kind: "Read", values: themeFileValuesOf(look) });
  }
});

it("writes the tokens as they are drawn in a light and a dark theme", () => {
  const text = exported({ ...defaultLookSettings(), roundness: 2 });
  const { generatedBy, tokens } = JSON.parse(text);
  expect([generatedBy, Object.keys(tokens)]).toEqual([
    "Talvero",
    ["colourRoles", "fontSizes", "lineHeights", "radii", "density"],
  ]);
  expect(tokens.colourRoles["Role.AccentHover"]).toEqual({ light: "#4752C4", dark: "#4752C4" });
  expect(tokens.fontSizes).toEqual({
    "FontSize.ChatBody": { light: 16, dark: 16 },
    "FontSize.ChatMedium": { light: 14, dark: 14 },
    "FontSize.ChatSmall": { light: 12, dark: 12 },
    "FontSize.ChatTime": { light: 11, dark: 11 },
  });
  expect(tokens.lineHeights).toEqual({ "LineHeight.ChatBody": { light: 22, dark: 22 } });
  expect(tokens.radii["Radius.DialogTop"].light).toEqual([24, 24, 0, 0]);
  expect(Object.keys(tokens.radii)).toEqual(Object.keys(tokens.radii).toSorted());
  // The text is indented by two spaces, starts with the generatedBy line and ends in a newline.
  // The s flag lets the dot run across lines.
  expect(text).toMatch(/^{\n {2}"generatedBy".*\n}\n$/s);
});

const fileOf = (group: string, key: string, value: unknown): string =>
  JSON.stringify({ tokens: { [group]: { [key]: value } } });

// A plain value counts for every theme, and of a pair the light one is read, so a dark 5 beside a
// valid light accent does no harm. With a dark value alone, the whole object reaches the check and
// is refused. Of a list of radii the first counts, and 0 is a value, not a gap. The word
// "constructor" must not be found as an inherited property, and null reads as absent.
it.each([
  ["colourRoles", "Role.Accent", "#1abc9c", { accent: "#1abc9c" }],
  ["colourRoles", "Role.Accent", { light: "#1ABC9C", dark: 5 }, { accent: "#1ABC9C" }],
  ["colourRoles", "Role.Accent", { dark: "#1ABC9C" }, "its accent is no #RRGGBB colour"],
  ["colourRoles", "Role.Accent", "#1ABC9C}*{", "its accent is no #RRGGBB colour"],
  ["fontSizes", "FontSize.ChatBody", { light: 18 }, { chatTextSize: 18 }],
  ["fontSizes", "FontSize.ChatBody", 16.5, "its chat text size is no whole number"],
  ["fontSizes", "FontSize.ChatBody", -1, "its chat text size is no whole number"],
  ["fontSizes", "FontSize.ChatBody", "16", "its chat text size is no whole number"],
  ["radii", "Radius.Medium", [12, 12, 12, 12], { roundness: 1.5 }],
  ["radii", "Radius.Medium", 0, { roundness: 0 }],
  ["radii", "Radius.Medium", [], "its corner radius is no number"],
  ["density", "Density.MessageDisplay", "cozy", { messageDisplay: "Default" }],
  ["density", "Density.MessageDisplay", "constructor", "its message display is neither cozy nor compact"],
  ["density", "Density.MessageDisplay", null, "it holds no accent, text size, roundness or message display"],
] as const)("reads %s with %s %j", (group, key, value, expected) => {
  const reading = readThemeFile(fileOf(group, key, value));
  expect(reading.kind === "Read" ? reading.values : reading.reason).toEqual(expected);
});

// Some of these fail to parse, while the list and null parse but are no record. The deep nesting
// must end in the same refusal and not in an error that escapes.
it.each(["", "[]", "null", '{"tokens":', "[".repeat(200_000)])("takes no other text for a theme file", (text) => {
  expect(readThemeFile(text)).toEqual({ kind: "Refused", reason: "it is not a JSON theme file" });
});

it("leaves of a look what the file doesn't hold", () => {
  // Zoom is no part of a theme file and has to stay. A roundness of 0 would get lost if the merge
  // tested for truth.
  const look = { ...defaultLookSettings(), zoom: 125 };
  expect(lookWith(look, { roundness: 0 })).toEqual({ ...look, roundness: 0 });
});
