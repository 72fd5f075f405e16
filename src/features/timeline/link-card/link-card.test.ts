/*
 * Tries the title's byte limit and the choice of player addresses without a page.
 */
import { expect, test } from "vitest";
import { cardTitle } from "./card-title.ts";
import { playerFrameAddress } from "./link-player.tsx";

// Four bytes a boat: 18 make 72, over 70; the ellipsis takes three, and of the 67 left 16 boats
// use 64.
test.each([
  ["a".repeat(70), "a".repeat(70)],
  ["a".repeat(71), `${"a".repeat(67)}…`],
  ["🚤".repeat(18), `${"🚤".repeat(16)}…`],
])("the title %s is drawn as %s", (title, drawn) => {
  expect(cardTitle(title)).toBe(drawn);
});

test.each([
  [
    "https://www.youtube-nocookie.com/embed/a?autoplay=0&t=3",
    "https://www.youtube-nocookie.com/embed/a?autoplay=1&t=3",
  ],
  ["https://www.youtube-nocookie.com.evil.example/embed/a", undefined],
  ["https://www.youtube-nocookie.com@evil.example/embed/a", undefined],
  ["javascript:alert(1)", undefined],
  ["/embed/a", undefined],
])("the player %s is framed as %s", (address, framed) => {
  expect(playerFrameAddress(address)).toBe(framed);
});
