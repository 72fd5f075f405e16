/*
 * Feeds WindowOpener the engine's events by hand and records the commands that it posts, with no
 * engine or desktop behind it. Its listeners are caught when it starts, so start has to come
 * before the first event.
 */
import { expect, test, vi } from "vitest";
import type { ProtocolRecord } from "../engine/protocol-link.ts";
import { WindowOpener } from "./window-opener.ts";

test("the engine's first page is the app's also before it has an address; any later one without is closed", async () => {
  const firstAddress = "https://renderer.talvero.invalid/";
  const closed: unknown[] = [];
  let attached: (event: ProtocolRecord) => void = () => undefined;
  const browser = {
    on: (name: string, listener: typeof attached) => {
      if (name === "Target.attachedToTarget") attached = listener;
    },
    // Whatever is asked, the answer holds the first address, so the wait for the page's address
    // ends at its first try.
    call: async () => ({ targetInfo: { url: firstAddress } }),
    post: (method: string, { targetId }: ProtocolRecord) => method === "Target.closeTarget" && closed.push(targetId),
  };
  const link = { browser, session: () => ({ post: () => undefined }) };
  const parts = { link, firstAddress } as unknown;
  await new WindowOpener(parts as ConstructorParameters<typeof WindowOpener>[0]).start();
  for (const targetId of ["first", "later"]) {
    attached({ sessionId: targetId, targetInfo: { type: "page", targetId, url: "" } });
  }
  // Both pages came with an empty address; only the first may do so, as it is then taken for the
  // engine's first page.
  expect(closed).toEqual(["later"]);
});

test("a first page whose process is busy is soon sent to its address again when it has taken its scripts, a few times at the most", async () => {
  vi.useFakeTimers();
  const firstAddress = "https://renderer.talvero.invalid/renderer/index.html";
  const scripts = Promise.withResolvers<object>();
  const events = new Map<string, (event: ProtocolRecord) => void>();
  const sentTo: unknown[] = [];
  // One object serves as the browser's session and the page's, so the map holds the listeners of
  // both.
  const session = {
    on: (name: string, listener: (event: ProtocolRecord) => void) => void events.set(name, listener),
    // The page counts as having its scripts only once this call is answered, which the test puts
    // off.
    call: (method: string) => (method === "Runtime.runIfWaitingForDebugger" ? scripts.promise : Promise.resolve({})),
    post: (method: string, { url }: ProtocolRecord = {}) => method === "Page.navigate" && sentTo.push(url),
  };
  const parts = {
    ...{ link: { browser: session, session: () => session }, firstAddress, scripts: {}, keptScript: {} },
    ...{
      server: { allow: () => undefined },
      natives: { expect: () => new Promise(() => undefined), giveUp: () => undefined },
    },
  } as unknown;
  const opener = new WindowOpener(parts as ConstructorParameters<typeof WindowOpener>[0]);
  await opener.start();
  const page = { bridge: { name: "app", values: {}, operations: {} }, caughtKeys: [], portMessage: "" };
  opener.open({ size: { width: 1000, height: 700 }, resizable: true, shown: true, entry: "renderer", page });
  const targetInfo = { type: "page", targetId: "first", url: firstAddress };
  events.get("Target.attachedToTarget")?.({ sessionId: "first", targetInfo });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(sentTo, "a document that came now would run no script").toEqual([firstAddress]);
  scripts.resolve({});
  // This passes the first wait of 1000 ms, but not the next one of 2000.
  await vi.advanceTimersByTimeAsync(1500);
  expect(sentTo).toEqual([firstAddress, firstAddress]);
  await vi.advanceTimersByTimeAsync(60_000);
  // No document is ever reported, so the page is sent again after 1, 3 and 7 seconds: four times
  // with the first, and then no more.
  expect(sentTo).toEqual(Array(4).fill(firstAddress));
  vi.useRealTimers();
});
