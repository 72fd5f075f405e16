import { expect, it } from "vitest";
import { isShortcutPressed, type KeyPress, type ShortcutId, shortcutEntry } from "./shortcut-catalogue.ts";

/** A press written as the held modifiers and the key's value, such as "Ctrl Shift E". */
function press(text: string): KeyPress {
  const words = text.split(" ");
  return {
    key: words.at(-1) ?? "",
    ctrlKey: words.includes("Ctrl"),
    metaKey: words.includes("Command"),
    shiftKey: words.includes("Shift"),
    altKey: words.includes("Alt"),
  };
}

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
])("takes the press %s for %s: %s", (text, id, expected) => {
  expect(isShortcutPressed(press(text), id)).toBe(expected);
});

it("refuses an id that is no shortcut", () => {
  expect(() => shortcutEntry("Fly")).toThrow("the catalogue holds no shortcut Fly");
});
