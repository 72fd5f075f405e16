/*
 * Drives the floating cards and tooltips in a browser through the gallery page "cards", where
 * hovering, focus and layout are the engine's own. The tests find controls by role and name, act
 * with mouse or keyboard, and then read the focus, the boxes or the tooltips' texts. Positions are
 * reckoned for a window of 1000 by 700 pixels.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";
import { focusedName } from "../../../testing/test-browser.ts";

const open = startGallery();

/**
 * Gives the texts of all tooltips at once, so an empty list proves that none is shown and a list
 * of one that no older tooltip lingers.
 */
const tooltips = (page: Page) => page.getByRole("tooltip").allTextContents();

it("shows a tooltip after a rest of 400 ms, and at once to the keyboard", async () => {
  const page = await open("cards");
  await page.clock.install({ time: 0 });
  // Far ahead: a busy machine may take seconds until here, and the clock never goes back.
  await page.clock.pauseAt(3_600_000);
  const reply = page.getByRole("button", { name: "Reply" });
  await reply.hover();
  // One millisecond short of the delay, then the last one: the pair pins the limit of 400 ms from
  // both sides.
  await page.clock.runFor(399);
  expect(await tooltips(page)).toEqual([]);
  await page.clock.runFor(1);
  expect(await tooltips(page)).toEqual(["Reply"]);
  expect(await reply.getAttribute("aria-describedby"), "its own name once more").toBeNull();

  await page.keyboard.press("Escape");
  await page.clock.runFor(1000);
  expect(await tooltips(page), "hidden by Escape until the pointer comes anew").toEqual([]);

  await reply.click();
  expect(await tooltips(page), "focused by the pointer").toEqual([]);
  // The clock stands still here, so the tooltip that Tab brings cannot have waited for a delay.
  await page.keyboard.press("Tab");
  expect(await tooltips(page)).toEqual(["Direct Messages"]);
  // This tooltip says "Direct Messages" on a button named "Home", so it adds something and is tied
  // to the button as its description; that of "Reply" would only repeat the name.
  const described = await page.getByRole("button", { name: "Home" }).getAttribute("aria-describedby");
  expect(described).toBe(await page.getByRole("tooltip").getAttribute("id"));
  // The pointer still rests on "Reply" from the click and has to leave before a hover counts as
  // coming anew.
  await page.mouse.move(0, 0);
  await reply.hover();
  await page.clock.runFor(400);
  expect(await tooltips(page), "the newest alone").toEqual(["Reply"]);
});

it("wraps a long tooltip, and ends it at the window's edge", async () => {
  const page = await open("cards");
  await page.getByRole("button", { name: "Topic" }).hover();
  // A missing box becomes zeros, which then fail the test of the height.
  const { x = 0, y = 0, width = 0, height = 0 } = (await page.getByRole("tooltip").boundingBox()) ?? {};
  expect(width).toBeLessThanOrEqual(400);
  expect(height).toBeGreaterThan(300);
  // The room left over at the left, top, right and bottom; 11 is the margin that placing.ts keeps.
  expect([x, y, 1000 - x - width, 700 - y - height].every((room) => room >= 11)).toBe(true);
});

it("keeps a tooltip hidden while its control's own card is open", async () => {
  const page = await open("cards");
  const volume = page.getByRole("button", { name: "Volume" });
  await volume.hover();
  await page.getByRole("tooltip").waitFor();
  await volume.click();
  expect(await tooltips(page)).toEqual([]);
  // The second click closes the card while the pointer stays on the button, so the tooltip comes
  // back without a new hover.
  await volume.click();
  expect(await tooltips(page)).toEqual(["Volume"]);
});

it("adds no listener to the document for tooltips that nobody points at", async () => {
  const listeners = async (name: string): Promise<number> => {
    const page = await open(name);
    const session = await page.context().newCDPSession(page);
    const { result } = await session.send("Runtime.evaluate", { expression: "document" });
    const found = await session.send("DOMDebugger.getEventListeners", { objectId: result.objectId ?? "" });
    return found.listeners.length;
  };
  // Compared with a page of plain buttons, so that listeners both pages have anyway do not count.
  expect(await listeners("cards")).toBe(await listeners("buttons"));
});

it("tells where the pointer rests, also when it comes back from a card that was opened from there", async () => {
  const page = await open("cards");
  const place = page.locator("[data-pointed]");
  const pointed = () => place.getAttribute("data-pointed");
  await place.getByRole("button").click();
  expect(await pointed()).toBe("true");
  // The card is a portal into the body, yet React passes its events on to the components round its
  // owner, so the place must tell them from its own.
  await page.getByRole("dialog", { name: "Card from there" }).hover();
  expect(await pointed()).toBe("false");
  await place.hover({ position: { x: 4, y: 4 } });
  expect(await pointed()).toBe("true");
  await page.mouse.move(900, 600);
  expect(await pointed()).toBe("false");
});

it("leaves a card's own field the focus, and gives it back to the opener", async () => {
  const page = await open("cards");
  const opener = page.getByRole("button", { name: "Open card" });
  await opener.click();
  expect(await focusedName(page)).toBe("In the card");
  await page.getByRole("button", { name: "Done" }).click();
  expect(await focusedName(page)).toBe("Open card");

  await opener.click();
  // The press closes the card, and the focus has to end on the pressed button and not on the
  // opener.
  await page.getByRole("button", { name: "Something else" }).click();
  expect(await page.getByRole("dialog").count()).toBe(0);
  expect(await focusedName(page), "the press outside moved the focus on").toBe("Something else");
});

it("keeps an open card inside a window that shrinks", async () => {
  const page = await open("cards");
  await page.locator("[data-pointed]").getByRole("button").click();
  const card = page.getByRole("dialog", { name: "Card from there" });
  const { x = 0, y = 0, width = 0, height = 0 } = (await card.boundingBox()) ?? {};
  // The window shrinks to the card's middle, which would leave its right and lower halves outside.
  const room = { width: Math.round(x + width / 2), height: Math.round(y + height / 2) };
  await page.setViewportSize(room);
  // Polled, since the card is placed anew only in an animation frame after the resize. Left and
  // top are set together there, so the top can be read once afterwards.
  await expect.poll(async () => (await card.boundingBox())?.x).toBeLessThan(x);
  expect((await card.boundingBox())?.y).toBeLessThan(y);
});

it("moves a card that grows no further than to the window's edge", async () => {
  const page = await open("cards");
  await page.locator("[data-pointed]").getByRole("button").click();
  const card = page.getByRole("dialog", { name: "Card from there" });
  const before = await card.boundingBox();
  const grow = (px: number) =>
    card.evaluate((element, height) => element.style.setProperty("height", height), `${px}px`);
  await grow(100);
  expect(await card.boundingBox()).toMatchObject({ x: before?.x, y: before?.y });
  await grow(600);
  // The window's height less the margin and the card's new height gives 89.
  await expect.poll(async () => (await card.boundingBox())?.y).toBe(700 - 11 - 600);
});
