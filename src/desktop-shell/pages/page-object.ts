/*
 * Sets up a document before its own scripts use it. The app's top page gets the bridge object,
 * whose calls go out over a message port and whose replies and channel messages come back by it;
 * the same port carries the addresses that the page guard turns away. Any other frame gets no
 * bridge, only the catching of keys and the guard against the browser's own actions.
 */
import type { BridgeObject, BridgeOperation } from "../../shared/bridge/bridge-object.ts";
import { catchFrameKeys } from "./caught-keys.ts";
import { guardFrame, guardPage } from "./page-guard.ts";
import {
  ADDRESS_CHANNEL,
  BRIDGE_MESSAGE,
  type ChannelMessage,
  type ChannelReply,
  type PageSettings,
} from "./page-wire.ts";

declare const SHELL_PAGE: PageSettings;

/** Makes the bridge object that the description tells, frozen, under its global name; answers its way to the relay. */
function offerBridge(bridge: BridgeObject): MessagePort {
  const { port1: port, port2 } = new MessageChannel();
  const waiting = new Map<number, { complete: (value: unknown) => void; fail: (error: Error) => void }>();
  const listeners = new Map<string, Set<{ hear: (payload: unknown) => void }>>();
  const last = new Map<string, unknown>();
  // Only channels that some listening operation marks with `keepsLast` have their latest payload
  // stored, so a late listener can still hear it.
  const kept = new Set(
    Object.values(bridge.operations).flatMap((operation) =>
      operation.does === "Listen" && operation.keepsLast ? [operation.channel] : [],
    ),
  );
  let nextId = 1;

  port.onmessage = ({ data }: MessageEvent<ChannelReply>) => {
    if ("channel" in data) {
      if (kept.has(data.channel)) last.set(data.channel, data.payload);
      // Goes through a copy: a listener added during the round has already heard a kept payload
      // from `last`, and would hear it again if the set itself were walked.
      for (const { hear } of [...(listeners.get(data.channel) ?? [])]) hear(data.payload);
      return;
    }
    const ask = waiting.get(data.id);
    waiting.delete(data.id);
    if ("error" in data) ask?.fail(new Error(data.error));
    else ask?.complete(data.value);
  };

  const payloadOf = (takes: "Nothing" | "Whole" | readonly string[], args: readonly unknown[]): unknown => {
    if (takes === "Nothing") return undefined;
    // Names the arguments by position: `["id", "text"]` with the arguments 7 and "a" gives `{ id:
    // 7, text: "a" }`. An argument left out becomes undefined.
    return takes === "Whole" ? args[0] : Object.fromEntries(takes.map((name, at) => [name, args[at]]));
  };
  const operationOf = (operation: BridgeOperation): ((...args: readonly unknown[]) => unknown) => {
    const { channel } = operation;
    if (operation.does === "Listen") {
      const { field } = operation;
      return (listener) => {
        const tell = listener as (told: unknown) => void;
        const hear = (payload: unknown): void =>
          tell(field === undefined ? payload : (payload as Record<string, unknown>)[field]);
        // A new object for each call, so the same function can listen twice and each returned
        // function ends only its own listening.
        const entry = { hear };
        const present = listeners.get(channel) ?? new Set();
        listeners.set(channel, present.add(entry));
        if (last.has(channel)) hear(last.get(channel));
        return () => void present.delete(entry);
      };
    }
    return (...args) => {
      const message: ChannelMessage = { channel, payload: payloadOf(operation.takes, args) };
      if (operation.does === "Send") return port.postMessage(message);
      const id = nextId++;
      return new Promise((complete, fail) => {
        // The id leads the reply back to this promise, as replies may come in another order than
        // the calls.
        waiting.set(id, { complete, fail });
        port.postMessage({ ...message, id });
      });
    };
  };

  const operations = Object.entries(bridge.operations).map(([name, operation]) => [name, operationOf(operation)]);
  const value = Object.freeze({ ...bridge.values, ...Object.fromEntries(operations) });
  // Defined without `writable` or `configurable`, so page scripts can't replace or delete the
  // global; the freeze keeps its members as they are.
  Object.defineProperty(window, bridge.name, { value });
  // Hands the other end of the channel over. What is posted before the receiver starts that port
  // waits in its queue.
  window.postMessage({ type: BRIDGE_MESSAGE }, location.origin, [port2]);
  return port;
}

/** The document has no root yet when this script runs. */
function colourRoot(colour: string): void {
  const observer = new MutationObserver(() => {
    observer.disconnect();
    document.documentElement.style.setProperty("--window-colour", colour);
  });
  observer.observe(document, { childList: true });
}

if (window === window.top && location.protocol === "https:") {
  const port = offerBridge(SHELL_PAGE.bridge);
  if (SHELL_PAGE.colour !== undefined) colourRoot(SHELL_PAGE.colour);
  guardPage((url) => port.postMessage({ channel: ADDRESS_CHANNEL, payload: url } satisfies ChannelMessage));
} else {
  // Registered before the guard, so a caught key is stopped here and doesn't reach the guard's
  // listeners.
  catchFrameKeys(SHELL_PAGE.caughtKeys);
  guardFrame();
}
