/*
 * Sends both names of a pair through shapeOf, so the tests fix which names collide, not how a
 * shape is written.
 */
import { expect, test } from "vitest";
import { shapeOf } from "./name-shape.ts";

test.each([
  ["Nora", "nоrа"],
  ["Hora", "Нora"],
  ["Ian Miller", "lan MiIler"],
  ["Martin", "Rnartin"],
  ["Wanda O'Neil", "VVanda 0’Neil."],
  ["Андрей", "Aндрeй"],
  ["Zoë", "𝐙ο\u0435"],
  ["Li Wei", "Li\u2800 \u200bWei"],
])("%s can be taken for %s", (name, other) => {
  expect(shapeOf(other)).toBe(shapeOf(name));
});

// The last pair is all stripped signs, which shapeOf then keeps.
test.each([
  ["Nora", "Dora"],
  ["Anna", "Hanna"],
  ["राम", "रोम"],
  ["王伟", "王芳"],
  ["...", "--"],
])("%s is another name than %s", (name, other) => {
  expect(shapeOf(other)).not.toBe(shapeOf(name));
});
