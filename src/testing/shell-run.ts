import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { LEAST_SIZE } from "../composition/main/window-zoom.ts";
import { findEngine } from "../desktop-shell/engine/find-engine.ts";
import type { AppWindow, DesktopShell, WindowOptions } from "../desktop-shell/interface.ts";
import type { ShellPage } from "../desktop-shell/pages/app-page.ts";
import type { PageFiles } from "../desktop-shell/pages/page-files.ts";
import { PortRelay } from "../desktop-shell/ports/port-relay.ts";
import { startDesktopShell } from "../desktop-shell/start-shell.ts";
import { openTestDesktop, type TestDesktop } from "./desktop.ts";

/** The desktop shell on a desktop of its own, with pages that the test writes. */
export interface ShellRun {
  readonly shell: DesktopShell;
  readonly desktop: TestDesktop;
  readonly relay: PortRelay;
  close(): Promise<void>;
}

const TYPES: Readonly<Record<string, string>> = { html: "text/html", js: "text/javascript", css: "text/css" };

const WINDOW_SIZE = { width: 1000, height: 700 };

/** The page's own policy, which the tests' pages keep too. */
const POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self'; img-src 'self' data: blob:; connect-src 'none'; base-uri 'none'; form-action 'none'";

/** A page of one body and one script. */
export function testPage(body: string, script: string, style = ""): PageFiles {
  const head = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${POLICY}"><title>Talvero</title>`;
  const files: Readonly<Record<string, string>> = {
    "/renderer/index.html": `<!doctype html><html lang="en"><head>${head}<link rel="stylesheet" href="page.css"></head><body>${body}<script type="module" src="page.js"></script></body></html>`,
    "/renderer/page.js": script,
    "/renderer/page.css": style,
  };
  return async (path) => {
    const text = files[path];
    return text === undefined
      ? undefined
      : { bytes: Buffer.from(text), type: TYPES[path.split(".").at(-1) ?? ""] ?? "text/plain" };
  };
}

/** `kept` is the folder of earlier runs, which the test removes itself; `shape` makes the first window a card. */
export async function startShellRun(
  files: PageFiles,
  kept?: string,
  shape?: WindowOptions["shape"],
): Promise<ShellRun> {
  const folder = kept ?? mkdtempSync(join(tmpdir(), "talvero-shell-"));
  const desktop = await openTestDesktop();
  Object.assign(process.env, desktop.environment);
  const relay = new PortRelay();
  const shell = await startDesktopShell({
    program: findEngine(process.env),
    relay,
    profile: join(folder, "engine"),
    crashFolder: join(folder, "crashes"),
    scriptFolder: resolve(import.meta.dirname, "../../dist/bridge"),
    firstWindow: { entry: "renderer", size: WINDOW_SIZE, ...(shape && { shape }) },
    files,
    players: { origins: [], embedPath: "/embed/", referer: "https://talvero.invalid/" },
    playerHosts: [],
    hardwareAcceleration: false,
    spelling: false,
    testPort: false,
  });
  return {
    shell,
    desktop,
    relay,
    close: async () => {
      await shell.close();
      desktop.close();
      if (kept === undefined) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Opens a window and waits until its page has loaded. */
export async function openLoaded(shell: DesktopShell, options: Partial<WindowOptions>): Promise<AppWindow> {
  const window = shell.openWindow({
    size: WINDOW_SIZE,
    leastSize: LEAST_SIZE,
    resizable: true,
    shown: true,
    entry: "renderer",
    page: { bridge: { name: "app", values: {}, operations: {} }, caughtKeys: [], portMessage: "test:port" },
    ...options,
  });
  // On a busy machine the engine may begin the first window's page twice: the first document goes while it is asked.
  const isLoaded = "() => document.readyState === 'complete'";
  await until("the page has loaded", () => (window.page as ShellPage).call(isLoaded).catch(() => false));
  return window;
}

/** Waits until the answer is the expected one, for what a desktop does in its own time. */
export async function until(what: string, holds: () => boolean | Promise<boolean>): Promise<void> {
  for (let tries = 0; tries < 1800; tries += 1) {
    if (await holds()) return;
    await new Promise((next) => setTimeout(next, 50));
  }
  throw new Error(`it didn't come to this: ${what}`);
}
