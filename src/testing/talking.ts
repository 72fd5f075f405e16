import type { Locator, Page } from "playwright-core";
import { FOR_COMING } from "../common/core/reader-input.ts";

/** The newest box to write in: an open thread has its own beside that of its room. */
export const messageBox = (page: Page): Locator => page.getByRole("textbox", { name: /^Message/ }).last();

export async function say(page: Page, text: string): Promise<void> {
  // What is written for a room that is still to open waits for that.
  await page.locator(`[${FOR_COMING}]`).waitFor({ state: "detached" });
  await messageBox(page).click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}

/** Waits until the page shows the text. */
export const shows = (page: Page, text: string): Promise<void> =>
  page.getByText(text, { exact: true }).last().waitFor();

/** Chooses an entry of a message's menu. */
export async function choose(page: Page, text: string, entry: string): Promise<void> {
  await page.getByText(text, { exact: true }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}
