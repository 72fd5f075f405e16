/*
 * Drives the gallery's notices in a real page. The toast test stops the page's clock and moves it
 * by hand, so that durations are checked to the millisecond.
 */
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

it("shows one toast for 4 s from its own showing, a long one until it is read, and lets presses through", async () => {
  const page = await open("notices");
  await page.clock.install({ time: 0 });
  // Far ahead: a busy machine may take seconds until here, and the clock never goes back.
  await page.clock.pauseAt(3_600_000);
  const toasts = () => page.locator("[aria-live] [role=status]").allTextContents();
  await page.getByRole("button", { name: "Failure" }).click();
  await page.clock.runFor(1000);
  // Pressed 1 s into the first toast: the new one must still stand 3999 ms later, so it doesn't
  // inherit the time already spent.
  await page.getByRole("button", { name: "Result" }).click();
  expect(await toasts()).toEqual(["Copied."]);
  await page.clock.runFor(3999);
  expect(await toasts()).toEqual(["Copied."]);
  await page.clock.runFor(1);
  expect(await toasts()).toEqual([]);
  await page.getByRole("button", { name: "Failure" }).click();
  // At 80 ms a letter, this and the next step hold only for a text of 88 to 112 letters.
  await page.clock.runFor(7000);
  expect(await toasts()).toHaveLength(1);
  await page.clock.runFor(2000);
  expect(await toasts()).toEqual([]);
});

it("submits a page's card by Enter in its field", async () => {
  const page = await open("notices");
  await page.getByRole("textbox", { name: "Recovery key" }).press("Enter");
  expect(await page.getByLabel("Submits").textContent()).toBe("1");
});
