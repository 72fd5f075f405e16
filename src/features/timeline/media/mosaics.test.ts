/*
 * Checks how mosaicsOf groups rows, and that it hands back the earlier list for a run that hasn't
 * changed.
 */
import { expect, test } from "vitest";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { message, person } from "../../../testing/records.ts";
import { mosaicsOf } from "./mosaics.ts";

const item = (kind: "Image" | "File" | "Sticker", joinsMosaic: boolean): MessageItem =>
  message(person("Ada"), "", { joinsMosaic, media: { kind, filename: "a" } });

// The file at 1 wants to join, but the sticker began no run. The picture at 2 therefore begins
// one, which even the file at 4 joins. The last picture stays alone and so makes no mosaic.
test("pictures join the run before them, which only a picture can begin", () => {
  const rows = [
    item("Sticker", false),
    item("File", true),
    item("Image", true),
    item("Image", true),
    item("File", true),
    item("Image", false),
    item("Image", true),
    item("Image", false),
  ];
  const { mosaics, joined } = mosaicsOf(rows);
  const placesOf = (run: readonly MessageItem[]): number[] => run.map((row) => rows.indexOf(row));
  expect([...mosaics.values()].map(placesOf)).toEqual([
    [2, 3, 4],
    [5, 6],
  ]);
  expect([...joined]).toEqual([3, 4, 6].map((index) => rows[index]?.itemId));
});

test("a run that is as it was stays the same list", () => {
  const run = [item("Image", false), item("Image", true)];
  const before = mosaicsOf(run);
  // Rows after the run mustn't matter. toBe compares the lists themselves, as an equal copy would
  // have the row drawn again.
  const after = mosaicsOf([...run, item("File", false), item("Image", false), item("Image", true)], undefined, before);
  expect(after.mosaics.get(run[0]?.itemId ?? "")).toBe(before.mosaics.get(run[0]?.itemId ?? ""));
});
