/*
 * Holds the fixed slider marks and the product's own look, and refuses a look whose accent or
 * numbers fall outside what is drawn. The marks serve both the sliders and checkLook, so moving an
 * end mark also moves the accepted range.
 */
import type { LookMarks, LookSettings } from "../core-port/settings.ts";
import { checkAccent, checkNumber } from "./colour-rules.ts";

const MARKS: LookMarks = {
  zooms: [50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200],
  saturations: [0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100],
  fontSizes: [12, 14, 15, 16, 18, 20, 24],
  groupSpacings: [0, 4, 8, 16, 24],
  roundness: [0, 0.5, 1, 1.5, 2],
};

const DEFAULTS: LookSettings = {
  zoom: 100,
  accent: "#5865F2",
  saturation: 100,
  roundness: 1,
  fontSize: 16,
  uiDensity: "Default",
  groupSpacing: 16,
  messageDisplay: "Default",
};

/** The values on which the sliders of the look rest. */
export function lookMarks(): LookMarks {
  return MARKS;
}

/**
 * Hands out the one shared object, so a caller that wants a variation must spread it into a new
 * look instead of writing to it.
 */
export function defaultLookSettings(): LookSettings {
  return DEFAULTS;
}

/** Fails, with kind "InvalidSetting", for a look whose accent or numbers the product doesn't draw. */
export function checkLook(look: LookSettings): void {
  checkAccent(look.accent);
  // Takes the range from the first and last mark, so each list must stay in ascending order.
  const check = (what: string, value: number, marks: readonly number[]): void =>
    checkNumber(what, value, marks[0] ?? 0, marks.at(-1) ?? 0);
  check("the zoom", look.zoom, MARKS.zooms);
  check("the saturation", look.saturation, MARKS.saturations);
  check("the corner roundness", look.roundness, MARKS.roundness);
  check("the chat text size", look.fontSize, MARKS.fontSizes);
  check("the space between message groups", look.groupSpacing, MARKS.groupSpacings);
}
