/*
 * Checks the sheet that lookSheet writes, mostly by what a theme's tokens come to once that sheet
 * lies over the token sheet. sheetOf fills a partial look up with the default settings, and
 * drawnUnder reads the final values for one theme. The sheet's text is matched directly where
 * drawn values can't tell: how rules are shared, which references stay and whether anything is
 * written.
 */
import { expect, test } from "vitest";
import type { ColourTheme, LookSettings, LookSheetRequest } from "../core-port/settings.ts";
import { contrast } from "./colour.ts";
import { colourThemeOf } from "./colour-themes.ts";
import { defaultLookSettings } from "./look-settings.ts";
import { lookSheet } from "./look-sheet.ts";
import { THEMES, type Theme, tokenValues, tokenValuesUnder } from "./token-values.ts";

function sheetOf(look: Partial<LookSettings>, rest: Partial<LookSheetRequest> = {}): string {
  return lookSheet({
    settings: { ...defaultLookSettings(), ...look },
    saturateCustomColours: false,
    colours: "Written",
    ...rest,
  });
}

/** The values of a theme under a look, as the page draws them. */
function drawnUnder(sheet: string, theme: Theme = "light"): (name: string) => string | undefined {
  const values = tokenValuesUnder(sheet).get(theme);
  return (name) => values?.get(name)?.drawn;
}

test("the product's own look changes nothing", () => {
  expect(sheetOf({})).toBe("");
  // The default accent has capitals and isOwnLook compares texts exactly, so this look runs
  // through all of themeRules and must come out empty there, while the call above takes the
  // shortcut.
  expect(sheetOf({ accent: "#5865f2" })).toBe("");
});

// A density step moves a member row by 4px, to 36 or 44 around 40. Chat sizes scale by the chosen
// size over the chat body's own, so the body comes to 20px, while --font-size-body lacks the
// -chat- part and stays. A gap of 24 gives 24 + 1 = 25 and, in the compact display, 24 - 15 = 9.
test.each<[string, Partial<LookSettings>, Record<string, string>]>([
  [
    "roundness",
    { roundness: 1.5 },
    { "--radius-profile-band": "8px 8px 0px 0px", "--radius-medium": "12px 12px 12px 12px" },
  ],
  ["no roundness", { roundness: 0 }, { "--radius-medium": "0px 0px 0px 0px", "--radius-frame": "0px 0px 0px 0px" }],
  [
    "large text",
    { fontSize: 20 },
    {
      "--font-size-chat-body": "20px",
      "--font-size-chat-medium": "18px",
      "--font-size-chat-small": "15px",
      "--font-size-chat-time": "14px",
      "--line-height-chat-body": "28px",
      "--line-height-chat-medium": "23px",
      "--line-height-chat-time": "18px",
      "--font-size-body": "16px",
    },
  ],
  ["small text", { fontSize: 12 }, { "--font-size-chat-medium": "11px", "--font-size-chat-time": "8px" }],
  [
    "compact lists",
    { uiDensity: "Compact" },
    {
      "--height-conversation-row": "38px",
      "--height-friends-row": "34px",
      "--height-member-row": "36px",
      "--thickness-channel-row": "4px 8px 4px 8px",
      "--margin-rail-divider": "-1px 0px 4px 0px",
      "--margin-rail-entry": "0px 0px 4px 0px",
    },
  ],
  [
    "spacious lists",
    { uiDensity: "Spacious" },
    { "--thickness-channel-row": "8px 8px 8px 8px", "--height-member-row": "44px" },
  ],
  ["no gap", { groupSpacing: 0 }, { "--margin-message-group": "1px 0px 0px 0px" }],
  [
    "a wide gap",
    { groupSpacing: 24 },
    { "--margin-message-group": "25px 0px 0px 0px", "--margin-compact-message-group": "9px 0px 0px 0px" },
  ],
])("%s", (_, look, expected) => {
  // Lengths are worked out before colours are considered, so both modes must agree in each theme.
  for (const colours of ["Written", "LeftOut"] as const) {
    const sheet = sheetOf(look, { colours });
    for (const theme of THEMES) {
      const drawn = drawnUnder(sheet, theme);
      expect(Object.fromEntries(Object.keys(expected).map((name) => [name, drawn(name)]))).toEqual(expected);
    }
  }
});

