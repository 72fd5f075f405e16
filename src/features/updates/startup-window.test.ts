import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { UpdateState } from "../../shared/bridge/payloads.ts";
import { STARTUP_PATIENCE_MS, StartupWindow } from "./startup-window.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A start whose updater and main window the test plays. `seen` tells in order what the reader meets. */
function playedStart(waitingVersion?: string) {
  const seen: string[] = [];
  // The look and the restart stay pending until the test settles them through `endLook` and
  // `endRestart`.
  const look = Promise.withResolvers<void>();
  const restart = Promise.withResolvers<boolean>();
  let state: UpdateState = { revision: 0, copy: "Installed", version: "1.0.0", activity: "Idle" };
  if (waitingVersion !== undefined) state = { ...state, waitingVersion };
  // Holds one listener. After it unsubscribes, changes still alter the state but reach nobody.
  let follow: ((state: UpdateState) => void) | undefined;
  let showMain = (): void => undefined;
  const start = new StartupWindow({
    updater: {
      state: () => state,
      onChange: (listener) => {
        follow = listener;
        return () => {
          follow = undefined;
        };
      },
      check: () => look.promise,
      // `giveUp` is an abort signal. Aborting writes "given up" but doesn't settle the restart;
      // the test does that itself.
      restart: (giveUp) => {
        seen.push("restart");
        giveUp.addEventListener("abort", () => seen.push("given up"));
        return restart.promise;
      },
    },
    clock: {
      after: (milliseconds, operation) => {
        const timer = setTimeout(operation, milliseconds);
        return () => clearTimeout(timer);
      },
    },
    view: {
      show: (stage) => seen.push("percent" in stage ? `${stage.kind} ${stage.percent}` : stage.kind),
      close: () => seen.push("closed"),
    },
    // `showMain` does nothing until this is called. The function is returned as well, so
    // `StartupWindow` can show the main window itself and not only the test.
    openMainWindow: (shown) => {
      showMain = () => {
        seen.push("main window");
        shown();
      };
      return showMain;
    },
    quit: async () => void seen.push("quit"),
  });
  return {
    start,
    seen,
    // The state is replaced before the listener hears of it, so `state()` and the listener's
    // argument agree.
    change: (change: Partial<UpdateState>) => {
      state = { ...state, ...change };
      follow?.(state);
    },
    // Advancing by zero lets the promise callbacks run without any of the patience passing.
    endLook: async () => {
      look.resolve();
      await vi.advanceTimersByTimeAsync(0);
    },
    endRestart: async (isHandedOver: boolean) => {
      restart.resolve(isHandedOver);
      await vi.advanceTimersByTimeAsync(0);
    },
    showMain: () => showMain(),
    wait: (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds),
  };
}

it("installs what the look brings down, and quits", async () => {
  const { start, seen, change, endLook, endRestart } = playedStart();
  start.start(true);
  change({ activity: "Downloading", percent: 30 });
  // The version appears during the look, unlike one that waits from the start, so the end of the
  // look leads to a restart.
  change({ activity: "Idle", waitingVersion: "2.0.0" });
  await endLook();
  change({ activity: "Installing" });
  await endRestart(true);
  expect(seen).toEqual(["Checking", "Downloading 30", "restart", "Installing", "quit"]);
});

// Here the version waits before the start: the look ends without a "restart", and the app opens.
// The startup window closes only when the main window is shown.
it("leaves a version waiting that an earlier run left", async () => {
  const { start, seen, endLook, showMain } = playedStart("2.0.0");
  start.start(true);
  await endLook();
  expect(start.isInFront).toBe(true);
  showMain();
  expect(seen).toEqual(["Checking", "Starting", "main window", "closed"]);
  expect(start.isInFront).toBe(false);
});

it("waits five seconds anew after every change, then goes on without the look", async () => {
  const { start, seen, change, endLook, wait } = playedStart();
  start.start(true);
  // Two waits, each a millisecond short, add up to nearly twice the patience. "Starting" is still
  // missing after them, so the change between them began the wait anew; the single millisecond
  // that follows uses it up.
  await wait(STARTUP_PATIENCE_MS - 1);
  change({ activity: "Downloading", percent: 1 });
  await wait(STARTUP_PATIENCE_MS - 1);
  expect(seen).toEqual(["Checking", "Downloading 1"]);
  await wait(1);
  // Comes after the patience ran out, so neither the new version nor the end of the look leads to
  // a restart.
  change({ activity: "Idle", waitingVersion: "2.0.0" });
  await endLook();
  // Another full wait brings the main window, although the test never calls `showMain`.
  await wait(STARTUP_PATIENCE_MS);
  expect(seen).toEqual(["Checking", "Downloading 1", "Starting", "main window", "closed"]);
});

it("gives up a silent restart, and opens the app when nothing was handed over", async () => {
  const { start, seen, change, endLook, endRestart, wait } = playedStart();
  start.start(true);
  change({ waitingVersion: "2.0.0" });
  await endLook();
  // No change comes during the restart, so the patience runs out and the signal aborts. Only the
  // answer false then leads on to "Starting"; nothing quits.
  await wait(STARTUP_PATIENCE_MS);
  await endRestart(false);
  expect(seen).toEqual(["Checking", "restart", "given up", "Starting"]);
});

it("opens nothing once the app quits, and looks for nothing with the switch off", async () => {
  const quitting = playedStart();
  quitting.start.start(true);
  quitting.start.close();
  await quitting.endLook();
  // Neither the end of the look nor the passing time may add anything after `close`.
  await quitting.wait(STARTUP_PATIENCE_MS);
  expect(quitting.seen).toEqual(["Checking"]);
  const off = playedStart();
  off.start.start(false);
  expect(off.seen).toEqual(["Starting"]);
});
