/*
 * Serves the built files to a browser page from disk and puts test doubles where the app's other
 * processes would be. Calls from the page leave through two exposed functions, `toCore` and
 * `toMain`; messages to it go in through `window.ends`, which passes them to the core port or to
 * the bridge's listeners. Routes, exposed functions and the init script must all be in place
 * before the page is opened, since its scripts use them from the start.
 */
import { readFile } from "node:fs/promises";
import { extname, join, normalize } from "node:path";
import type { Page } from "playwright-core";
import { inject } from "vitest";
import type { BridgeOperation } from "../shared/bridge/bridge-object.ts";
import { CORE_PORT_MESSAGE } from "../shared/bridge/channels.ts";
import type { CoreHostMessage, PageMessage } from "../shared/core-port/port-messages.ts";
import type { ScriptedCore } from "./scripted-core.ts";
import { StubBridge } from "./stub-bridge.ts";
import { testBrowser } from "./test-browser.ts";

/**
 * The top-level domain `invalid` is reserved and never resolves, so the pages load only because
 * the route below answers for this origin.
 */
const ORIGIN = "https://talvero.invalid";
const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".woff2": "font/woff2",
  ".svg": "image/svg+xml",
  ".png": "image/png",
};

export interface BuiltPageOptions {
  readonly bridge?: StubBridge;
  readonly width?: number;
  readonly height?: number;
  /**
   * Counts as true when left out; a light page needs an explicit false.
   */
  readonly dark?: boolean;
  readonly reducedMotion?: boolean;
  /** Prepares the page before it loads. */
  readonly prepare?: (page: Page) => Promise<unknown>;
}

interface PageEnds {
  fromCore(message: CoreHostMessage): void;
  tell(operation: string, message: unknown): void;
}

/** Runs in the page before its own scripts: makes the bridge object and hands over the core port at the load. */
function joinPage({
  platform,
  operations,
  portMessage,
}: {
  /**
   * The function crosses to the page as source text and can't reach this module's scope, so all
   * that it needs comes in through this argument.
   */
  platform: string;
  operations: Readonly<Record<string, BridgeOperation>>;
  portMessage: string;
}): void {
  const reach = window as unknown as {
    toCore(message: unknown): void;
    toMain(operation: string, args: unknown[]): Promise<unknown>;
    ends: PageEnds;
    talvero: unknown;
  };
  const listeners = new Map<string, Set<(message: unknown) => void>>();
  const last = new Map<string, unknown>();
  const bridge: Record<string, unknown> = { platform };
  for (const [name, { does, ...more }] of Object.entries(operations)) {
    if (does === "Listen") {
      listeners.set(name, new Set());
      bridge[name] = (listener: (message: unknown) => void) => {
        listeners.get(name)?.add(listener);
        // A listener that comes after the message still gets the latest one, within the call that
        // adds it and before it has its function for leaving.
        if ("keepsLast" in more && more.keepsLast && last.has(name)) listener(last.get(name));
        return () => listeners.get(name)?.delete(listener);
      };
    } else {
      bridge[name] = (...args: unknown[]) => {
        const answer = reach.toMain(name, args);
        // For an operation that isn't asked, the page gets `undefined` at once and can't wait for
        // the stub's answer.
        return does === "Ask" ? answer : undefined;
      };
    }
  }
  reach.talvero = Object.freeze(bridge);
  const { port1, port2 } = new MessageChannel();
  // Setting `onmessage` also starts the port; with `addEventListener` it would need a call of
  // `start`.
  port1.onmessage = ({ data }) => reach.toCore(data);
  reach.ends = {
    fromCore: (message) => port1.postMessage(message),
    tell: (name, message) => {
      // Kept for each operation, whether or not anybody listens yet; `keepsLast` decides only at
      // the time of listening whether it is used.
      last.set(name, message);
      for (const listener of listeners.get(name) ?? []) listener(message);
    },
  };
  // At the load the page's own deferred scripts have run and can be listening. What the core sends
  // earlier waits in the port's queue until the page starts its end.
  window.addEventListener("load", () => window.postMessage({ type: portMessage }, "*", [port2]));
}

/**
 * For a file of page tests: the result opens the app's built page with a scripted core at the other end of its port.
 */
export function builtPages(): (core: ScriptedCore, options?: BuiltPageOptions) => Promise<Page> {
  const openPage = testBrowser();
  return async (core, options = {}) => {
    const { bridge = new StubBridge(), width = 1280, height = 800, dark = true, reducedMotion, prepare } = options;
    const page = await openPage({
      viewport: { width, height },
      colorScheme: dark ? "dark" : "light",
      reducedMotion: reducedMotion ? "reduce" : "no-preference",
    });
    await page.route(`${ORIGIN}/**`, async (route) => {
      const path = normalize(new URL(route.request().url()).pathname);
      // `/renderer/index.html` is read from that path under the provided `pages` folder. A file
      // that can't be read becomes a 404 rather than an error in the route.
      const body = await readFile(join(inject("pages"), path)).catch(() => undefined);
      await route.fulfill(
        body === undefined
          ? { status: 404 }
          : { body, contentType: TYPES[extname(path)] ?? "application/octet-stream" },
      );
    });
    await page.exposeFunction("toCore", (message: PageMessage) => core.receive(message));
    await page.exposeFunction("toMain", (operation: string, args: unknown[]) => bridge.receive(operation, args));
    await page.addInitScript(joinPage, {
      platform: bridge.platform,
      operations: bridge.operations,
      portMessage: CORE_PORT_MESSAGE,
    });
    const ends = <Argument>(run: (argument: Argument) => void, argument: Argument): Promise<void> =>
      page.evaluate(run as never, argument).then(
        () => {},
        () => {}, // The page has gone, and its test with it.
      );
    core.connect((message) => {
      // The inner function runs in the page, so the message has to be passed as its argument, not
      // captured.
      void ends((late: CoreHostMessage) => (window as unknown as { ends: PageEnds }).ends.fromCore(late), message);
    });
    bridge.connect((operation, message) =>
      ends(
        (late: { operation: string; message: unknown }) =>
          (window as unknown as { ends: PageEnds }).ends.tell(late.operation, late.message),
        { operation, message },
      ),
    );
    // Runs after the bridge's script is added and before the page opens, so init scripts that it
    // adds still take effect on the first load.
    await prepare?.(page);
    await page.goto(`${ORIGIN}/renderer/index.html`);
    return page;
  };
}
