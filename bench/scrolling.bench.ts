import type { Browser } from "playwright-core";
import { atMost, type Figure, median, plain } from "./figure.ts";
import { inGallery } from "./gallery.ts";
import { traced } from "./trace.ts";

const ROWS = 5000;
const PICTURES = 300;
const ROUNDS = 7;

/** Gives how many frames the engine dropped during a movement, as far as the reader could see it. */
async function droppedDuring(browser: Browser, move: () => Promise<unknown>): Promise<number> {
  const reports = await traced(browser, ["cc", "benchmark"], move);
  const frames = reports.flatMap(({ name, args }) => (name === "PipelineReporter" && args?.frame_reporter) || []);
  if (frames.length === 0) throw new Error("the engine reported no frames");
  return frames.filter(({ state, affects_smoothness }) => state === "STATE_DROPPED" && affects_smoothness).length;
}

interface Scrolled {
  /** How many frames the engine dropped. */
  readonly dropped: number;
  /** What it cost the page's thread, in milliseconds. */
  readonly cost: number;
}

/** Opens a list of so many rows. The result scrolls it by wheel, from its middle. */
async function openList(browser: Browser, address: string, rows: number): Promise<() => Promise<Scrolled>> {
  const page = await browser.newPage({ viewport: { width: 1000, height: 700 } });
  page.setDefaultTimeout(120_000);
  await page.goto(`${address}&rows=${rows}`);
  await page.getByText(`Message ${rows - 1}.`).waitFor({ state: "attached" });
  const session = await page.context().newCDPSession(page);
  // Counted by the thread's own clock, which stands still while other programs run.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async (): Promise<number> => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
  };
  const scroller = page.locator("[data-bar], [data-plain]", { has: page.locator("ol") });
  return async () => {
    await page.bringToFront();
    await page.mouse.move(500, 300);
    await scroller.evaluate((area) => area.scrollTo(0, area.scrollHeight / 2));
    await page.waitForTimeout(500);
    const before = await worked();
    const gesture = { x: 500, y: 300, yDistance: 3000, speed: 2000, gestureSourceType: "mouse" } as const;
    const dropped = await droppedDuring(browser, () => session.send("Input.synthesizeScrollGesture", gesture));
    return { dropped, cost: (await worked()) - before };
  };
}

/**
 * The frames that are dropped as 5,000 mixed messages scroll, beside those of a plain list of the same text; and what
 * pictures in all messages of a room add to it.
 */
export const run = (): Promise<Figure[]> => inGallery(measure);

async function measure(browser: Browser, gallery: string): Promise<Figure[]> {
  const address = `${gallery}?page=message-list`;
  const lists = [
    await openList(browser, `${address}&plain`, ROWS),
    await openList(browser, address, ROWS),
    await openList(browser, address, PICTURES),
    await openList(browser, `${address}&pictures`, PICTURES),
  ];
  // What the opening left behind is cleared away first.
  for (const scroll of lists) await scroll();
  const scrolls = lists.map((): Scrolled[] => []);
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [index, scroll] of lists.entries()) scrolls[index]?.push(await scroll());
  }
  const [ofPlain = [], ofMessages = [], ofTexts = [], ofPictures = []] = scrolls;
  const medianOf = (scrolls: readonly Scrolled[], of: keyof Scrolled): number =>
    median(scrolls.map((scroll) => scroll[of]));
  const ofPlainDropped = medianOf(ofPlain, "dropped");
  const ofMessagesDropped = medianOf(ofMessages, "dropped");
  return [
    plain("frames dropped by a plain list", ofPlainDropped),
    atMost("frames dropped by 5,000 messages of the same text, beyond those", ofMessagesDropped - ofPlainDropped, 2),
    plain(
      "work of the page's thread, in that for the plain list",
      medianOf(ofMessages, "cost") / medianOf(ofPlain, "cost"),
    ),
    atMost(
      `frames dropped by ${PICTURES} pictures, beyond those of as many messages without`,
      medianOf(ofPictures, "dropped") - medianOf(ofTexts, "dropped"),
      2,
    ),
    atMost(
      `work of the page's thread for ${PICTURES} pictures, in that for as many messages without`,
      medianOf(ofPictures, "cost") / medianOf(ofTexts, "cost"),
      1.5,
    ),
  ];
}
