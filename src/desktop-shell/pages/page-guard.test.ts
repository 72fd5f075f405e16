/*
 * Checks which key presses count as the browser's own, by tables of a press and the expected
 * answer. The first table leaves the platform to the default, the second passes `true` for macOS,
 * where the same press can get another answer: Alt with the left arrow is "back" in the first and
 * a move by a word in the second.
 */
import { expect, it } from "vitest";
import { isBrowserKey } from "./page-guard.ts";

const NONE = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false };
const CTRL = { ...NONE, ctrlKey: true };
/**
 * Shift changes the set that is asked: "c" is in `EDITING` but not in `EDITING_WITH_SHIFT`, so
 * Ctrl+C stays with the page while Ctrl+Shift+C is the browser's.
 */
const CTRL_SHIFT = { ...CTRL, shiftKey: true };

it.each<[string, Parameters<typeof isBrowserKey>[0], boolean]>([
  ["a letter", { ...NONE, key: "n", code: "KeyN" }, false],
  ["a new window", { ...CTRL, key: "n", code: "KeyN" }, true],
  ["the developer tools", { ...NONE, key: "F12", code: "F12" }, true],
  ["the menu of what has the focus", { ...NONE, shiftKey: true, key: "F10", code: "F10" }, false],
  ["the browser's processes", { ...NONE, shiftKey: true, key: "Escape", code: "Escape" }, true],
  ["the end of something open", { ...NONE, key: "Escape", code: "Escape" }, false],
  ["the search for an element", { ...CTRL_SHIFT, key: "C", code: "KeyC" }, true],
  ["the clearing of the history", { ...CTRL_SHIFT, key: "Delete", code: "Delete" }, true],
  ["back", { ...NONE, altKey: true, key: "ArrowLeft", code: "ArrowLeft" }, true],
  ["copying", { ...CTRL, key: "c", code: "KeyC" }, false],
  ["copying on a Cyrillic layout", { ...CTRL, key: "с", code: "KeyC" }, false],
  ["a new window on a Cyrillic layout", { ...CTRL, key: "т", code: "KeyN" }, true],
  ["pasting without the look", { ...CTRL_SHIFT, key: "V", code: "KeyV" }, false],
  ["selecting a word", { ...CTRL_SHIFT, key: "ArrowLeft", code: "ArrowLeft" }, false],
])("knows %s", (_, press, isBrowsers) => {
  expect(isBrowserKey(press)).toBe(isBrowsers);
});

// Without the command key the answer on macOS is false before Ctrl or Alt is looked at; with it,
// "n" is no editing key and so the browser's.
it.each<[string, Parameters<typeof isBrowserKey>[0], boolean]>([
  ["the word before", { ...NONE, altKey: true, key: "ArrowLeft", code: "ArrowLeft" }, false],
  ["the line's end", { ...CTRL, key: "e", code: "KeyE" }, false],
  ["a new window", { ...NONE, metaKey: true, key: "n", code: "KeyN" }, true],
])("knows %s on macOS", (_, press, isBrowsers) => {
  expect(isBrowserKey(press, true)).toBe(isBrowsers);
});
