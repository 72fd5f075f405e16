import { expect, test, vi } from "vitest";
import type { X11Event } from "x11";
import type { X11Display } from "../linux/x11-display.ts";
import { X11Windows } from "./x11-window.ts";

const [ROOT, ENGINE, WINDOW] = [1, 42, 7];

/** A display whose properties the test sets, with what was asked of it. */
function fakeDisplay() {
  const tellers: ((event: X11Event) => void)[] = [];
  // The owner matches the engine's id, so a window that is met can be claimed. The empty list
  // makes the lookup in the constructor find nothing.
  const numbers: Record<string, readonly number[]> = { _NET_WM_PID: [ENGINE], _NET_CLIENT_LIST: [] };
  const done = (): void => undefined;
  const asked: unknown[][] = [];
  const note =
    (name: string) =>
    (...what: unknown[]): void =>
      void asked.push([name, ...what]);
  const properties = new Map<string, Buffer>();
  const display = {
    root: ROOT,
    onEvent: (teller: (event: X11Event) => void) => {
      tellers.push(teller);
      return done;
    },
    watchRoot: done,
    watch: done,
    place: note("place"),
    move: note("move"),
    ask: note("ask"),
    cutOut: note("cutOut"),
    atom: async () => 0,
    size: async () => ({ width: 1, height: 1 }),
    workArea: async () => ({ left: 0, top: 0, width: 1, height: 1 }),
    // One answer serves each name: a claim needs a class that includes this word and a role that
    // isn't empty.
    property: async () => Buffer.from("Talvero"),
    numbers: async (_: number, name: string) => numbers[name] ?? [],
    setProperty: async (_: number, name: string, __: string, bytes: Buffer) => void properties.set(name, bytes),
    removeProperty: async () => undefined,
  } as unknown as X11Display;
  const tell = (event: Partial<X11Event>): void => {
    for (const teller of tellers) teller(event as X11Event);
  };
  return { display, numbers, properties, asked, tell };
}

test("a first window that is older than the watch of the display is found once it shows, and a card's shows nothing yet", async () => {
  const { display, numbers, properties, asked, tell } = fakeDisplay();
  const windows = new X11Windows(display, ENGINE, { colour: undefined, isCard: true });
  let isFound = false;
  const expected = windows.expect(true).then((window) => {
    isFound = true;
    return window;
  });
  // Lets the constructor's lookup end with the empty list, so that only the event below can lead
  // to the window.
  await new Promise(setImmediate);
  expect(isFound).toBe(false);
  numbers._NET_CLIENT_LIST = [WINDOW];
  tell({ name: "PropertyNotify", wid: ROOT });
  const window = await expected;
  expect(asked).toContainEqual(["cutOut", WINDOW, [{ left: 0, top: 0, width: 1, height: 1 }]]);
  // The engine would call it by an address until its page has loaded.
  expect(`${properties.get("_NET_WM_NAME")}`).toBe("Talvero");
  // The desktop takes a pixel as one number, the opacity first.
  window.setIcon({ width: 1, height: 1, pixels: Uint8Array.of(0x11, 0x22, 0x33, 0xff) });
  expect([0, 4, 8].map((at) => properties.get("_NET_WM_ICON")?.readUInt32LE(at))).toEqual([1, 1, 0xff112233]);
});

test("a window that had the system's frame for a moment gets its place, its size and the keyboard back", async () => {
  // setImmediate stays real, because the test awaits it while the settling timer is under its
  // control.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { display, numbers, asked, tell } = fakeDisplay();
  Object.assign(numbers, { _NET_CLIENT_LIST: [WINDOW], _NET_ACTIVE_WINDOW: [WINDOW] });
  await new X11Windows(display, ENGINE, { colour: undefined, isCard: false }).expect(true);
  // The state must be read before the frame comes, or the window wouldn't count as focused and
  // wouldn't ask for the keyboard.
  await new Promise(setImmediate);
  const place = { left: 320, top: 232, width: 1280, height: 800 };
  const stands = ({ left: x, top: y, width, height }: typeof place): void =>
    tell({ name: "ConfigureNotify", wid: WINDOW, wid1: WINDOW, x, y, width, height });
  stands(place);
  vi.runAllTimers();
  asked.length = 0;
  tell({ name: "ReparentNotify", wid: WINDOW, parent: 9 });
  // The frame takes 37 pixels: 232 + 37 = 269 and 800 - 37 = 763. This place settles too, so only
  // what was noted at the reparenting still holds the old one.
  stands({ ...place, top: 269, height: 763 });
  vi.runAllTimers();
  tell({ name: "ReparentNotify", wid: WINDOW, parent: ROOT });
  // The order counts: one pixel down, 232 + 1 = 233, makes it a real move, and then the old place
  // is set.
  expect(asked).toEqual([
    ["move", WINDOW, 320, 233],
    ["place", WINDOW, place],
    ["ask", WINDOW, "_NET_ACTIVE_WINDOW", expect.anything()],
  ]);
  vi.useRealTimers();
});

test("a window that closed before it was found leaves the next one its own", async () => {
  const { display, tell } = fakeDisplay();
  const windows = new X11Windows(display, ENGINE, { colour: undefined, isCard: false });
  const closed = windows.expect(true);
  // This takes the waiting entry out of the queue; left there, it would receive the window meant
  // for the next call.
  windows.giveUp();
  await expect(closed).rejects.toThrow("closed");
  const next = windows.expect(true);
  tell({ name: "CreateNotify", wid: WINDOW, parent: ROOT });
  expect(await next).toBeDefined();
});
