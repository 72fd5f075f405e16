import { existsSync, readFileSync } from "node:fs";
import { type Browser, chromium, type Page } from "playwright-core";
import { until } from "./shell-run.ts";

/** Held for as long as the tests run: a connection that nobody holds may close by itself. */
const connections: Browser[] = [];

/** Finds the page of a running app by its entry, such as "renderer", over the port that its engine names in this file. */
export async function drivenPage(portFile: string, entry: string): Promise<Page> {
  let port = "";
  await until("the test port", () => {
    port = existsSync(portFile) ? readFileSync(portFile, "utf8") : "";
    return port.includes("\n");
  });
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port.split("\n")[0]}`, { noDefaults: true });
  connections.push(browser);
  let found: Page | undefined;
  await until("the page", () => {
    found = browser
      .contexts()[0]
      ?.pages()
      .find((each) => each.url().includes(`${entry}.talvero.invalid`));
    return found !== undefined;
  });
  return found as Page;
}
