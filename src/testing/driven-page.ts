import { existsSync, readFileSync } from "node:fs";
import { type Browser, chromium, type Page } from "playwright-core";
import { until } from "./shell-run.ts";

/** Held for as long as the tests run: a connection that nobody holds may close by itself. */
const connections: Browser[] = [];

/**
 * Finds the page of a running app by its entry, such as "renderer", over the port that its engine names in this file. It
 * connects once the page has its title: while a first window opens, a connection can end it.
 */
export async function drivenPage(portFile: string, entry: string): Promise<Page> {
  const isOurs = (url: string): boolean => url.includes(`${entry}.talvero.invalid`);
  let address = "";
  await until("the page", async () => {
    if (!existsSync(portFile)) return false;
    address = `http://127.0.0.1:${readFileSync(portFile, "utf8").split("\n")[0]}`;
    const answer = await fetch(`${address}/json/list`).catch(() => undefined);
    const targets = ((await answer?.json()) ?? []) as readonly { readonly title: string; readonly url: string }[];
    return targets.some(({ title, url }) => title === "Talvero" && isOurs(url));
  });
  const browser = await chromium.connectOverCDP(address, { noDefaults: true });
  connections.push(browser);
  let found: Page | undefined;
  await until("the page's connection", () => {
    found = browser
      .contexts()[0]
      ?.pages()
      .find((each) => isOurs(each.url()));
    return found !== undefined;
  });
  const page = found as Page;
  // On a busy machine an account's first page alone can take half a minute.
  page.setDefaultTimeout(90_000);
  // The app answers its page's questions. Without a listener the driver does so too, and a close wouldn't wait for the app.
  page.on("dialog", () => undefined);
  return page;
}
