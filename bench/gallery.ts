import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { serveBuiltGallery } from "../src/testing/gallery/server.ts";

/** Builds the gallery as it ships and measures in it, with a browser that shows scroll bars as the product's windows do. */
export async function inGallery<Result>(measure: (browser: Browser, address: string) => Promise<Result>) {
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const gallery = await serveBuiltGallery(folder);
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  try {
    return await measure(browser, gallery.address);
  } finally {
    await browser.close();
    await gallery.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
