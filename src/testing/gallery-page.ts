import type { Page } from "playwright-core";
import { inject } from "vitest";
import { testBrowser } from "./test-browser.ts";

interface GalleryPageOptions {
  readonly theme?: "light" | "ash" | "dark" | "onyx";
  readonly width?: number;
  readonly height?: number;
}

/** For a file of page tests: the result opens a page of the controls' gallery, drawn and with its fonts loaded. */
export function startGallery(): (name: string, options?: GalleryPageOptions) => Promise<Page> {
  const openPage = testBrowser();
  return async (name, { theme = "dark", width = 1000, height = 700 } = {}) => {
    const page = await openPage({ viewport: { width, height } });
    await page.goto(`${inject("gallery")}?page=${name}&theme=${theme}`);
    await page.waitForFunction(() => (document.getElementById("root")?.childElementCount ?? 0) > 0);
    await page.evaluate(() => document.fonts.ready);
    return page;
  };
}
