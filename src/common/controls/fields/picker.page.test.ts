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
  expect(await field.textContent()).toBe("Any");
});
