/*
 * Closes windows by keyboard at moments when the app has hardly taken them, and checks what the
 * shell tells afterwards. Each test has a run of its own, closed when the test finishes, since the
 * first one ends its engine.
 */
import { expect, it, onTestFinished } from "vitest";
import { openLoaded, type ShellRun, startShellRun, testPage, until } from "../testing/shell-run.ts";
import { X11Display } from "./linux/x11-display.ts";

const windowsOf = ({ desktop }: ShellRun): Promise<string> =>
  desktop.run("xdotool", "search", "--onlyvisible", "--name", ".");

it("tells that no window is left, also when the reader closed the first one before the app had taken it", async () => {
  const run = await startShellRun(testPage("", ""));
  const { shell, desktop } = run;
  onTestFinished(run.close);
  let hasEnded = false;
  shell.onProcessEnded(({ type }) => {
    // Ends of other processes neither count nor undo the engine's.
    hasEnded ||= type === "Engine";
  });
  await shell.engine;
  let found = "";
  await until("the first window", async () => {
    found = await windowsOf(run);
    return found !== "";
  });
  // The key is pressed at each try, as an early one may come before the window has the keyboard.
  await until("the engine's end", async () => {
    await desktop.run("xdotool", "key", "alt+F4");
    return hasEnded;
  });
  let isTold = false;
  // Added only after the engine has ended, so the loss must also reach a late listener.
  shell.onEngineLost(() => {
    isTold = true;
  });
  await expect.poll(() => isTold).toBe(true);

  // What is still asked about the window is no failure either.
  const display = await X11Display.open();
  await expect.poll(() => display.size(Number(found.split("\n")[0]))).toBeUndefined();
  display.close();
});

it("opens the window behind a card that the reader closed at once", async () => {
  const shape = { inset: 16, radius: 12 };
  const run = await startShellRun(testPage("", ""), undefined, shape);
  onTestFinished(run.close);
  const failures: unknown[] = [];
  const page = { bridge: { name: "app", values: {}, operations: {} }, caughtKeys: [], portMessage: "" };
  const card = { entry: "renderer", size: { width: 300, height: 300 }, shape, resizable: false, shown: true, page };
  run.shell.openWindow(card).onClosed((failure) => failures.push(failure));
  await until("the card", async () => (await windowsOf(run)) !== "");
  await until("its end", async () => {
    await run.desktop.run("xdotool", "key", "alt+F4");
    return (await windowsOf(run)) === "";
  });
  let isLost = false;
  run.shell.onEngineLost(() => {
    isLost = true;
  });
  await openLoaded(run.shell, {});
  // The card's close was told once and without a failure, and the engine lived on for the next
  // window.
  expect([failures, isLost]).toEqual([[undefined], false]);
});
