import { type Browser, chromium, type Page } from "playwright-core";
import type { ViteDevServer } from "vite";
import { afterAll, afterEach, beforeAll } from "vitest";
import { addressOf, serveGallery } from "./gallery/server.ts";

interface GalleryPageOptions {
  readonly theme?: "light" | "ash" | "dark" | "onyx";
  readonly width?: number;
  readonly height?: number;
}

/**
 * For a file of page tests: serves the controls' gallery and keeps one browser while the file's tests run. The result
 * opens a page of the gallery, drawn and with its fonts loaded; it closes with its test. A fault that the page throws
 * fails the test that opened it.
 */
export function startGallery(): (name: string, options?: GalleryPageOptions) => Promise<Page> {
  let server: ViteDevServer;
  let browser: Browser;
  let faults: Error[] = [];
  const pages = new Set<Page>();

  beforeAll(async () => {
    [server, browser] = await Promise.all([
      serveGallery({ port: 0, live: false, cache: process.env.VITEST_POOL_ID ?? "test" }),
      chromium.launch({ executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium" }),
    ]);
  });
  afterEach(async () => {
    await Promise.all([...pages].map((page) => page.close()));
    pages.clear();
    const [fault] = faults;
    faults = [];
    if (fault) throw fault;
  });
  afterAll(async () => {
    await browser?.close();
    await server?.close();
  });

  return async (name, { theme = "dark", width = 1000, height = 700 } = {}) => {
    const page = await browser.newPage({ viewport: { width, height } });
    pages.add(page);
    page.on("pageerror", (fault) => faults.push(fault));
    await page.goto(`${addressOf(server)}?page=${name}&theme=${theme}`);
    await page.waitForFunction(() => (document.getElementById("root")?.childElementCount ?? 0) > 0);
    await page.evaluate(() => document.fonts.ready);
    return page;
  };
}
