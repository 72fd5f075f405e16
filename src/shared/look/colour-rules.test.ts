import { expect, test } from "vitest";
import { contrast, coreColour, luminance, readableOn, rgbOf, sameColour, sheetColour } from "./colour.ts";
import { accentFamily, colourThemeTints, saturatedColours } from "./colour-rules.ts";
import { COLOUR_THEMES } from "./colour-themes.ts";

test.each([
  ["#A1b2C3", "#a1b2c3", "#a1b2c3"],
  ["#a1b2c380", "#80A1B2C3", "#a1b2c380"],
  ["#abc", "#aabbcc", "#aabbcc"],
  ["#abcd", "#DDAABBCC", "#aabbccdd"],
])("%s is %s for the core and %s in the sheet again", (sheet, core, again) => {
  expect(coreColour(sheet)).toBe(core);
  expect(sheetColour(core)).toBe(again);
  expect(sameColour(sheet, again)).toBe(true);
});

test("a text that is no colour never reaches a style sheet", () => {
  for (const text of ["red", "#12345", "#123456;}", ""]) expect(() => sheetColour(text)).toThrow("is no colour");
  expect(sameColour("#123456", "#123456FF")).toBe(true);
  expect(sameColour("#123456", "#123456fe")).toBe(false);
});

test.each([["red"], ["#5865f"], ["#80FF5865F2"], ["#5865f2; } * { display: none"], [undefined]])(
  "the accent %s is refused",
  (accent) => {
    expect(() => accentFamily(accent as string, "Light")).toThrow(
      expect.objectContaining({ kind: "InvalidSetting", message: "the accent is no #RRGGBB colour" }),
    );
  },
);

test.each(["#FFEE00", "#FFFFFF", "#5865F2", "#000000", "#2ECC71"])(
  "mentions read well with the accent %s",
  (accent) => {
    expect(contrast(accentFamily(accent, "Light").mentionText, "#ffffff")).toBeGreaterThan(4.5);
    expect(contrast(accentFamily(accent, "Dark").mentionText, "#323339")).toBeGreaterThan(4.5);
  },
);

test.each(["#F0B232", "#23A55A", "#5299EF", "#5865F2", "#777777", "#767676", "#FFFFFF", "#000000"])(
  "words on the accent %s read well, also under the pointer",
  (accent) => {
    const { hover } = accentFamily(accent, "Light");
    expect(hover).not.toBe(accent.toLowerCase());
    for (const fill of [accent, hover]) expect(contrast(readableOn(accent), fill)).toBeGreaterThanOrEqual(4.5);
  },
);

test("saturation fades a colour to a grey as light as it was, and keeps its alpha", () => {
  const [half = "", none = ""] = [saturatedColours(["#80D22D39"], 0.5)[0], saturatedColours(["#80D22D39"], 0)[0]];
  expect(half.slice(0, 3)).toBe("#80");
  const [r = 0, g = 0, b = 0] = rgbOf(none);
  expect(Math.max(r, g, b) - Math.min(r, g, b)).toBeLessThanOrEqual(1);
  expect(Math.abs(luminance(rgbOf(none)) - luminance(rgbOf("#d22d39")))).toBeLessThan(0.05);
  expect(saturatedColours(["#123456"], 1)).toEqual(["#123456"]);
  for (const factor of [Number.NaN, -0.1, 2])
    expect(() => saturatedColours([], factor)).toThrow("no number from 0 to 1");
});

test("every colour theme's text tint reads on its base tint", () => {
  for (const { stops, baseTheme } of COLOUR_THEMES) {
    const tone = baseTheme === "light" ? "Light" : "Dark";
    const { base, text } = colourThemeTints(stops[0]?.colour ?? "", stops.at(-1)?.colour ?? "", tone);
    expect(contrast(base, text)).toBeGreaterThan(7);
  }
});
