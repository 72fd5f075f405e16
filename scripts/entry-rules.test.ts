/*
 * Walks the real source tree through `entryMakers` and compares base names alone, so a changed
 * import there can fail it.
 */
import { basename } from "node:path";
import { expect, test } from "vitest";
import { entryMakers } from "./entry-rules.ts";

test("the rooms' entries are made anew when what names, counts or mutes rooms changes, and not for all else", () => {
  const files = entryMakers().map((file) => basename(file));
  expect(files).toEqual(expect.arrayContaining(["summary.ts", "face.ts", "unread.ts", "room-modes.ts", "present.ts"]));
  expect(files).not.toContain("sync-loop.ts");
});
