import { expect, it, onTestFinished } from "vitest";
import { startShellRun, testPage, until } from "../testing/shell-run.ts";
import { X11Display } from "./linux/x11-display.ts";

it("tells that no window is left, also when the reader closed the first one before the app had taken it", async () => {
  const { shell, desktop, close } = await startShellRun(testPage("", ""));
  onTestFinished(close);
  let hasEnded = false;
  shell.onProcessEnded(({ type }) => {
    hasEnded ||= type === "Engine";
  });
  await shell.engine;
  let found = "";
  await until("the first window", async () => {
    found = await desktop.run("xdotool", "search", "--onlyvisible", "--name", ".");
    return found !== "";
  });
  await until("the engine's end", async () => {
    await desktop.run("xdotool", "key", "alt+F4");
    return hasEnded;
  });
  let isTold = false;
  shell.onEngineLost(() => {
    isTold = true;
  });
  await expect.poll(() => isTold).toBe(true);

  // What is still asked about the window is no failure either.
  const display = await X11Display.open();
  await expect.poll(() => display.size(Number(found.split("\n")[0]))).toBeUndefined();
  display.close();
});
