/*
 * Checks the matching of key presses against the real catalogue, with presses built from short
 * texts. One table covers modifiers, capitals and other scripts; a further test compares the
 * shortcuts with each other, so a new row that takes a used key fails here.
 */
import { expect, it } from "vitest";
import {
  type Gesture,
  isShortcutPressed,
  type KeyPress,
  SHORTCUT_CATALOGUE,
  type ShortcutId,
  shortcutEntry,
} from "./shortcut-catalogue.ts";

/** A press written as the held modifiers and the key's value, such as "Ctrl Shift E", with the physical key behind it. */
function press(text: string): KeyPress {
  // "Ctrl Shift У@KeyE" gives the key "У", the code "KeyE" and two held modifiers. Without an "@"
  // the code is empty.
  const words = text.split(" ");
  const [key = "", code = ""] = (words.at(-1) ?? "").split("@");
  return {
    key,
    code,
    ctrlKey: words.includes("Ctrl"),
    metaKey: words.includes("Command"),
    shiftKey: words.includes("Shift"),
    altKey: words.includes("Alt"),
  };
}

// A character such as "+" matches with or without Shift, while a key such as "e" needs Shift
// exactly as its gesture says. The physical key counts only where the typed character is of
// another script.
it.each<[string, ShortcutId, boolean]>([
  ["Ctrl +", "ZoomIn", true],
  ["Ctrl Shift +", "ZoomIn", true],
  ["Ctrl =", "ZoomIn", false],
  ["Command -", "ZoomOut", true],
  ["Ctrl Alt 0", "ResetZoom", false],
  ["Ctrl 0", "ResetZoom", true],
  ["Shift E", "EditMessage", false],
  ["E", "EditMessage", true],
  ["Ctrl e", "EditMessage", false],
  ["Ctrl Shift E", "MarkTopInboxRead", true],
  ["Escape", "MarkChannelRead", true],
  ["у@KeyE", "EditMessage", true],
  ["Ctrl Shift У@KeyE", "MarkTopInboxRead", true],
  ["Ctrl λ@KeyK", "QuickSwitcher", true],
  ["Ctrl ן@KeyI", "ToggleInbox", true],
  ["Ctrl ح@KeyP", "TogglePins", true],
  ["Ctrl б@Comma", "OpenSettings", true],
  ["Ctrl ٠@Digit0", "ResetZoom", true],
  // Where the letters are Latin ones, each counts as what it types.
  ["Ctrl .@KeyE", "QuickSwitcher", false],
  ["Ctrl k@KeyV", "QuickSwitcher", true],
  ["Ctrl à@Digit0", "ResetZoom", false],
])("takes the press %s for %s: %s", (text, id, expected) => {
  expect(isShortcutPressed(press(text), id)).toBe(expected);
});

it("has one key for one shortcut: of two in the window, or on a message, only one would answer", () => {
  const pressOf = (gesture: Gesture): KeyPress =>
    press([...gesture.modifiers, gesture.kind === "Key" ? gesture.key : gesture.character].join(" "));
  // Only shortcuts of the same scope can clash: Escape stands in the catalogue twice, once for a
  // message and once for the window.
  const clashes = SHORTCUT_CATALOGUE.flatMap(({ id, scope, gestures }) =>
    SHORTCUT_CATALOGUE.filter((other) => other.id !== id && other.scope === scope)
      .filter((other) => gestures.some((gesture) => isShortcutPressed(pressOf(gesture), other.id)))
      .map((other) => `${id} and ${other.id}`),
  );
  expect(clashes).toEqual([]);
});

it("refuses an id that is no shortcut", () => {
  expect(() => shortcutEntry("Fly")).toThrow("the catalogue holds no shortcut Fly");
});
