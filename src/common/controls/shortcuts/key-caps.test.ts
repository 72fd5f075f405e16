/*
 * Checks which caps a gesture gets on several keyboards, and that an unreadable layout counts as
 * unknown. The sample maps hold only unshifted characters, as the engine gives them; what Shift
 * types is added when `layoutFromLayoutMap` recognises the layout.
 */
import { describe, expect, it } from "vitest";
import { type Gesture, shortcutEntry } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { keyCapsOf } from "./key-caps.ts";
import { layoutFromLayoutMap, readKeyLayout, UNKNOWN_LAYOUT } from "./key-layout.ts";

const letters = { KeyE: "e", KeyK: "k" };
const us = { ...letters, KeyY: "y", Slash: "/", Equal: "=", Backslash: "\\", Quote: "'", Backquote: "`", Minus: "-" };
/**
 * `Digit7` must be listed although it recognises nothing: shifted characters are kept only for
 * keys in the map, and "/" is Shift with 7 here.
 */
const german = {
  ...{ ...letters, KeyY: "z", KeyZ: "y", Slash: "-", BracketRight: "+", Backslash: "#", Digit7: "7", Comma: "," },
};
/**
 * Matches no known layout, so it gets no shifted characters: "+" is found on no key and is printed
 * as it is.
 */
const polishMac = { ...letters, KeyY: "z", Slash: "-", Equal: "=", Backslash: "\\", Quote: "ą" };

const LAYOUTS = {
  us: layoutFromLayoutMap(new Map(Object.entries(us))),
  german: layoutFromLayoutMap(new Map(Object.entries(german))),
  other: layoutFromLayoutMap(new Map(Object.entries(polishMac))),
  unread: UNKNOWN_LAYOUT,
};

describe("keyCapsOf", () => {
  it.each([
    ["AddReaction", "us", "SHIFT ="],
    ["AddReaction", "german", "+"],
    ["AddReaction", "other", "+"],
    ["ZoomIn", "us", "CTRL SHIFT ="],
    ["ZoomIn", "unread", "CTRL +"],
    ["KeyboardCombos", "us", "CTRL /"],
    ["KeyboardCombos", "german", "CTRL SHIFT 7"],
    ["MarkTopInboxRead", "us", "CTRL SHIFT E"],
    ["DeleteMessage", "unread", "BACKSPACE"],
  ] as const)("prints the keys of %s on the %s keyboard", (id, layout, caps) => {
    // Only the first gesture of the entry is checked; an entry without one gives undefined and
    // fails the test.
    const [gesture] = shortcutEntry(id).gestures;
    expect(gesture && keyCapsOf(gesture, LAYOUTS[layout], "Linux").join(" ")).toBe(caps);
  });

  it("names each modifier once, in one order and as the platform does", () => {
    // "+" needs Shift on the US keyboard, so Shift comes in twice, from the gesture and from the
    // key, and the modifiers stand in reverse order.
    const gesture: Gesture = { kind: "Character", character: "+", modifiers: ["Shift", "Alt", "Ctrl"] };
    expect(keyCapsOf(gesture, LAYOUTS.us, "Windows")).toEqual(["CTRL", "ALT", "SHIFT", "="]);
    expect(keyCapsOf(gesture, LAYOUTS.us, "macOS")).toEqual(["CMD", "OPTION", "SHIFT", "="]);
  });
});

it("takes a layout that can't be read for an unknown one", async () => {
  // `toBe` asks for the very `UNKNOWN_LAYOUT` object, both after a rejected read and without a
  // keyboard.
  const getLayoutMap = () => Promise.reject(new Error("not allowed"));
  expect(await readKeyLayout({ getLayoutMap })).toBe(UNKNOWN_LAYOUT);
  expect(await readKeyLayout(undefined)).toBe(UNKNOWN_LAYOUT);
});
