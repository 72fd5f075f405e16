/*
 * Checks the wording and the arithmetic of clearing a status against a fixed evening, without
 * drawing anything. Each menu entry is run, and the choice it reports goes back through the
 * functions for the button's words and for the end.
 */
import { expect, test } from "vitest";
import { type ClearAfter, clearAfterButtonWords, clearAtOf, menuEntries, startingClearAfter } from "./clear-after.ts";

/**
 * Months count from zero, so this is 25 December, 22:10 local time: four hours lead past midnight,
 * one hour does not.
 */
const EVENING = new Date(2026, 11, 25, 22, 10).getTime();
const HOUR_MS = 3_600_000;
const kept: ClearAfter = { kind: "Kept", atMs: new Date(2026, 11, 28, 9, 0).getTime() };

/**
 * The heading is left out, having no action to run. `chosen` is still empty on return and fills as
 * the caller runs the items.
 */
const entriesAt = (choice: ClearAfter, now: number) => {
  const chosen: ClearAfter[] = [];
  const items = menuEntries(choice, now, (one) => chosen.push(one)).filter((entry) => entry.kind === "Item");
  return { items, chosen };
};

test("the menu and the button say when a status clears, and each entry counts from now", () => {
  const { items, chosen } = entriesAt(kept, EVENING);
  const buttons = items.map(({ action }) => {
    if (action.kind === "Run") action.run({ shift: false });
    const choice = chosen.at(-1) ?? kept;
    // A choice that never clears has no end; the evening takes its place, which gives 0 hours in
    // its row.
    return [clearAfterButtonWords(choice, EVENING), ((clearAtOf(choice, EVENING) ?? EVENING) - EVENING) / HOUR_MS];
  });
  expect(items.map(({ label }, index) => [label, ...(buttons[index] ?? [])])).toEqual([
    ["24 hours (tomorrow at 22:10)", "Clear tomorrow at 22:10", 24],
    ["4 hours (tomorrow at 02:10)", "Clear tomorrow at 02:10", 4],
    ["1 hour (23:10)", "Clear today at 23:10", 1],
    ["30 minutes (22:40)", "Clear today at 22:40", 0.5],
    ["Don't clear", "Don't clear", 0],
  ]);
});

test("a status in force keeps its end, which ticks no entry, until the reader chooses another", () => {
  const customStatus = { emoji: "🌱", text: "" };
  expect(startingClearAfter(undefined)).toEqual({ kind: "Entry", entry: "Hours24" });
  expect(startingClearAfter({ customStatus })).toEqual({ kind: "Entry", entry: "Never" });
  expect(startingClearAfter({ customStatus, clearsAtMs: kept.atMs })).toEqual(kept);
  expect(clearAtOf(kept, EVENING)).toBe(kept.atMs);
  expect(clearAfterButtonWords(kept, EVENING)).toBe("Clear on 28.12.2026 at 09:00");
  // One millisecond too late to be kept, so the end falls back to the first entry's 24 hours.
  const passed: ClearAfter = { kind: "Kept", atMs: EVENING - 1 };
  expect(clearAtOf(passed, EVENING), "new words don't go at once").toBe(EVENING + 24 * HOUR_MS);
  const ticked = (choice: ClearAfter) => entriesAt(choice, EVENING).items.filter(({ checked }) => checked);
  expect(ticked(kept)).toEqual([]);
  expect(ticked({ kind: "Entry", entry: "Never" })).toMatchObject([{ label: "Don't clear" }]);
});
