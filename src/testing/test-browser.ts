import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Locator,
  type Page,
} from "playwright-core";
import { afterAll, afterEach, beforeAll } from "vitest";
import { FEATURES_OFF } from "../desktop-shell/engine/launch-engine.ts";

/**
 * For a file of page tests: keeps one browser while the file's tests run. The result opens an empty page, which closes
 * with its test. A fault that the page throws fails the test.
 */
export function testBrowser(): (options: BrowserContextOptions) => Promise<Page> {
  let browser: Browser;
  const contexts = new Set<BrowserContext>();
  let faults: Error[] = [];

  beforeAll(async () => {
    browser = await chromium.launch({
      executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
      // As in the product's windows, scroll bars take their room.
      ignoreDefaultArgs: ["--hide-scrollbars"],
      // Without the pages of the browser's own parts a page opens a third faster.
      args: [`--disable-features=${FEATURES_OFF.join(",")}`],
    });
  });
  afterEach(async () => {
    await Promise.all([...contexts].map((context) => context.close()));
    contexts.clear();
    const [fault] = faults;
    faults = [];
    if (fault) throw fault;
  });
  afterAll(() => browser?.close());

  return async (options) => {
    const context = await browser.newContext(options);
    contexts.add(context);
    const page = await context.newPage();
    page.on("pageerror", (fault) => faults.push(fault));
    return page;
  };
}

/** The name of the control that has the focus, as a screen reader says it. */
export const focusedName = (page: Page): Promise<string | null | undefined> =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.textContent);

/** Whether the control is there for the pointer up to each of its edges. */
export const isWhole = (control: Locator): Promise<boolean> =>
  control.evaluate((element) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    const [x, y] = [(left + right) / 2, (top + bottom) / 2];
    const edges = [
      [left + 1, y],
      [right - 1, y],
      [x, top + 1],
      [x, bottom - 1],
    ] as const;
    return edges.every((point) => element.contains(document.elementFromPoint(...point)));
  });

/** Presses what leads to a message, and waits until that is lit up: it is so for a second, which a busy machine can miss. */
export const leadsTo = (page: Page, text: string, press: () => Promise<unknown>): Promise<unknown> =>
  Promise.all([page.locator("[data-jump=Held]").filter({ hasText: text }).waitFor(), press()]);

/** Notes what the page has a screen reader say from now on, beside what stands there, and gives what reads it. */
export async function spokenOn(page: Page): Promise<() => Promise<readonly string[]>> {
  const said = await page.evaluateHandle(() => {
    const heard: string[] = [];
    Object.assign(Element.prototype, { ariaNotify: (words: string) => heard.push(words) });
    return heard;
  });
  return () => said.jsonValue();
}

/**
 * Waits until the page has drawn what was done to it and asked the core for what it takes: only then does it tell anything
 * that nothing was asked.
 */
export const settled = (page: Page): Promise<unknown> =>
  page.evaluate(
    () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(drawn)))),
  );