test("what the three dark themes share is written once", () => {
  const sheet = sheetOf({ accent: "#E91E63", roundness: 2 });
  // Once for light and once for the dark set; without sharing there would be four.
  expect(sheet.match(/--radius-medium/g)).toHaveLength(2);
  expect(sheet).toContain(
    ':root[data-theme="ash"],\n:root[data-theme="dark"],\n:root[data-theme="onyx"] {\n  --radius-call-tile-name: 8px 8px 8px 8px;\n',
  );
  // In the shared list a comma follows the ash selector, so this text could only open a rule of
  // ash's own, which is dropped when it has no values.
  expect(sheet).not.toContain(':root[data-theme="ash"] {');
});

test("the accent recolours its family, and keeps the colour theme's part of a mix", () => {
  const sheet = sheetOf({ accent: "#e91e63" });
  // Only the colour before 100% is exchanged, here for the accent with an alpha of 33; the rest of
  // the mix stays as written.
  expect(sheet).toContain(
    "--brush-poll-chosen: color-mix(in oklab, #e91e6333 100%, rgb(from var(--colour-theme-base, #000) r g b / 0.2)",
  );
  expect(drawnUnder(sheet)("--brush-accent")).toBe("#e91e63");
  // addAccent leaves a border written as a reference alone and gives one written as a colour the
  // family's pollBorder.
  expect(drawnUnder(sheet)("--brush-poll-chosen-border")).toBe("#e91e63");
  expect(drawnUnder(sheet, "onyx")("--brush-poll-chosen-border")).not.toBe("#8ca0fd");
});

test("words on an accent are dark on a light one, and an accent like the ground gets a line round it", () => {
  const look = (accent: string, theme: Theme, saturation = 100) => {
    const drawn = drawnUnder(sheetOf({ accent, saturation }), theme);
    return [drawn("--brush-on-accent"), drawn("--brush-accent-outline"), drawn("--brush-accent-line")];
  };
  // This blue has a contrast of about 3.2 with white and 6.7 with black, so its words turn black.
  expect(look("#3498DB", "light")).toEqual(["#000000", "#00000000", "#3498db"]);
  expect(look("#8E44AD", "ash")).toEqual(["#ffffff", "#00000000", "#8e44ad"]);
  expect(look("#FFFFFF", "ash")).toEqual(["#000000", "#00000000", "#ffffff"]);
  // White on the light ground stays below a contrast of 2, so line and outline both take the
  // colour of the mention text; on ash the same accent keeps its transparent outline.
  expect(look("#FFFFFF", "light")).toEqual(["#000000", "#737373", "#737373"]);
  expect(look("#000000", "onyx", 50)).toEqual(["#ffffff", "#acacac", "#acacac"]);
});

test.each([
  ["accent", {}],
  ["accent", { saturation: 80 }],
  ["accent", { saturation: 0 }],
  ["accent", { accent: "#3498DB" }],
  ["accent", { accent: "#9B59B6", saturation: 50 }],
  ["success", {}],
])("words on the fill %s are read, also under the pointer: %j", (fill, look: Partial<LookSettings>) => {
  const drawn = drawnUnder(sheetOf(look));
  // A missing token gives an empty text, which contrast refuses with an error, so a renamed token
  // fails the test.
  const words = drawn(`--brush-on-${fill}`) ?? "";
  for (const token of [`--brush-${fill}`, `--brush-${fill}-hover`]) {
    expect(contrast(words, drawn(token) ?? "")).toBeGreaterThanOrEqual(4.5);
  }
});

test.each(THEMES)("people's names and initials are read in the %s theme", (theme) => {
  const drawn = (name: string): string => tokenValues(theme).get(name)?.drawn ?? "";
  // Covers the tokens numbered 0 to 7; one with a higher number would go unchecked until this
  // bound is raised.
  for (let person = 0; person < 8; person += 1) {
    for (const ground of ["--brush-content", "--brush-hover", "--brush-mention-row", "--brush-jump-highlight"]) {
      expect(contrast(drawn(`--brush-name${person}`), drawn(ground))).toBeGreaterThanOrEqual(4.5);
    }
    // Initials are a picture.
    expect(contrast(drawn(`--brush-on-avatar${person}`), drawn(`--brush-avatar${person}`))).toBeGreaterThanOrEqual(3);
  }
});

