/*
 * Drives a real window with xdotool and reads its bounds back, to see that presses on its edges
 * and its title band have it sized, moved and maximised. The tests share one run and one window,
 * so each first sets the bounds it starts from and waits for them. A drag holds the button down
 * until the window has the wanted bounds, and only then lets go.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { openLoaded, type ShellRun, startShellRun, testPage, until } from "../../testing/shell-run.ts";
import type { AppWindow, Bounds } from "../interface.ts";
import { X11Display } from "../linux/x11-display.ts";
import type { ShellPage } from "../pages/app-page.ts";
import type { Edge } from "./window-edges.ts";

const START = { left: 300, top: 150, width: 1000, height: 600 };

/** The scroll bar lies at the window's edge, where the engine keeps every press on it to itself. */
const PAGE = testPage(
  `<header><button></button></header><main><p></p></main>`,
  `document.querySelector("button").onclick = () => { document.title = "Clicked"; };`,
  `body { margin: 0 } header { height: 32px; app-region: drag } button { width: 60px; height: 20px; app-region: no-drag }
  main { height: calc(100vh - 32px); overflow-y: scroll } p { height: 5000px }`,
);

let run: ShellRun;
let window: AppWindow;

/**
 * The button stays down from one call to the next, so a drag can wait for the window between its
 * press and its release.
 */
const pointer = (...steps: readonly (string | number)[]): Promise<string> =>
  run.desktop.run("xdotool", ...steps.map(String));

/**
 * Drags from one place to another, from where the pointer has come to rest, and lets go once the window has the wanted
 * bounds: on a busy machine the window manager takes the pointer over late.
 */
async function drag(fromX: number, fromY: number, toX: number, toY: number, wanted: Bounds): Promise<void> {
  const [midX, midY] = [Math.round((fromX + toX) / 2), Math.round((fromY + toY) / 2)];
  await pointer("mousemove", fromX + 1, fromY, "sleep", 0.1, "mousemove", fromX, fromY, "sleep", 0.2, "mousedown", 1);
  // Each try goes by the middle again, so the pointer still moves when an earlier try has left it
  // at the end.
  await hasBounds(wanted, () => pointer("mousemove", midX, midY, "sleep", 0.2, "mousemove", toX, toY, "sleep", 0.1));
  await pointer("mouseup", 1);
  await hasBounds(wanted);
}

async function hasBounds(wanted: Bounds, act?: () => Promise<unknown>): Promise<void> {
  let found: Bounds | undefined;
  // When the wait fails, the last bounds read are compared, so the test shows how they differ.
  await until(`the bounds ${JSON.stringify(wanted)}`, async () => {
    await act?.();
    found = await window.readBounds();
    // The texts are equal only with the keys in the same order: left, top, width, height.
    // Spreading START and overriding parts of it keeps that order.
    return JSON.stringify(found) === JSON.stringify(wanted);
  }).catch(() => expect(found).toEqual(wanted));
}

beforeAll(async () => {
  run = await startShellRun(PAGE);
  window = await openLoaded(run.shell, {});
});

afterAll(() => run?.close());

// The "nw" drag would leave 600 by 300, but the window stops at 940 by 500. Its right edge stays
// at 360 + 940 = 1300 and its lower one at 250 + 500 = 750.
it.each<[edge: Edge, byX: number, byY: number, left: number, top: number, width: number, height: number]>([
  ["e", 80, 0, 300, 150, 1080, 600],
  ["nw", 400, 300, 360, 250, 940, 500],
  ["s", 0, -60, 300, 150, 1000, 540],
])("sizes the window by its edge %s, and the other edges stay", async (edge, byX, byY, left, top, width, height) => {
  window.setBounds(START);
  await hasBounds(START);
  const x = START.left + (edge.includes("w") ? 1 : edge.includes("e") ? START.width - 2 : 500);
  const y = START.top + (edge.includes("n") ? 1 : edge.includes("s") ? START.height - 2 : 300);
  await drag(x, y, x + byX, y + byY, { left, top, width, height });
});

it("follows the pointer at once, also after it went out and back", async () => {
  const wide = { ...START, width: 1200 };
  window.setBounds(wide);
  await hasBounds(wide);
  const edge = wide.left + wide.width - 2;
  // Thirty steps of 7 pixels go 210 inwards, from 1498 to 1288, which makes the width 990: still
  // above the 940 at which sizing stops.
  const out = Array.from({ length: 30 }, (_, step) => edge - 7 * (step + 1));
  const by = (places: readonly number[]) => places.flatMap((x) => ["mousemove", x, 400, "sleep", 0.01]);
  for (const way of ["first", "second", "third"]) {
    await pointer("mousemove", edge, 400, "sleep", 0.2, "mousedown", 1, ...by(out));
    const stopped = performance.now();
    await until(`the ${way} way's size`, async () => (await window.readBounds()).width === wide.width - 210);
    // The window manager waits several seconds for an engine that doesn't answer.
    expect(performance.now() - stopped).toBeLessThan(3000);
    // The button comes up only here, back at the edge, so that the next way starts from the full
    // width.
    await pointer(...by([...out].reverse()), "mousemove", edge, 400, "mouseup", 1);
    await hasBounds(wide);
  }
});

it("keeps its edges above whatever the engine lays upon the window", async () => {
  window.setBounds(START);
  await hasBounds(START);
  const display = await X11Display.open();
  const [id = 0] = await display.numbers(display.root, "_NET_CLIENT_LIST");
  const uncover = display.cover(id, "#000000");
  await drag(1298, 400, 1378, 400, { ...START, width: 1080 });
  uncover();
  display.close();
});

// The first drag goes 500 to the left and 100 down, so left becomes 300 - 500 = -200. The pointer
// still holds the same place on the band, from which the second drag brings the window back.
it("moves the window by its band, past the screen's border too, and leaves the band's button alone", async () => {
  window.setBounds(START);
  await hasBounds(START);
  await drag(800, 170, 300, 270, { ...START, left: -200, top: 250 });
  await drag(300, 270, 800, 170, START);
  await pointer("mousemove", 320, 160, "sleep", 0.1, "click", 1);
  await until(
    "the button's click",
    async () => (await (window.page as ShellPage).call("() => document.title")) === "Clicked",
  );
});

// The press at 800 of 1600 is at half the width, so the window of 1000 is first put at 800 - 500 =
// 300. The drag by -100 and 200 then takes it to 200, 200.
it("maximises the window by a double click on its band, and gives it its size back under the pointer that drags it off", async () => {
  window.setBounds(START);
  await hasBounds(START);
  await pointer("mousemove", 800, 170, "sleep", 0.1, "click", "--repeat", 2, "--delay", 80, 1);
  await until("a maximised window", () => window.maximised);
  // The pointer stands in the middle of the screen's 1600 pixels, and so in the window's.
  await drag(800, 10, 700, 210, { ...START, left: 200, top: 200 });
  expect(window.maximised).toBe(false);
});
