/** Colours are texts as CSS writes them: #rrggbb, #rrggbbaa and their short forms. */
const COLOUR = /^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i;

/** A colour written out in lower case. Anything else is refused: what comes out here ends up in a style sheet. */
export function sheetColour(colour: string): string {
  if (!COLOUR.test(colour)) throw new Error(`${JSON.stringify(colour)} is no colour`);
  return longForm(colour);
}

/** Whether two colours are drawn alike. */
export function sameColour(a: string, b: string): boolean {
  return longForm(a).padEnd(9, "f") === longForm(b).padEnd(9, "f");
}

function longForm(colour: string): string {
  const lower = colour.toLowerCase();
  return lower.length > 5 ? lower : lower.replace(/[0-9a-f]/g, "$&$&");
}

/** Red, green and blue, each from 0 to 255. */
export type Rgb = readonly [number, number, number];

/** Lightness from 0 to 1, and the two colour axes, on which equal steps look equal. */
export type Oklab = readonly [number, number, number];

export function rgbOf(colour: string): Rgb {
  const opaque = sheetColour(colour);
  const partAt = (at: number): number => Number.parseInt(opaque.slice(at, at + 2), 16);
  return [partAt(1), partAt(3), partAt(5)];
}

/** A colour with the same done to each of its parts. */
export const eachPart = ([red, green, blue]: Rgb, change: (part: number) => number): Rgb => [
  change(red),
  change(green),
  change(blue),
];

/** A colour's text, with an alpha of two hex digits where one is given. */
export function colourText(rgb: Rgb, alpha = ""): string {
  const digits = rgb.map((part) => {
    const whole = Math.round(Math.min(255, Math.max(0, part)));
    return whole.toString(16).padStart(2, "0");
  });
  return `#${digits.join("")}${alpha}`;
}

const linear = (part: number): number =>
  part / 255 <= 0.04045 ? part / 255 / 12.92 : ((part / 255 + 0.055) / 1.055) ** 2.4;
const encoded = (part: number): number =>
  255 * (part <= 0.0031308 ? part * 12.92 : 1.055 * Math.max(part, 0) ** (1 / 2.4) - 0.055);

export function oklabOf(rgb: Rgb): Oklab {
  const [r, g, b] = eachPart(rgb, linear);
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ];
}

export function rgbOfOklab([lightness, a, b]: Oklab): Rgb {
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    encoded(4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s),
    encoded(-1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s),
    encoded(-0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s),
  ];
}

/** How well one colour reads on another, from 1 to 21. */
export function contrast(one: string, other: string): number {
  const [low = 0, high = 0] = [one, other].map((colour) => luminance(rgbOf(colour))).toSorted((a, b) => a - b);
  return (high + 0.05) / (low + 0.05);
}

/** Black or white, whichever reads better on a colour: that is always 4.5 to 1. */
export const readableOn = (colour: string): string =>
  contrast("#ffffff", colour) >= contrast("#000000", colour) ? "#ffffff" : "#000000";

/** How much light a colour gives off, from 0 to 1, as contrast is reckoned. */
export function luminance(rgb: Rgb): number {
  const [r, g, b] = eachPart(rgb, linear);
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}
