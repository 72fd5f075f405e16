import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, inject } from "vitest";

interface GalleryPageOptions {
  readonly theme?: "light" | "ash" | "dark" | "onyx";
  readonly width?: number;
  readonly height?: number;
}

/**
 * For a file of page tests: keeps one browser while the file's tests run. The result opens a page of the controls'
 * gallery, drawn and with its fonts loaded; it closes with its test. A fault that the page throws fails the test that
 * opened it.
 */
export function startGallery(): (name: string, options?: GalleryPageOptions) => Promise<Page> {
  let browser: Browser;
  let faults: Error[] = [];
  const pages = new Set<Page>();

  beforeAll(async () => {
    browser = await chromium.launch({
      executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
      // As in the product's windows, scroll bars take their room.
      ignoreDefaultArgs: ["--hide-scrollbars"],
    });
  });
  afterEach(async () => {
    await Promise.all([...pages].map((page) => page.close()));
    pages.clear();
    const [fault] = faults;
    faults = [];
    if (fault) throw fault;
  });
  afterAll(() => browser?.close());

  return async (name, { theme = "dark", width = 1000, height = 700 } = {}) => {
    const page = await browser.newPage({ viewport: { width, height } });
    pages.add(page);
    page.on("pageerror", (fault) => faults.push(fault));
    await page.goto(`${inject("gallery")}?page=${name}&theme=${theme}`);
    await page.waitForFunction(() => (document.getElementById("root")?.childElementCount ?? 0) > 0);
    await page.evaluate(() => document.fonts.ready);
    return page;
  };
}
