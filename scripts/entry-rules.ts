import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { IMPORT } from "./import-rules.ts";

/** What makes the stored entries of the rooms, and what says how that is stored which they are made from. */
const MAKERS = ["rooms/entry-maker", "attention/room-attention", "storage/room-store", "storage/session-tables"];

/** The files that make the rooms' entries, with all that they use. */
export function entryMakers(): readonly string[] {
  const found = new Set(MAKERS.map((name) => resolve(import.meta.dirname, `../src/matrix-core/${name}.ts`)));
  for (const file of found) {
    for (const [, type, imported] of readFileSync(file, "utf8").matchAll(IMPORT)) {
      if (type === undefined && imported?.startsWith(".")) found.add(resolve(dirname(file), imported));
    }
  }
  return [...found].sort();
}

/** A name for the rules by which the rooms' entries are made: another one when any of those files has changed. */
export function entryRules(): string {
  const hash = createHash("sha256");
  for (const file of entryMakers()) hash.update(readFileSync(file));
  return hash.digest("hex").slice(0, 16);
}
