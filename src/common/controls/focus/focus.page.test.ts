/*
 * Drives the "scrolling" gallery page in a real browser to check the focus ring layer and the
 * roving tabindex together. The ring must appear for keyboard focus only, follow its control and
 * go away with it. The list must offer Tab a single stop that moves with the arrow and page keys.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent);
const ringBox = (page: Page) => page.locator("[data-focus-ring-layer]").boundingBox();

it("draws the ring of the keyboard's focus only, moves it with the scroll and cuts it at the viewport", async () => {
  const page = await open("scrolling");
  await page.evaluate(() => {
    const ask = window.requestAnimationFrame.bind(window);
    // Counts the frames that are asked for from here on. The count stays undefined until the first
    // request, which is how the test sees that a pointer's focus starts no loop.
    window.requestAnimationFrame = (callback) => {
      document.body.dataset.frames = String(Number(document.body.dataset.frames ?? 0) + 1);
      return ask(callback);
    };
  });
  await page.getByRole("button", { name: "room 2", exact: true }).click();
  await page.waitForTimeout(100);
  expect(await page.locator("[data-focus-ring-layer]").count(), "a pointer's focus").toBe(0);
  expect(await page.evaluate(() => document.body.dataset.frames), "frames without keyboard focus").toBeUndefined();

  await page.keyboard.press("ArrowDown");
  const row = page.getByRole("button", { name: "room 3", exact: true });
  const rowBox = await row.boundingBox();
  const ring = await ringBox(page);
  // The ring reaches 4 pixels beyond the row on each side, hence 8 more in height.
  expect(ring).toMatchObject({ x: (rowBox?.x ?? 0) - 4, y: (rowBox?.y ?? 0) - 4, height: (rowBox?.height ?? 0) + 8 });
  // While the layer draws the ring, the row's own outline is transparent but still there, since
  // the ring is measured from it.
  expect(await row.evaluate((element) => getComputedStyle(element).outlineColor)).toBe("rgba(0, 0, 0, 0)");

  await page
    .locator("[data-focus-ring-viewport]")
    .first()
    .evaluate((area) => area.scrollBy(0, 80));
  // The ring is placed anew in an animation frame, so its move is waited for.
  await page.waitForFunction(
    (before) => (document.querySelector("[data-focus-ring-layer]")?.getBoundingClientRect().y ?? 0) === before - 80,
    ring?.y ?? 0,
  );
  const cut = await page.locator("[data-focus-ring-layer]").evaluate((element) => element.style.clipPath);
  // The top inset comes first, so a digit other than 0 there means that the ring is cut at its
  // top.
  expect(cut).toMatch(/^inset\([1-9]/);

  // A row taken out of the page no longer counts as focused, so the next frame drops the ring.
  await row.evaluate((element) => element.remove());
  await page.waitForFunction(() => !document.querySelector("[data-focus-ring-layer]"));
});

it("draws the ring that a key brings to what the pointer has focused", async () => {
  const page = await open("scrolling");
  const row = page.getByRole("button", { name: "room 2", exact: true });
  await row.click();
  // This key moves nothing in the list, so the focus stays on the clicked row and only its ring is
  // new.
  await page.keyboard.press("ArrowRight");
  expect(await row.evaluate((element) => element.matches(":focus-visible"))).toBe(true);
  await page.locator("[data-focus-ring-layer]").waitFor();
});

it("makes a list one stop of the Tab order, which follows the arrow keys", async () => {
  const page = await open("scrolling");
  await page.keyboard.press("Tab");
  expect(await focused(page)).toBe("room 1");
  // Each key starts from where the last one led. A page is one item less than the view holds: the
  // step from 29 to 25 is 4, so five rows fit.
  for (const [key, text] of [
    ["ArrowUp", "room 1"],
    ["End", "room 30"],
    ["ArrowDown", "room 30"],
    ["ArrowUp", "room 29"],
    ["PageUp", "room 25"],
    ["PageDown", "room 29"],
  ] as const) {
    await page.keyboard.press(key);
    expect(await focused(page), key).toBe(text);
  }
  await page.keyboard.press("Tab");
  await page.keyboard.press("Shift+Tab");
  expect(await focused(page)).toBe("room 29");
});
