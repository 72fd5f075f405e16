/*
 * Drives the pickers on the gallery's fields page in a real browser: when the list closes, where
 * the focus goes and how much of a long list is drawn.
 */
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

it("keeps the list of many choices open, and closes it by Escape with the focus back on the field", async () => {
  const page = await open("fields");
  const field = page.getByRole("combobox", { name: "Kinds" });
  await field.click();
  const list = page.getByRole("listbox");
  expect((await list.boundingBox())?.width).toBe((await field.boundingBox())?.width);
  await page.getByRole("option", { name: "Files" }).click();
  // The new key stands between the two others because the keys follow the order of the options,
  // not that of the picks.
  expect(await page.getByLabel("Chosen", { exact: true }).textContent()).toContain('["link","file","image"]');
  expect(await list.count()).toBe(1);
  await page.keyboard.press("Escape");
  expect(await list.count()).toBe(0);
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
});

it("clears the one choice when it is picked again", async () => {
  const page = await open("fields");
  const field = page.getByRole("combobox", { name: "Kind", exact: true });
  await field.click();
  await page.getByRole("option", { name: "Files" }).click();
  expect(await page.getByRole("listbox").count()).toBe(0);
  // Files was the chosen option, so picking it leaves nothing chosen and the placeholder shows.
  expect(await field.textContent()).toBe("Any");
});

it("goes back to the field when Tab leaves its list on either side", async () => {
  const page = await open("fields");
  const field = page.getByRole("combobox", { name: "Kinds" });
  // The last key of each row must be the one that leaves. Had the list closed at the sixth Tab,
  // the seventh would move the focus on from the field and fail the check.
  for (const keys of [Array(7).fill("Tab"), ["Shift+Tab"], ["Tab", "Shift+Tab"]]) {
    await field.press("Enter");
    for (const key of keys) await page.keyboard.press(key);
    expect(await page.getByRole("listbox").count()).toBe(0);
    expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
  }
});

it("draws of 10,000 options what is near the view", async () => {
  const page = await open("fields");
  await page.getByRole("combobox", { name: "People" }).click();
  const options = page.getByRole("option");
  expect(await options.count()).toBeLessThan(200);
  // Reaching the last drawn option makes the list draw more, and waitFor allows time for that.
  await options.last().scrollIntoViewIfNeeded();
  await page.getByRole("option", { name: "Person 60" }).waitFor();
});
