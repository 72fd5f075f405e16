/*
 * Drives the gallery's `room-header` page in a browser and checks what the pure width sums can't
 * show: which buttons a kind of room gets, how the measured parts follow the window, and what the
 * tooltip and the bell's menu say. Tests find a header by its room's name and then look inside it,
 * as one page holds several headers.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

/**
 * Playwright also matches a part of a name unless `exact` is set, and a click on a locator that
 * finds two elements throws.
 */
const headerOf = (page: Page, room: string): Locator => page.getByRole("region", { name: room, exact: true });
/**
 * Gives the labels in document order, so the tests check the buttons' order too. For a group it
 * would also count the button inside the heading.
 */
const buttonsOf = (header: Locator) =>
  header.getByRole("button").evaluateAll((all) => all.map((button) => button.getAttribute("aria-label")));

test("each kind of room has its own buttons", async () => {
  const page = await openGallery("room-header", { width: 1000 });
  expect(await buttonsOf(headerOf(page, "channel"))).toEqual([
    "Threads",
    "Notification Settings",
    "Pinned Messages",
    "Files",
    "Member list",
  ]);
  expect(await buttonsOf(headerOf(page, "conversation"))).toEqual([
    "Threads",
    "Pinned Messages",
    "Add to DM",
    "Files",
    "Hide User Profile",
  ]);
  // Without a room's record just the standing toggle is left.
  expect(await buttonsOf(headerOf(page, "unknown"))).toEqual(["Member list"]);

  await headerOf(page, "conversation").getByRole("button", { name: "Add to DM" }).click();
  // Both kinds of conversation have a button with the same label, so the request's name on the
  // page is what tells that the right one was called, and for which room.
  await page.getByText("addToDm !jonas-weber:talvero.test").waitFor();
  await headerOf(page, "group").getByRole("button", { name: "Add to DM" }).click();
  await page.getByText("inviteToGroup !weekend-hike:talvero.test").waitFor();
});

test("the parts give way in the window's width without reaching out of the bar", async () => {
  const page = await openGallery("room-header", { width: 1000 });
  const header = headerOf(page, "channel");
  // Measures all in one call inside the page, so the boxes belong to the same layout. A field that
  // is taken out gives `undefined` as its width.
  const seen = () =>
    header.evaluate((section) => {
      const bar = section.getBoundingClientRect();
      const boxes = [...section.querySelectorAll("button, input, h1")].map((part) => part.getBoundingClientRect());
      return {
        files: section.querySelector("[aria-label=Files]") !== null,
        field: section.querySelector("input")?.getBoundingClientRect().width,
        fits: boxes.every(({ left, right }) => left >= bar.left && right <= bar.right),
      };
    });
  expect(await seen()).toEqual({ files: true, field: 244, fits: true });
  await page.setViewportSize({ width: 420, height: 700 });
  // The row is measured anew after the resize, so the check is repeated until the new widths are
  // there.
  await expect.poll(seen).toEqual({ files: true, field: 144, fits: true });
  await page.setViewportSize({ width: 300, height: 700 });
  // With Files the floors add up to 296 and without it to 268, so this window must leave the row
  // less than 296.
  await expect.poll(async () => (await seen()).files).toBe(false);
  await page.setViewportSize({ width: 260, height: 700 });
  // The four remaining buttons and the field need 268 at least; below that the field goes as well.
  await expect.poll(async () => (await seen()).field).toBeUndefined();
  await page.setViewportSize({ width: 1000, height: 700 });
  await expect.poll(seen).toEqual({ files: true, field: 244, fits: true });
});

test("the name of a group that can be edited gives way in a narrow header too", async () => {
  const page = await openGallery("room-header", { width: 420 });
  const header = headerOf(page, "group");
  const pill = header.getByRole("heading").getByRole("button");
  await pill.waitFor();
  const threads = header.getByRole("button", { name: "Threads" });
  // The space from the name's right edge to the Threads button, below 0 when they overlap. Without
  // a box for either it is NaN, which fails the comparison, so the poll tries again.
  const gap = async () => {
    const [name, next] = [await pill.boundingBox(), await threads.boundingBox()];
    return name && next ? next.x - name.x - name.width : Number.NaN;
  };
  await expect.poll(gap).toBeGreaterThanOrEqual(0);
});

test("a narrow header tells the room's topic with its name", async () => {
  const page = await openGallery("room-header", { width: 1000 });
  const title = headerOf(page, "channel").getByRole("heading");
  // Read while the window is wide, since the narrow row has no place for the topic's line.
  const topic = (await headerOf(page, "channel").getByRole("paragraph").textContent()) ?? "";
  await page.setViewportSize({ width: 420, height: 700 });
  await title.hover();
  await expect.poll(() => page.getByRole("tooltip").textContent()).toBe(`${await title.textContent()}\n${topic}`);
});

test("the bell ticks the room's mode and tells when a change fails", async () => {
  const page = await openGallery("room-header");
  const bell = headerOf(page, "quiet").getByRole("button", { name: "Notification Settings" });
  // A muted room shows the struck bell before its menu is opened.
  expect(await bell.getAttribute("data-glyph")).toBe("BellSlash");
  await bell.click();
  const menu = page.getByRole("menu", { name: "Notification Settings" });
  await menu.getByRole("menuitemcheckbox", { name: "Muted", checked: true }).waitFor();
  await menu.getByText("All messages").click();
  await page.getByText("The room's notifications could not be changed.").waitFor();
  // The menu is gone although the change failed; the failure is told outside it.
  expect(await menu.count()).toBe(0);
});
