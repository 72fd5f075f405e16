/*
 * Holds the whole table to one rule: identifiers in the drawings are unique, and the references
 * match them one to one.
 */
import { expect, it } from "vitest";
import { ICONS } from "./icons.ts";

it("gives every cut an identifier of its own, so that glyphs on one page don't cut each other", () => {
  const drawings = Object.values(ICONS);
  const made = drawings.flatMap((drawing) => [...drawing.matchAll(/ id="([^"]+)"/g)].map(([, id]) => id));
  const used = drawings.flatMap((drawing) => [...drawing.matchAll(/url\(#([^)]+)\)/g)].map(([, id]) => id));
  expect(made).not.toEqual([]);
  expect(new Set(made).size).toBe(made.length);
  // Duplicates count here too, so a cut nobody refers to fails as well.
  expect(used.toSorted()).toEqual(made.toSorted());
});
