import { readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { atMost, type Figure } from "./figure.ts";

const DOCUMENT = resolve(import.meta.dirname, "../dist/renderer/renderer/index.html");

/** The scripts that the page's document names: all that its first paint waits for, and nothing that is opened later. */
export async function run(): Promise<Figure[]> {
  const scripts = readFileSync(DOCUMENT, "utf8").matchAll(/"([^"]+\.js)"/g);
  const bytes = [...scripts].reduce((sum, [, path = ""]) => sum + statSync(resolve(DOCUMENT, "..", path)).size, 0);
  return [atMost("scripts before the first paint", bytes / 1000, 750, "KB")];
}
