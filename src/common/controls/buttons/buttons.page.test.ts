/*
 * Presses buttons of the gallery's "buttons" page in a browser and reads the outcome from the page
 * itself: the field's text and the count labelled "Presses".
 */
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

it("presses a button that keeps the focus away without moving the caret of the field beside it", async () => {
  const page = await open("buttons");
  const field = page.getByRole("textbox", { name: "Field" });
  await field.press("Home");
  await page.getByRole("button", { name: "Mention" }).click();
  await page.keyboard.type("@");
  // Home put the caret before "words", so the "@" lands in front only if the click left both focus
  // and caret alone.
  expect(await field.inputValue()).toBe("@words");
  expect(await page.getByLabel("Presses").textContent()).toBe("1");
});

it("keeps a disabled row in reach of the keyboard and of its owner", async () => {
  const page = await open("buttons");
  const row = page.getByRole("button", { name: "Disabled row" });
  await row.focus();
  await page.keyboard.press("Enter");
  // Though disabled, the row takes the focus, and Enter on it is still counted.
  expect(await page.getByLabel("Presses").textContent()).toBe("1");
});
