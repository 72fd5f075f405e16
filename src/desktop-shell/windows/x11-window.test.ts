import { expect, test } from "vitest";
import type { X11Event } from "x11";
import type { Bounds } from "../interface.ts";
import type { X11Display } from "../linux/x11-display.ts";
import { X11Windows } from "./x11-window.ts";

test("a first window that is older than the watch of the display is found once it shows, and a card's shows nothing yet", async () => {
  const [ROOT, ENGINE, WINDOW] = [1, 42, 7];
  const tellers: ((event: X11Event) => void)[] = [];
  const numbers: Record<string, readonly number[]> = { _NET_WM_PID: [ENGINE], _NET_CLIENT_LIST: [] };
  const done = (): void => undefined;
  let parts: readonly Bounds[] | undefined;
  const properties = new Map<string, Buffer>();
  const display = {
    root: ROOT,
    onEvent: (teller: (event: X11Event) => void) => {
      tellers.push(teller);
      return done;
    },
    watchRoot: done,
    watch: done,
    place: done,
    cutOut: (_: number, left: readonly Bounds[]) => {
      parts = left;
    },
    atom: async () => 0,
    size: async () => ({ width: 1, height: 1 }),
    workArea: async () => ({ left: 0, top: 0, width: 1, height: 1 }),
    property: async () => Buffer.from("Talvero"),
    numbers: async (_: number, name: string) => numbers[name] ?? [],
    setProperty: async (_: number, name: string, __: string, bytes: Buffer) => void properties.set(name, bytes),
    removeProperty: async () => undefined,
  } as unknown as X11Display;
  const windows = new X11Windows(display, ENGINE, { colour: undefined, isCard: true });
  let isFound = false;
  const expected = windows.expect(true).then((window) => {
    isFound = true;
    return window;
  });
  await new Promise(setImmediate);
  expect(isFound).toBe(false);
  numbers._NET_CLIENT_LIST = [WINDOW];
  for (const tell of tellers) tell({ name: "PropertyNotify", wid: ROOT } as X11Event);
  const window = await expected;
  expect(parts).toEqual([{ left: 0, top: 0, width: 1, height: 1 }]);
  // The engine would call it by an address until its page has loaded.
  expect(`${properties.get("_NET_WM_NAME")}`).toBe("Talvero");
  // The desktop takes a pixel as one number, the opacity first.
  window.setIcon({ width: 1, height: 1, pixels: Uint8Array.of(0x11, 0x22, 0x33, 0xff) });
  expect([0, 4, 8].map((at) => properties.get("_NET_WM_ICON")?.readUInt32LE(at))).toEqual([1, 1, 0xff112233]);
});
