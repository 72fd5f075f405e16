/*
 * Checks the close rule by table: hiding needs both tray and setting, a quit under way overrides
 * them, and `mayQuit` overrides that.
 */
import { expect, it } from "vitest";
import { closeKindOf } from "./close-rule.ts";

it.each([
  ["Hide", { tray: true, minimiseToTray: true }],
  ["Quit", { tray: true, minimiseToTray: false }],
  ["Quit", { tray: false, minimiseToTray: true }],
  ["Quit", { tray: true, minimiseToTray: true, quitting: true }],
  ["Close", { tray: true, minimiseToTray: true, quitting: true, mayQuit: true }],
])("answers %s to a close with %o", (kind, state) => {
  // A row's state comes last, so it replaces these defaults.
  expect(closeKindOf({ mayQuit: false, quitting: false, ...state })).toBe(kind);
});
