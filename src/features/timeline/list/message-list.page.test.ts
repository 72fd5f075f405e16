/*
 * Drives the message list in a browser page and checks how many rows an action draws or measures,
 * and where rows end up on the screen. Pages are opened through `open`, and a test waits for a
 * known message before it acts by mouse, by keyboard or through `window.list`. `workOf` brings the
 * list to rest before an action and again after it, so that the work counted is that of the
 * action.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

/** Waits until the list has come to rest, and gives what it has done by then. */
async function workUntilRest(page: Page) {
  const total = { drawn: 0, measured: 0 };
  // The loop ends only when a whole pause of 300 ms has brought no work. So `work()` has to count
  // from its previous call: a running total would never come back to 0.
  for (;;) {
    await page.waitForTimeout(300);
    const { drawn, measured } = await page.evaluate(() => window.list.work());
    if (drawn + measured === 0) return total;
    total.drawn += drawn;
    total.measured += measured;
  }
}
async function workOf(page: Page, act: () => Promise<unknown>) {
  // This total is dropped: it holds what loading the page and earlier steps have cost.
  await workUntilRest(page);
  await act();
  return workUntilRest(page);
}

test("a new message, a step of the focus and a press of Shift draw only the rows that they change", async () => {
  const page = await open("message-list&rows=1000");
  await page.getByText("Message 999.").waitFor();
  expect((await workOf(page, () => page.evaluate(() => window.list.append()))).drawn).toBeLessThanOrEqual(5);
  await page.evaluate(() => window.list.focusNewest());
  expect((await workOf(page, () => page.keyboard.press("ArrowUp"))).drawn).toBeLessThanOrEqual(2);
  await page
    .getByRole("listitem", { name: /Message 999\./ })
    .and(page.locator("[data-focused=true]"))
    .waitFor();
  expect((await workOf(page, () => page.keyboard.down("Shift"))).drawn).toBeLessThanOrEqual(1);
});

test("scrolling measures no more rows in a longer list", async () => {
  const measuredIn = async (rows: number): Promise<number> => {
    const page = await open(`message-list&rows=${rows}`);
    await page.getByText(`Message ${rows - 1}.`).waitFor();
    await page.mouse.move(500, 300);
    const { measured } = await workOf(page, () => page.mouse.wheel(0, -600));
    // Without this, two lists that measure nothing would pass the comparison below, as 0 is no
    // more than 1.2 × 0.
    expect(measured).toBeGreaterThan(0);
    return measured;
  };
  // Ten times the rows may cost at most a fifth more: where the short list measures 20, the long
  // one may measure 24.
  expect(await measuredIn(1500)).toBeLessThanOrEqual(1.2 * (await measuredIn(150)));
});

test("a picture that another row draws keeps its place in the list and is measured by that row", async () => {
  const page = await open("message-list&rows=60&mosaics");
  await page.getByText("Message 59.").waitFor();
  const mosaic = page.getByRole("group", { name: "Pictures" });
  expect(await mosaic.getByRole("img", { name: "roof.jpg" }).count()).toBe(3);
  const items = await page.evaluate(() => document.querySelector("ol")?.children.length);
  expect(items, "one item for every row").toBe(1 + 60 + 3);
  const head = page.locator("li", { has: mosaic });
  // One item draws all three pictures. The other two rows stay in the list as hidden items, so
  // that a row's index is still its item's index.
  expect(await head.locator("~ li[hidden]").count()).toBe(2);
  // The last of the folded rows is jumped to: its head is shown and lit.
  await page.evaluate(() => window.list.jump("roof.jpg"));
  await page.locator("li[data-jump=Held]", { has: mosaic }).waitFor();
  // A head without a box gives 0 here, which fails the first bound.
  const { y = 0 } = (await head.boundingBox()) ?? {};
  expect(y).toBeGreaterThan(100);
  expect(y).toBeLessThan(500);
});

test("another zoom leaves the reader at the newest message", async () => {
  const page = await open("message-list&rows=150");
  await page.getByText("Message 149.").waitFor();
  await workUntilRest(page);
  const scroller = page.locator("[data-bar]", { hasText: "Message 149." });
  // The engine's zoom can't be had here. It tells of the scrolling before it tells of the size.
  await scroller.evaluate((element: HTMLElement) => {
    // These steps run in one task, so the scroll event is handled before a resize observer can
    // report the lower height.
    Object.defineProperty(window, "devicePixelRatio", { value: 1.1 });
    element.style.maxHeight = "200px";
    element.dispatchEvent(new Event("scroll"));
  });
  await workUntilRest(page);
  const left = await scroller.evaluate((list) => list.scrollHeight - list.clientHeight - list.scrollTop);
  expect(left).toBeLessThan(1);
});
