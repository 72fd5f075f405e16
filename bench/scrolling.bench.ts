import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { serveBuiltGallery } from "../src/testing/gallery/server.ts";
import { atMost, type Figure, plain } from "./figure.ts";

const ROWS = 5000;
const ROUNDS = 7;
const FRAME_MS = 1000 / 60;

const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

interface Scrolled {
  /** In how many frames the list moved. */
  readonly frames: number;
  /** What one of them cost the page's thread, in milliseconds. */
  readonly cost: number;
}

/** Opens a list. The result scrolls it by wheel, from its middle. */
async function openList(browser: Browser, address: string): Promise<() => Promise<Scrolled>> {
  const page = await browser.newPage({ viewport: { width: 1000, height: 700 } });
  page.setDefaultTimeout(120_000);
  await page.goto(address);
  await page.getByText(`Message ${ROWS - 1}.`).waitFor({ state: "attached" });
  const session = await page.context().newCDPSession(page);
  // Counted by the thread's own clock, which stands still while other programs run.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async (): Promise<number> => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
  const frames = await page.evaluateHandle(() => {
    const scroller = document.querySelector("ol")?.closest("[data-bar], [data-plain]");
    if (!scroller) throw new Error("nothing scrolls");
    const seen = { frames: 0, toMiddle: () => scroller.scrollTo(0, scroller.scrollHeight / 2) };
    scroller.addEventListener("scroll", () => {
      seen.frames += 1;
    });
    return seen;
  });
  return async () => {
    await page.bringToFront();
    await page.mouse.move(500, 300);
    await frames.evaluate((seen) => seen.toMiddle());
    await page.waitForTimeout(500);
    const framesBefore = await frames.evaluate((seen) => seen.frames);
    const before = await worked();
    await session.send("Input.synthesizeScrollGesture", {
      x: 500,
      y: 300,
      yDistance: 3000,
      speed: 2000,
      gestureSourceType: "mouse",
    });
    const after = await worked();
    const moved = (await frames.evaluate((seen) => seen.frames)) - framesBefore;
    return { frames: moved, cost: (after - before) / moved };
  };
}

/** What a scrolled frame of 5,000 mixed messages costs, beside one of the same text in a plain list. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const gallery = await serveBuiltGallery(folder);
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
    ignoreDefaultArgs: ["--hide-scrollbars"],
  });
  const address = `${gallery.address}?page=message-list&rows=${ROWS}`;
  const scrollPlain = await openList(browser, `${address}&plain`);
  const scrollMessages = await openList(browser, address);
  // What the opening left behind is cleared away first.
  await scrollPlain();
  await scrollMessages();
  const ofPlain: Scrolled[] = [];
  const ofMessages: Scrolled[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    ofPlain.push(await scrollPlain());
    ofMessages.push(await scrollMessages());
  }
  await browser.close();
  await gallery.close();
  rmSync(folder, { recursive: true, force: true });
  const medianOf = (scrolls: readonly Scrolled[], of: keyof Scrolled): number =>
    median(scrolls.map((scroll) => scroll[of]));
  const cost = medianOf(ofMessages, "cost");
  return [
    plain("frames in which 5,000 messages moved", medianOf(ofMessages, "frames")),
    plain("frames in which a plain list of the same text moved", medianOf(ofPlain, "frames")),
    atMost("what a frame costs the page's thread, in frames of the plain list", cost / medianOf(ofPlain, "cost"), 3),
    atMost("the same, of the time that a frame has", cost / FRAME_MS, 0.5),
  ];
}
