/*
 * Opens real windows on an X11 display to check that one opened hidden with `drawsAhead` produces
 * frames before it shows, then joins the desktop with focus and planned bounds. The tests share
 * one shell run and one display connection.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { openLoaded, type ShellRun, startShellRun, testPage, until } from "../../testing/shell-run.ts";
import { X11Display } from "../linux/x11-display.ts";
import type { ShellPage } from "../pages/app-page.ts";

let run: ShellRun;
let display: X11Display;

beforeAll(async () => {
  run = await startShellRun(testPage("<main>Words</main>", ""));
  display = await X11Display.open();
});

// Either is undefined if the setup failed before reaching it.
afterAll(async () => {
  display?.close();
  await run?.close();
});

it("draws a window that will soon show, off the desktop and without the keyboard", async () => {
  const onDesktop = async (): Promise<number> => (await display.numbers(display.root, "_NET_CLIENT_LIST")).length;
  const first = await openLoaded(run.shell, {});
  const next = await openLoaded(run.shell, { shown: false, drawsAhead: true });
  await until("the first window alone", async () => (await onDesktop()) === 1 && first.focused);
  // The inner callback needs a second frame, so a page that isn't being drawn would never answer.
  const drawn = "() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(() => drawn(true))))";
  expect(await (next.page as ShellPage).call(drawn)).toBe(true);
  expect(await (next.page as ShellPage).call("() => [innerWidth, document.hasFocus()]")).toEqual([1000, false]);

  next.show();
  await until("both windows", async () => (await onDesktop()) === 2 && next.focused);
  // No bounds were asked for, so the window stands in the middle of the work area.
  expect(await next.readBounds()).toEqual({ left: 300, top: 150, width: 1000, height: 700 });
});
