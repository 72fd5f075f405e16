import type { Page } from "playwright-core";
import type { TestAccount } from "./homeserver.ts";

/** Names the homeserver, the account and its password on the app's first page. */
export async function enterPassword(page: Page, { homeserver, userName, password }: TestAccount): Promise<void> {
  await page.getByLabel("Homeserver").fill(homeserver);
  await page.keyboard.press("Enter");
  await page.getByLabel("User Name").fill(userName);
  await page.getByLabel("Password").fill(password);
  await page.keyboard.press("Enter");
}

/** Signs a new account in, from the app's first page to its workspace; gives its recovery key. */
export async function signIn(page: Page, account: TestAccount): Promise<string> {
  await enterPassword(page, account);
  await page.getByRole("button", { name: "Set up recovery" }).click();
  const key = await page.getByRole("textbox", { name: "Recovery key" }).inputValue();
  await page.getByRole("button", { name: "I have saved it" }).click();
  return key;
}
