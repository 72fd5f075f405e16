/*
 * Checks the two pure steps behind a menu's keyboard: `spotsOf` flattens the entries into
 * reachable spots, and `menuKeyAction` answers a key from the kinds of those spots. One sample
 * menu serves both, so the indexes in the table depend on the order of its entries.
 */
import { expect, it } from "vitest";
import { type MenuEntry, spotsOf } from "./menu-entries.ts";
import { type MenuKeyAction, type MenuLevel, menuKeyAction } from "./menu-keys.ts";

const run = () => {};
const entries: readonly MenuEntry[] = [
  {
    kind: "Tiles",
    key: "tiles",
    tiles: [
      { key: "up", label: "Up", emoji: "👍", run },
      { key: "heart", label: "Heart", emoji: "❤️", run },
    ],
  },
  { kind: "Heading", key: "heading", label: "More" },
  { kind: "Item", key: "off", label: "Off", disabled: true, action: { kind: "Run", run } },
  { kind: "Item", key: "reply", label: "Reply", action: { kind: "Run", run } },
  { kind: "Separator", key: "line" },
  { kind: "Item", key: "mute", label: "Mute", action: { kind: "Submenu", entries: [] } },
];
/**
 * Gives Tile, Tile, Item, Parent: "up" is 0, "heart" 1, "reply" 2 and "mute" 3.
 */
const kinds = spotsOf(entries).map(({ kind }) => kind);

it("reaches tiles and enabled items only", () => {
  expect(spotsOf(entries).map(({ key }) => key)).toEqual(["up", "heart", "reply", "mute"]);
});

// The columns are the key, the highlighted index, the level and the expected action. Left at 0 in
// a submenu gives None, not CloseSubmenu, because a tile keeps the key even at the row's start;
// from the item at 2 the same key closes the submenu.
it.each<[string, number | undefined, MenuLevel, MenuKeyAction]>([
  ["ArrowDown", undefined, "Top", { kind: "Move", index: 0 }],
  ["ArrowUp", undefined, "Top", { kind: "Move", index: 3 }],
  ["ArrowDown", 3, "Top", { kind: "Move", index: 0 }],
  ["ArrowUp", 0, "Top", { kind: "Move", index: 3 }],
  ["Enter", undefined, "Top", { kind: "None" }],
  ["Enter", 2, "Top", { kind: "Run", index: 2 }],
  [" ", 3, "Top", { kind: "OpenSubmenu", index: 3 }],
  ["ArrowRight", 3, "Top", { kind: "OpenSubmenu", index: 3 }],
  ["ArrowRight", 0, "Top", { kind: "Move", index: 1 }],
  ["ArrowRight", 1, "Top", { kind: "None" }],
  ["ArrowLeft", 1, "Submenu", { kind: "Move", index: 0 }],
  ["ArrowLeft", 0, "Submenu", { kind: "None" }],
  ["ArrowLeft", 2, "Submenu", { kind: "CloseSubmenu" }],
  ["ArrowLeft", undefined, "Submenu", { kind: "CloseSubmenu" }],
  ["ArrowLeft", 2, "Top", { kind: "None" }],
  ["Escape", 2, "Submenu", { kind: "CloseSubmenu" }],
  ["Escape", 2, "Top", { kind: "Close" }],
  ["Tab", 2, "Submenu", { kind: "Close" }],
  ["Home", 2, "Top", { kind: "None" }],
  ["r", 2, "Top", { kind: "None" }],
])("answers %s at %s of the %s level", (key, highlighted, level, action) => {
  expect(menuKeyAction(key, highlighted, kinds, level)).toEqual(action);
});

// Without spots there is no index to wrap to, so the answer must come before any remainder by
// zero.
it("moves nowhere in a menu without spots", () => {
  expect(menuKeyAction("ArrowDown", undefined, [], "Top")).toEqual({ kind: "None" });
});
