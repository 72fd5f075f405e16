import { expect, it, onTestFinished } from "vitest";
import { startShellRun, testPage, until } from "../testing/shell-run.ts";

it("tells that no window is left, also when the reader closed the first one before the app had taken it", async () => {
  const { shell, desktop, close } = await startShellRun(testPage("", ""));
  onTestFinished(close);
  let hasEnded = false;
  shell.onProcessEnded(({ type }) => {
    hasEnded ||= type === "Engine";
  });
  await shell.engine;
  await until("the first window", async () => {
    return (await desktop.run("xdotool", "search", "--onlyvisible", "--name", ".")) !== "";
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
});
