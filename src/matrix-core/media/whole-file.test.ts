/*
 * Drives `writeWhole` into four failures and one success within a temporary folder, and checks the
 * exact words and what is left.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeWhole } from "./whole-file.ts";

test("a file that can't be saved says why, leaves nothing behind and names no folder", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-saving-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "note"), "");
  mkdirSync(join(folder, "holiday"));
  const saved = (...path: string[]) => writeWhole(join(folder, ...path), new Uint8Array(3));
  await expect(saved("gone", "a.png")).rejects.toThrow(/^the folder is not there any more$/);
  await expect(saved("note", "a.png")).rejects.toThrow(/^the folder is not there any more$/);
  await expect(saved("holiday")).rejects.toThrow(/^a folder has this name already$/);
  // The file beside it has a short name and is written first; only the rename meets the 300
  // letters.
  await expect(saved("a".repeat(300))).rejects.toThrow(/^the name is too long$/);
  await saved("a.png");
  // A `.part` file that a failed rename had left would show here.
  expect(readdirSync(folder).sort()).toEqual(["a.png", "holiday", "note"]);
});
