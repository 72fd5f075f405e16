/*
 * Checks the marks that the look modules write on the root, and the slot for the look sheet, with
 * plain objects in place of the DOM. The tests of marks share one root, made anew before each
 * test; several first put a stale mark on it, to show that the writers also remove what no longer
 * holds.
 */
import { beforeEach, expect, test } from "vitest";
import { contrastWriting, writeOwnColours } from "./contrast.ts";
import { motionInForce, writeMotion } from "./motion.ts";
import { followSystemTheme, type ThemeChoices, writeRootTheme } from "./root-theme.ts";
import { AdoptedSheetSlot } from "./sheet-slot.ts";

let marks: DOMStringMap;
let root: HTMLElement;
beforeEach(() => {
  marks = {};
  // The root's dataset and marks are one object, so what is written through the root can be read
  // from marks.
  root = { dataset: marks } as HTMLElement;
});

/**
 * Has just what the theme code uses of a media query: a matches that a test can change, and change
 * events.
 */
class ColourScheme extends EventTarget {
  matches: boolean;
  constructor(isDark: boolean) {
    super();
    this.matches = isDark;
  }
}
const colourScheme = (isDark: boolean) => new ColourScheme(isDark) as unknown as MediaQueryList;

test.each<[ThemeChoices, boolean, DOMStringMap]>([
  [{}, true, { theme: "dark" }],
  [{ deviceDarkTheme: "Onyx" }, true, { theme: "onyx" }],
  [{ theme: "System", deviceDarkTheme: "Onyx" }, false, { theme: "light" }],
  [{ theme: "Onyx" }, false, { theme: "onyx" }],
  [{ theme: "Light", colourThemeId: "ROSE_QUARTZ" }, true, { theme: "light", colourTheme: "ROSE_QUARTZ" }],
  [{ theme: "Light", colourThemeId: "GONE" }, true, { theme: "light" }],
])("the choices %o with a dark device %s", (choices, isDark, expected) => {
  // Left from an earlier theme. The rows without a known colour theme, the unknown id GONE among
  // them, must delete it.
  marks.colourTheme = "FERN_MEADOW";
  expect(writeRootTheme(root, colourScheme(isDark), choices)?.id).toBe(expected.colourTheme);
  expect(marks).toEqual(expected);
});

test("before any look the root follows the device, dark as ash", () => {
  const scheme = new ColourScheme(true);
  const turn = (isDark: boolean) => {
    scheme.matches = isDark;
    scheme.dispatchEvent(new Event("change"));
    return marks.theme;
  };
  const stop = followSystemTheme(root, scheme as unknown as MediaQueryList);
  expect(marks.theme).toBe("ash");
  expect(turn(false)).toBe("light");
  stop();
  // The device is dark again, but the listener is gone, so the mark stays at the last one written.
  expect(turn(true)).toBe("light");
});

test.each([
  [true, true, "LeftOut", undefined],
  [true, false, "Written", "on"],
  [false, true, "Written", undefined],
  [false, false, "Written", "on"],
] as const)("forced colours %s, followed %s", (forcedColours, syncContrast, sheetColours, ownColours) => {
  // Set beforehand, so that the rows that expect undefined prove a deletion.
  marks.ownColours = "on";
  const writing = contrastWriting({ forcedColours, syncContrast });
  writeOwnColours(root, writing);
  expect([writing.sheetColours, marks.ownColours]).toEqual([sheetColours, ownColours]);
});

test.each([
  [true, false, false, "reduced"],
  [false, true, true, "reduced"],
  [false, false, true, undefined],
  [false, true, false, undefined],
])("motion reduced %s, followed %s, by the system %s", (reducedMotion, syncMotion, systemReduces, motion) => {
  // Only a real deletion gives undefined here; doing nothing would leave "reduced".
  marks.motion = "reduced";
  writeMotion(root, motionInForce({ reducedMotion, syncMotion, systemReduces }));
  expect(marks.motion).toBe(motion);
});

test("a look sheet is adopted once, after the others, and then only replaced", () => {
  const document = { adoptedStyleSheets: ["tokens"] as unknown[] };
  const sheet = {
    css: "",
    replaceSync(css: string) {
      this.css = css;
    },
  };
  const slot = new AdoptedSheetSlot(document as unknown as Document, sheet as unknown as CSSStyleSheet);
  slot.install("first");
  document.adoptedStyleSheets.push("later");
  slot.install("second");
  // The sheet stands once, still before the one that was adopted later: the second install changed
  // its rules and not its place.
  expect(document.adoptedStyleSheets).toEqual(["tokens", sheet, "later"]);
  expect(sheet.css).toBe("second");
});
