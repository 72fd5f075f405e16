/*
 * Has two people write through a homeserver while their writers are stopped over and over, in one
 * row by a kill and in the other by a power cut.
 */
import { expect, inject, test } from "vitest";
import { writeWhileKilled } from "../testing/killed-writers.ts";
import { canCutPower } from "../testing/power-cut.ts";

const LIVES = 4;

test.for<[string, boolean]>([
  ["killed", false],
  ["cut off from power", true],
])(
  "two people %s again and again while they write lose, double and mix up nothing",
  async ([, losesPower], { skip }) => {
    // Needs the compiler for the second row alone; the first runs without it.
    skip(losesPower && !canCutPower, "a power cut takes a C compiler");
    const { lives, faults } = await writeWhileKilled({
      homeserver: inject("homeserver"),
      devices: 1,
      rooms: 1,
      // Faster than the homeserver answers, so that a kill always meets some on their way.
      pauseMs: 50,
      losesPower,
      isDone: (lives) => lives >= LIVES,
    });
    expect(faults).toEqual([]);
    expect(lives).toBeGreaterThanOrEqual(2 * LIVES);
  },
);
