/*
 * Drives the picture editors in a browser page of the gallery: the compact one through its menu,
 * the large one through its dialogue. Both tests pick the same file and wait for the text that
 * tells the current choice: the file's name, Removed or Kept.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { LOGO } from "../../../testing/gallery/pictures.ts";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

/**
 * The text after the comma in LOGO, percent-decoded, becomes the bytes of the file.
 */
const file = {
  name: "logo.svg",
  mimeType: "image/svg+xml",
  buffer: Buffer.from(decodeURIComponent(LOGO.split(",")[1] ?? "")),
};

const pickFile = async (page: Page, press: () => Promise<void>): Promise<void> => {
  // The wait for the chooser starts before the press; begun afterwards, it could miss the event.
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), press()]);
  await chooser.setFiles(file);
};

test("the compact editor uploads and removes a picture through its menu", async () => {
  const page = await openGallery("pictures");
  const editor = page.getByTestId("Compact none");
  const pencil = editor.getByRole("button", { name: "Change Icon" });
  await editor.locator("[data-placeholder]").waitFor();
  await pencil.click();
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Upload Image"]);
  await pickFile(page, () => page.getByRole("menuitem", { name: "Upload Image" }).click());
  await editor.getByText("logo.svg").waitFor();
  // `decode` rejects for a picture that the browser can't decode, so an `img` with a dead address
  // fails here.
  expect(await editor.locator("img").evaluate((picture: HTMLImageElement) => picture.decode().then(() => true))).toBe(
    true,
  );

  await pencil.click();
  await page.getByRole("menuitem", { name: "Remove Image" }).click();
  await editor.getByText("Removed").waitFor();
  await editor.locator("[data-placeholder]").waitFor();
});

test("the large editor opens a dialogue, and has the focus again once that closes", async () => {
  const page = await openGallery("pictures");
  const editor = page.getByTestId("Large saved").first();
  const button = editor.getByRole("button", { name: "Change Icon" });
  const dialog = page.getByRole("dialog", { name: "Change Icon" });
  const hasFocus = () => button.evaluate((element) => element === document.activeElement);

  await button.click();
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  // The focus is looked at only once the dialogue has left the page, since it is expected back on
  // closing.
  await dialog.waitFor({ state: "detached" });
  expect([await hasFocus(), await editor.getByText("Kept").count()]).toEqual([true, 1]);

  await button.click();
  await pickFile(page, () => dialog.getByRole("button", { name: "Upload Image" }).click());
  await editor.getByText("logo.svg").waitFor();
  expect([await hasFocus(), await dialog.count()]).toEqual([true, 0]);
});
