import { catchKeys, hearFrameKeys, passOnEarlyShortcut } from "./caught-keys.ts";
import { followWindowFrame } from "./page-frame.ts";
import { PagePort } from "./page-ports.ts";
import { showStandIn } from "./page-stand-in.ts";
import {
  BINDING,
  BRIDGE_MESSAGE,
  CHANNELS_PORT,
  EVENT,
  type PageEvent,
  type PageSettings,
  RELAY,
  type RelayCalls,
} from "./page-wire.ts";

declare const SHELL_PAGE: PageSettings;

const world = globalThis as unknown as { [BINDING]?: (text: string) => void; [RELAY]?: RelayCalls };

/** A page that shows has drawn its first frame by then. */
const FIRST_FRAME_MS = 100;

/** Joins the page to the main process: its bridge object's channels, its ports, its keys and its window's frame. */
function startRelay(send: (text: string) => void): void {
  const textOf = (event: PageEvent): string => `${EVENT}${JSON.stringify(event)}`;
  let isStarted = false;
  /** What the main process has for a new page would hold up its first frame: so it hears of the page with that. */
  const start = (): void => {
    if (isStarted) return;
    isStarted = true;
    send(textOf({ kind: "Started", pixelRatio: devicePixelRatio }));
  };
  const up = (text: string): void => {
    start();
    send(text);
  };
  const tell = (event: PageEvent): void => up(textOf(event));
  const ports = new Map<number, PagePort>();
  let channels: PagePort | undefined;
  const early: [port: number, text: string][] = [];
  const scriptsRan = new Promise((ran) => document.addEventListener("DOMContentLoaded", ran, { once: true }));

  const takeBridge = (event: MessageEvent): void => {
    const [end] = event.ports;
    if (event.data?.type !== BRIDGE_MESSAGE || end === undefined) return;
    window.removeEventListener("message", takeBridge, true);
    event.stopImmediatePropagation();
    channels = new PagePort(CHANNELS_PORT, end, up);
    for (const [port, text] of early.splice(0)) channels.take(port, text);
  };
  window.addEventListener("message", takeBridge, true);

  world[RELAY] = {
    openPort(port) {
      const { port1, port2 } = new MessageChannel();
      ports.set(port, new PagePort(port, port1, up));
      void scriptsRan.then(() => window.postMessage({ type: SHELL_PAGE.portMessage }, "*", [port2]));
    },
    text(port, text, isChannels) {
      if (!isChannels) ports.get(port)?.take(port, text);
      else if (channels === undefined) early.push([port, text]);
      else channels.take(port, text);
    },
    closePort(port) {
      ports.get(port)?.close();
      ports.delete(port);
    },
    standIn(text) {
      void showStandIn(text)
        .catch(() => false)
        .then((isShown) => tell({ kind: "StandInDone", isShown }));
    },
  };

  passOnEarlyShortcut(scriptsRan);
  const tellKey = (action: string): void => tell({ kind: "CaughtKey", action });
  catchKeys(SHELL_PAGE.caughtKeys, tellKey);
  hearFrameKeys(SHELL_PAGE.caughtKeys, tellKey);
  window.addEventListener("focus", () => tell({ kind: "Focus", focused: true }));
  window.addEventListener("blur", () => tell({ kind: "Focus", focused: false }));
  window.addEventListener("resize", () => tell({ kind: "Resized", pixelRatio: devicePixelRatio }));
  // The question that this raises never shows: the main process answers it, and so decides about a close.
  window.addEventListener("beforeunload", (event) => event.preventDefault());
  if (SHELL_PAGE.frame === "Own") followWindowFrame(SHELL_PAGE.resizable, tell);
  requestAnimationFrame(() => tell({ kind: "Drawing" }));
  new PerformanceObserver((paints, observer) => {
    const hasContent = paints.getEntriesByName("first-contentful-paint").length > 0;
    if (hasContent) observer.disconnect();
    tell({ kind: "Painted", hasContent });
  }).observe({ type: "paint", buffered: true });
  setTimeout(start, document.hidden ? 0 : FIRST_FRAME_MS);
}

// Frames inside the page, and documents that the engine makes in passing, have no binding, aren't the top or aren't ours.
const binding = world[BINDING];
if (binding !== undefined && window === window.top && location.protocol === "https:") startRelay(binding);
