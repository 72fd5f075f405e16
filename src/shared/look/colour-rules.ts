import { CoreError } from "../core-error.ts";
import {
  colourText,
  contrast,
  eachPart,
  luminance,
  type Oklab,
  oklabOf,
  type Rgb,
  readableOn,
  rgbOf,
  rgbOfOklab,
  sheetColour,
} from "./colour.ts";

/** Whether colours are made for a light theme or for a dark one. */
export type Tone = "Light" | "Dark";

/** The colours that follow the reader's accent. */
export interface AccentFamily {
  readonly accent: string;
  readonly hover: string;
  readonly mention: string;
  readonly mentionPill: string;
  readonly mentionText: string;
  readonly pollChosen: string;
  readonly pollBorder: string;
}

/** What a colour theme tints surfaces and text with. */
interface ColourThemeTints {
  readonly base: string;
  readonly text: string;
}

const refused = (message: string): CoreError => new CoreError({ kind: "InvalidSetting", message });

/** Whether it is a #RRGGBB text. An accent can come from a file, and it goes into a style sheet. */
export const isAccent = (accent: unknown): accent is string =>
  typeof accent === "string" && /^#[0-9a-f]{6}$/i.test(accent);

export function checkAccent(accent: unknown): asserts accent is string {
  if (!isAccent(accent)) throw refused("the accent is no #RRGGBB colour");
}

/** Refuses what is no number, or none from `least` to `most`. `what` names it in the refusal. */
export function checkNumber(what: string, value: unknown, least: number, most: number): asserts value is number {
  if (typeof value === "number" && value >= least && value <= most) return;
  throw refused(`${what} is no number from ${least} to ${most}`);
}

const towards = (from: number, to: number, share: number): number => from + (to - from) * share;
const lightened = (rgb: Rgb, share: number): Rgb => eachPart(rgb, (part) => towards(part, 255, share));
const darkened = (rgb: Rgb, factor: number): Rgb => eachPart(rgb, (part) => part * factor);

/** Text of a luminance up to this reads at a contrast of 4.5 to 1 on white. */
const READABLE_ON_WHITE = 1.05 / 4.5 - 0.05;

/** The colours that an accent gives. The product's own accent gives those that the token sheet holds. */
export function accentFamily(accent: string, tone: Tone): AccentFamily {
  checkAccent(accent);
  const rgb = rgbOf(accent);
  const isDark = tone === "Dark";
  const darker = colourText(darkened(rgb, 0.81));
  const isReadable = contrast(darker, readableOn(accent)) >= 4.5;
  let factor = 0.91;
  while (!isDark && luminance(darkened(rgb, factor)) > READABLE_ON_WHITE) factor -= 0.02;
  return {
    accent: colourText(rgb),
    // Dark text must still be read on it, and black gets no darker.
    hover: isReadable && luminance(rgb) > 0.01 ? darker : colourText(lightened(rgb, 0.19)),
    mention: colourText(rgb, isDark ? "26" : "1a"),
    mentionPill: colourText(rgb, isDark ? "4d" : "26"),
    mentionText: colourText(isDark ? lightened(rgb, 0.675) : darkened(rgb, factor)),
    pollChosen: colourText(rgb, "33"),
    pollBorder: colourText(isDark ? lightened(rgb, 0.35) : rgb),
  };
}

/** The colour with its saturation times `factor`, as light as before. */
export function saturatedColour(colour: string, factor: number): string {
  checkNumber("the saturation's factor", factor, 0, 1);
  const [lightness, a, b] = oklabOf(rgbOf(colour));
  const alpha = sheetColour(colour).slice(7);
  return colourText(rgbOfOklab([lightness, a * factor, b * factor]), alpha);
}

/** The tints of a colour theme: the hue between its first and last colour, kept faint enough for text to be read. */
export function colourThemeTints(first: string, last: string, tone: Tone): ColourThemeTints {
  const [from, to] = [oklabOf(rgbOf(first)), oklabOf(rgbOf(last))];
  const a = towards(from[1], to[1], 0.5);
  const b = towards(from[2], to[2], 0.5);
  const tint = (lightness: number, most: number): string => {
    const scale = Math.min(1, most / Math.max(Math.hypot(a, b), Number.EPSILON));
    const colour: Oklab = [lightness, a * scale, b * scale];
    return colourText(rgbOfOklab(colour));
  };
  return tone === "Dark"
    ? { base: tint(0.3, 0.07), text: tint(0.95, 0.03) }
    : { base: tint(0.9, 0.07), text: tint(0.3, 0.06) };
}
