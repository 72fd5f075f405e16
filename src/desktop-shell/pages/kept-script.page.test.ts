/*
 * Starts the shell three times on one profile folder and tells by the page's title whether the
 * kept script was used: "1" when it is compiled anew, "2" when the engine takes what was kept. The
 * starts build on each other: the first writes the file, the second reads it, and the third finds
 * it damaged.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { openLoaded, startShellRun, until } from "../../testing/shell-run.ts";
import type { ShellPage } from "./app-page.ts";
import type { PageFiles } from "./page-files.ts";

/** The engine keeps nothing of a very short script. */
const SCRIPT = `${"addEventListener('load', () => undefined);".repeat(100)} if (window === top) document.title = "\u00e9".length`;

const files: PageFiles = async (path) =>
  path.endsWith(".js")
    ? { bytes: Buffer.from(SCRIPT), type: "text/javascript; charset=utf-8" }
    : { bytes: Buffer.from('<!doctype html><script defer src="start.js"></script><p>Words'), type: "text/html" };

it("goes on at the next start from what the engine made of the page's script, unless that is damaged", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-kept-"));
  const file = join(folder, "engine/compiled-script");
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  /** How many letters one beyond the plain ones is to the script: more than one where the engine needs no text of it. */
  const start = async (isKept: boolean): Promise<string> => {
    const { shell, close } = await startShellRun(files, folder);
    try {
      const window = await openLoaded(shell, {});
      if (isKept) {
        window.keepScript();
        // `keepScript` isn't awaited here. The file takes its name only by a rename once it is
        // fully written, so finding it is enough.
        await until("the kept script", () => existsSync(file));
      }
      return await (window.page as ShellPage).call("() => [document.title, document.querySelector('iframe')].join()");
    } finally {
      await close();
    }
  };
  // `join` makes nothing of null, so the empty part after the comma says that the helper frame is
  // gone again.
  expect(await start(true)).toBe("1,");
  expect(await start(false)).toBe("2,");
  const damaged = readFileSync(file);
  // Flips one bit of the code at the file's end. The head still parses, but its digest no longer
  // fits, so `readKept` answers undefined.
  damaged[damaged.length - 1] = (damaged.at(-1) ?? 0) ^ 1;
  writeFileSync(file, damaged);
  expect(await start(false)).toBe("1,");
});
