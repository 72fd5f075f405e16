/*
 * Searches the style sheets under src for surface brushes used outside the background property.
 */
import { globSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

/**
 * A word boundary also matches before a hyphen; the last lookahead leaves out longer names that
 * begin alike.
 */
const SURFACE_USE = /^ *([\w-]+):[^;{}]*var\(--brush-(?:chrome|content)\b(?!-)/gm;

test("a surface serves as a background only: a colour theme paints it in layers, which are no colour", () => {
  const sheets = globSync("src/**/*.css");
  // Without this, a glob that finds nothing would pass.
  expect(sheets.length).toBeGreaterThan(100);
  const others = sheets.flatMap((sheet) =>
    [...readFileSync(sheet, "utf8").matchAll(SURFACE_USE)]
      .filter(([, property]) => property !== "background")
      .map(([use]) => `${sheet}: ${use}`),
  );
  expect(others).toEqual([]);
});
