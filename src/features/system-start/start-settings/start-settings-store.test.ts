/*
 * Checks how the start settings are read from and written to a real folder. Each test works in a
 * fresh temporary folder, puts a settings file there if it needs one, loads a store over it and
 * compares the store's values or the file's text with what is expected. The last test swaps in a
 * write that fails.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { FILES_ON_DISK, StartSettingsStore } from "./start-settings-store.ts";

let folder: string;
const file = (): string => join(folder, "start-settings.json");
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-settings-"));
});
afterEach(() => {
  // Removing the folder's entries needs write access to it, so the owner's rights are set first.
  chmodSync(folder, 0o700);
  rmSync(folder, { recursive: true });
});

// A row holds its name, the file's text (undefined writes no file) and the values expected for
// startMinimised, minimiseToTray and hardwareAcceleration, in that order. In the last row "yes"
// falls back to false, the given false is kept and the absent key reads as true.
it.each<[string, string | undefined, [boolean, boolean, boolean]]>([
  ["no file", undefined, [false, true, true]],
  ["a list", "[]", [false, true, true]],
  ["a number", "7", [false, true, true]],
  ["no JSON", "{", [false, true, true]],
  ["wrong and missing kinds", '{"startMinimised": "yes", "minimiseToTray": false, "more": 1}', [false, false, true]],
])("reads %s key by key", (_, text, [startMinimised, minimiseToTray, hardwareAcceleration]) => {
  if (text !== undefined) writeFileSync(file(), text);
  const expected = { startMinimised, minimiseToTray, hardwareAcceleration };
  expect(StartSettingsStore.load(folder).current()).toEqual(expected);
});

it("keeps quick changes one after another, as exactly its three keys", async () => {
  writeFileSync(file(), '{"more": 1}');
  const store = StartSettingsStore.load(folder);
  // Neither call is awaited before the next, so both changes must already show in current() while
  // their writes are pending.
  const changes = [store.set("startMinimised", true), store.set("minimiseToTray", false)];
  expect(store.current()).toMatchObject({ startMinimised: true, minimiseToTray: false });
  expect(await Promise.all(changes)).toEqual(["Saved", "Saved"]);
  expect(readFileSync(file(), "utf8")).toBe(
    '{\n  "startMinimised": true,\n  "minimiseToTray": false,\n  "hardwareAcceleration": true\n}\n',
  );
});

it("holds a change for the run that can't be written, and leaves the file as it was", async () => {
  writeFileSync(file(), "{}");
  // Only the write is replaced. It rejects before the rename is reached, which is why the file
  // keeps its "{}".
  const full = { ...FILES_ON_DISK, write: () => Promise.reject(new Error("no space left")) };
  const store = StartSettingsStore.load(folder, full);
  expect(await store.set("minimiseToTray", false)).toBe("HeldForRun");
  expect(store.current().minimiseToTray).toBe(false);
  expect(readFileSync(file(), "utf8")).toBe("{}");
});
