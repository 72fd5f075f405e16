/*
 * Plays the engine and the desktop with stubs to check how `ShellWindow` orders least sizes and
 * bounds. The stubs share `width` and `least`, and each least size stays pending in `taken` until
 * the test lets it through.
 */
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ProtocolRecord } from "../engine/protocol-link.ts";
import type { Size } from "../interface.ts";
import { ShellWindow } from "./app-window.ts";

test("a window takes the last of two sizes that are asked for in quick succession, each with its least size", async () => {
  let [width, least] = [0, 0];
  const taken: (() => void)[] = [];
  const native = {
    state: {},
    onState: () => undefined,
    setLeastSize: (size: Size) =>
      new Promise<void>((done) => {
        // The new least size counts only once this runs, as on a desktop that answers late.
        taken.push(() => {
          least = size.width;
          done();
        });
      }),
  };
  const session = {
    on: () => undefined,
    post: () => undefined,
    call: async (method: string, { bounds }: ProtocolRecord = {}) => {
      // Holds the width to the least size in force: 1000 asked while 1200 still holds would give
      // 1200.
      if (method === "Browser.setWindowBounds") width = Math.max(bounds.width, least);
      return {};
    },
  };
  const parts = { link: { browser: session }, server: { allow: () => undefined }, scripts: {}, keptScript: {} };
  const page = { bridge: { name: "app", values: {}, operations: {} }, caughtKeys: [], portMessage: "" };
  const window = new ShellWindow(
    { size: { width: 1000, height: 700 }, resizable: true, shown: true, entry: "renderer", page },
    parts as unknown as ConstructorParameters<typeof ShellWindow>[1],
  );
  void window.attach(session as unknown as Parameters<ShellWindow["attach"]>[0], "target", "light");
  window.open({ windowId: 1, native: native as unknown as Parameters<ShellWindow["open"]>[0]["native"] });
  for (const asked of [1200, 1000]) {
    window.setLeastSize({ width: asked, height: 500 });
    window.setBounds({ left: 0, top: 0, width: asked, height: 500 });
    await turn();
  }
  // Taking the first sets 1200; the window's loop then finds 1000 wanted and waits for the second
  // least size before setting it.
  for (const take of taken) {
    take();
    await turn();
  }
  expect(width).toBe(1000);
});