test("saturation reaches every colour but those that say who someone is", () => {
  const sheet = sheetOf({ saturation: 0, accent: "#E91E63" });
  const drawn = drawnUnder(sheet, "ash");
  // Grey means three equal pairs of digits, whatever alpha follows; a missing token counts as not
  // grey.
  const isGrey = (colour = ""): boolean => /^#(..)\1\1/.test(colour);
  for (const name of ["--role-accent", "--brush-danger", "--brush-link", "--brush-code-keyword"]) {
    expect([name, isGrey(drawn(name))]).toEqual([name, true]);
  }
  for (const name of ["--brush-avatar0", "--brush-name0", "--role-palette4", "--brush-logo"]) {
    expect([name, drawn(name)]).toEqual([name, tokenValues("ash").get(name)?.drawn]);
  }
  // A reference to a colour that takes part follows it; one to a kept colour gets a value of its own.
  expect(sheet).not.toContain("--brush-accent:");
  const withNames = sheetOf({ saturation: 0 }, { saturateCustomColours: true });
  // The flag lets names lose their colour too, but avatars match KEPT and stay as they are under
  // either setting.
  expect(isGrey(drawnUnder(withNames)("--brush-name2"))).toBe(true);
  expect(drawnUnder(withNames)("--brush-avatar2")).toBe("#3ba55c");
});

test("a colour theme adds its layer, saturated with the rest, and none where colours are left out", () => {
  const colourTheme = colourThemeOf("FERN_MEADOW") as ColourTheme;
  const sheet = sheetOf({}, { colourTheme });
  expect(sheet).toContain(
    "  --colour-theme-gradient: linear-gradient(180deg, #56b69f 6.15%, #63bc61 48.7%, #9eca67 93.07%);\n",
  );
  // The look is the default one, so the layer is the whole sheet: gradient, base and text, with no
  // multiplier unless the theme brings one.
  expect(sheet).toMatch(
    /^:root\[data-colour-theme\] \{\n.*\n {2}--colour-theme-base: #\w{6};\n {2}--colour-theme-text: #\w{6};\n\}\n$/,
  );
  expect(sheetOf({ saturation: 50 }, { colourTheme })).not.toContain("#56b69f");
  expect(sheetOf({}, { colourTheme: { ...colourTheme, overlayMultiplier: 0.5 } })).toContain("-multiplier: 0.5;");
  // The saturation rules out the shortcut, yet without colours only lengths are worked out, and
  // these equal the token sheet's own, so nothing is left to write.
  expect(sheetOf({ saturation: 50 }, { colourTheme, colours: "LeftOut" })).toBe("");
  expect(() => sheetOf({}, { colourTheme: { ...colourTheme, stops: [] } })).toThrow(
    "the colour theme FERN_MEADOW has no stop",
  );
});

// Settings become part of the sheet's text, so a value must be refused before it is written: NaN
// would come out as "NaNpx", and a text could end its rule early.
test.each<[Partial<LookSettings>, string]>([
  [{ accent: "#fff; } * { display: none; }" }, "the accent is no #RRGGBB colour"],
  [{ fontSize: Number.NaN }, "the chat text size is no number from 12 to 24"],
  [{ fontSize: 4294967295 }, "the chat text size is no number from 12 to 24"],
  [{ roundness: Number.POSITIVE_INFINITY }, "the corner roundness is no number from 0 to 2"],
  [{ saturation: 101 }, "the saturation is no number from 0 to 100"],
  [{ groupSpacing: "0px; }" as unknown as number }, "the space between message groups is no number from 0 to 24"],
])("a look with %o is refused", (look, message) => {
  expect(() => sheetOf(look)).toThrow(expect.objectContaining({ kind: "InvalidSetting", message }));
});
