import type { Page } from "playwright-core";
import type { TestAccount } from "./homeserver.ts";

/** Signs a new account in, from the app's first page to its workspace. */
export async function signIn(page: Page, { homeserver, userName, password }: TestAccount): Promise<void> {
  await page.getByLabel("Homeserver").fill(homeserver);
  await page.keyboard.press("Enter");
  await page.getByLabel("User Name").fill(userName);
  await page.getByLabel("Password").fill(password);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Set up recovery" }).click();
  await page.getByRole("button", { name: "I have saved it" }).click();
}
