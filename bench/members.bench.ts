/*
 * Opens a gallery page with a list of 5,000 members and measures three things in turn: the avatars
 * asked for at the start, the rows drawn again when one member comes online, and the longest task
 * in a scroll through the list. The order matters, since scrolling first would bring in more rows
 * and spoil the other two counts.
 */
import type { Browser, Page } from "playwright-core";
import { drawnSince, notesDrawings, subjectsOf } from "../src/testing/drawings.ts";
import { atMost, type Figure, median } from "./figure.ts";
import { inGallery } from "./gallery.ts";
import { type TraceEvent, traced } from "./trace.ts";

const MEMBERS = 5000;
const ROUNDS = 5;
const SCROLL_MS = 4000;

/** Scrolls the list from its top to its end, a step in each frame. */
function scrollThrough(page: Page): Promise<void> {
  // The function runs inside the page, where this module's constants do not exist, so the duration
  // is handed over as an argument.
  return page.locator("[data-bar]").evaluate(async (area, duration) => {
    const frame = (): Promise<number> => new Promise((drawn) => requestAnimationFrame(drawn));
    area.scrollTo(0, 0);
    // The position follows the time since this frame: after 2,000 of 4,000 ms the list is halfway.
    // Slow frames therefore make longer steps and not a longer scroll.
    const start = await frame();
    for (let now = start; now - start < duration; now = await frame())
      area.scrollTo(0, ((now - start) / duration) * area.scrollHeight);
  }, SCROLL_MS);
}

/** The longest that the page's thread was at work without a pause, in milliseconds. */
async function longestTask(browser: Browser, work: () => Promise<unknown>): Promise<number> {
  // The metadata category brings the events that name threads, without which the page's thread
  // could not be told from others.
  const events = await traced(browser, ["toplevel", "__metadata"], work);
  const isPage = ({ name, args }: TraceEvent): boolean => name === "thread_name" && args?.name === "CrRendererMain";
  const threads = new Set(events.filter(isPage).map(({ pid, tid }) => `${pid} ${tid}`));
  // Thread time is kept and not the time on the clock, so a task that had to wait for a processor
  // does not look longer. It comes in microseconds.
  const tasks = events.filter(({ pid, tid, tdur }) => tdur !== undefined && threads.has(`${pid} ${tid}`));
  if (tasks.length === 0) throw new Error("the engine noted no work of the page");
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1000;
}

/** What a room's member list asks for and draws, however many members there are. */
export const run = (): Promise<Figure[]> => inGallery(measure);

async function measure(browser: Browser, address: string): Promise<Figure[]> {
  const page = await browser.newPage({ viewport: { width: 1000, height: 700 } });
  await notesDrawings(page);
  await page.goto(`${address}?page=member-list&members=${MEMBERS}`);
  const row = page.getByRole("listitem").first();
  await row.waitFor();
  await page.waitForTimeout(1000);
  // With rows 50 high, 14 fit the view, and 42 avatars would be three views' worth. A row without
  // a box gives NaN and not a believable number.
  const rowsInView = 700 / ((await row.boundingBox())?.height ?? Number.NaN);
  const asked = await page.evaluate(() => window.members.askedAvatars());
  if (asked === 0) throw new Error("no avatar was asked for");

  // The result is dropped on purpose, so that the drawings of the opening stay out of the next
  // reading.
  await drawnSince(page);
  await page.evaluate(() => window.members.comesOnline(3));
  await page.locator("[data-presence]").waitFor();
  const drawn = subjectsOf(await drawnSince(page), "member", "tabStop");

  const longest: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) longest.push(await longestTask(browser, () => scrollThrough(page)));
  return [
    atMost(`avatars asked for as a list of ${MEMBERS} opens, in heights of the view`, asked / rowsInView, 3),
    atMost("rows drawn as one member comes online", drawn.length, 2, "rows"),
    atMost("the page's longest work for a frame in a scroll from top to end", median(longest), 50, "ms"),
  ];
}
