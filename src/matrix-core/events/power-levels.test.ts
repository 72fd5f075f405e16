/*
 * Levels written as text must count the same for a member's standing as for kicking, with each
 * lookup falling back to its own default.
 */
import { expect, test } from "vitest";
import { actionLevel, levelOf, powersOf } from "./power-levels.ts";

test.each([
  ["50", 50],
  [" -1 ", -1],
  ["fifty", 10],
  ["9".repeat(400), 10],
  [null, 10],
])("in rooms of the older versions the level %j counts as %i", (written, counted) => {
  // A text of 400 nines isn't a finite number, so both lookups fall back, to 10 and to 50.
  const levels = { users: { "@ada:x": written }, users_default: "10", kick: written };
  expect(levelOf(powersOf(levels, undefined), "@ada:x")).toBe(counted);
  expect(actionLevel(levels, "KickMembers")).toBe(counted === 10 ? 50 : counted);
});
