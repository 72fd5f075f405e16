/*
 * Checks in a real browser that a glyph's mask still works when a hidden copy with the same
 * identifier comes first.
 */
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

it.each(["visibility: hidden", "display: none"])("cuts a glyph also while a copy before it has %s", async (style) => {
  const page = await open("glyphs");
  const glyph = page.locator('[data-name="XCircle"] > span').first();
  const drawn = await glyph.screenshot();
  // Being absolute, the copy does not move the glyph, so both pictures can be compared byte for
  // byte.
  await page.evaluate((hiding) => {
    const copy = document.querySelector('[data-name="XCircle"] > span')?.cloneNode(true) as HTMLElement;
    copy.style.cssText = `position: absolute; ${hiding}`;
    document.getElementById("root")?.prepend(copy);
  }, style);
  expect((await glyph.screenshot()).equals(drawn)).toBe(true);
});
