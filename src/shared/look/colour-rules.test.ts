/*
 * Checks the colours worked out from an accent, a saturation factor or a colour theme, mostly by
 * measured contrast instead of fixed results. The accents include extremes such as black, white
 * and bright yellow, where simple darkening or lightening would fail. Texts that are no colour
 * must be refused, since the results go into style sheets.
 */
import { expect, test } from "vitest";
import { contrast, luminance, readableOn, rgbOf, sameColour, sheetColour } from "./colour.ts";
import { accentFamily, colourThemeTints, saturatedColour } from "./colour-rules.ts";
import { COLOUR_THEMES } from "./colour-themes.ts";

test.each([
  ["#A1b2C3", "#a1b2c3"],
  ["#a1b2C380", "#a1b2c380"],
  ["#abc", "#aabbcc"],
  ["#abcD", "#aabbccdd"],
])("%s is %s written out", (short, written) => {
  expect(sheetColour(short)).toBe(written);
  expect(sameColour(short, written)).toBe(true);
});

test("a text that is no colour never reaches a style sheet", () => {
  for (const text of ["red", "#12345", "#123456;}", ""]) expect(() => sheetColour(text)).toThrow("is no colour");
  expect(sameColour("#123456", "#123456FF")).toBe(true);
  expect(sameColour("#123456", "#123456fe")).toBe(false);
});

// The fourth begins with a valid accent, so it is refused only because the whole text has to
// match.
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
    // On light, the accent is darkened from a factor of 0.91 in steps of 0.02 until its luminance
    // is at most 1.05 / 4.5 - 0.05, about 0.183. On dark, it goes 67.5 % of the way to white in
    // one step.
    expect(contrast(accentFamily(accent, "Light").mentionText, "#ffffff")).toBeGreaterThan(4.5);
    expect(contrast(accentFamily(accent, "Dark").mentionText, "#323339")).toBeGreaterThan(4.5);
  },
);

// White on #767676 has a contrast of about 4.54 and on #777777 about 4.48, so these two greys lie
// on either side of the limit.
test.each(["#F0B232", "#23A55A", "#5299EF", "#5865F2", "#777777", "#767676", "#FFFFFF", "#000000"])(
  "words on the accent %s read well, also under the pointer",
  (accent) => {
    const { hover } = accentFamily(accent, "Light");
    // Black times 0.81 stays black, so its hover colour is lightened by 19 % instead.
    expect(hover).not.toBe(accent.toLowerCase());
    for (const fill of [accent, hover]) expect(contrast(readableOn(accent), fill)).toBeGreaterThanOrEqual(4.5);
  },
);

test("saturation fades a colour to a grey as light as it was, and keeps its alpha", () => {
  const [half = "", none = ""] = [0.5, 0].map((factor) => saturatedColour("#D22D3980", factor));
  // The alpha digits follow the hash and six colour digits, hence 7.
  expect(half.slice(7)).toBe("80");
  const [r = 0, g = 0, b = 0] = rgbOf(none);
  // Equal parts make a grey; a difference of 1 is left for rounding.
  expect(Math.max(r, g, b) - Math.min(r, g, b)).toBeLessThanOrEqual(1);
  expect(Math.abs(luminance(rgbOf(none)) - luminance(rgbOf("#d22d39")))).toBeLessThan(0.05);
  expect(saturatedColour("#123456", 1)).toBe("#123456");
  // NaN is a number by type, but fails both comparisons with the range.
  for (const factor of [Number.NaN, -0.1, 2])
    expect(() => saturatedColour("#123456", factor)).toThrow("no number from 0 to 1");
});

test("every colour theme's text tint reads on its base tint", () => {
  for (const { stops, baseTheme } of COLOUR_THEMES) {
    const tone = baseTheme === "light" ? "Light" : "Dark";
    // Only the first and last stops count, as the tint takes the hue midway between them.
    const { base, text } = colourThemeTints(stops[0]?.colour ?? "", stops.at(-1)?.colour ?? "", tone);
    expect(contrast(base, text)).toBeGreaterThan(7);
  }
});
