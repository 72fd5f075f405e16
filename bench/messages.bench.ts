/*
 * Shows a message list one costly message at a time and finds the longest task that each causes on
 * the page's thread. The message is turned into its drawable form in this process beforehand, so
 * the figure holds the page's share alone. Marks set in the page tie the trace's tasks to the five
 * rounds, and the best round counts.
 */
import type { Browser } from "playwright-core";
import { PORTION } from "../src/matrix-core/text/drawable.ts";
import { messageText } from "../src/matrix-core/text/message-text.ts";
import { messageItem } from "../src/testing/messages.ts";
import { atMost, type Figure } from "./figure.ts";
import { inGallery } from "./gallery.ts";
import { traced } from "./trace.ts";

const ROUNDS = 5;

/**
 * Lengths are in UTF-16 units, so the letter with an emoji counts as 3 and is repeated 20,000
 * times. A fraction is cut off by repeat: 5,000,000 / 12 gives 416,666 pieces.
 */
const plain = (piece: string, length = 60_000) => ({ body: piece.repeat(length / piece.length) });
/**
 * Pieces that leave their tag open pile up: 13 characters of an open quote go 4,615 times into the
 * length, each quote inside the one before.
 */
const formatted = (piece: string) => ({
  body: "",
  format: "org.matrix.custom.html",
  formatted_body: piece.repeat(60_000 / piece.length),
});
const code = (language: string, sign: string) => ({
  body: "",
  format: "org.matrix.custom.html",
  formatted_body: `<pre><code class="language-${language}">${sign.repeat(60_000)}</code></pre>`,
});

/** What costs a page the most, in messages as long as a homeserver takes them. */
const WORST = {
  "5 MB of words": plain("lorem ipsum ", 5_000_000),
  "short lines": plain("a\n"),
  "Arabic words": plain("سلام "),
  emoji: plain("a😀"),
  "marks on one letter": plain("\u0301"),
  links: plain("a.de http://a.de "),
  "equal signs as code": code("javascript", "="),
  "brackets as code": code("javascript", "["),
  "styled letters": formatted("<b>a</b>b"),
  paragraphs: formatted("<p>a"),
  "list items": formatted("<li>a"),
  "blocks of code": formatted("<pre>a</pre>"),
  spoilers: formatted("<span data-mx-spoiler>a</span>b"),
  "quotes in quotes": formatted("<blockquote>a"),
};

/** How long the page's thread works without a break when a message comes, in milliseconds: the best of some rounds. */
async function longestWork(browser: Browser, address: string, content: Readonly<Record<string, unknown>>) {
  const { body, blocks } = messageText(content, () => undefined, { room: PORTION });
  const page = await browser.newPage({ viewport: { width: 1000, height: 700 } });
  await page.goto(address);
  // The last of the 30 rows has to be there, or the first drawing of the list would fall into the
  // trace.
  await page.getByText("Message 29.").waitFor();
  const item = messageItem({ body, rich: blocks });
  const events = await traced(browser, ["toplevel", "blink.user_timing", "__metadata"], async () => {
    for (let round = 0; round < ROUNDS; round += 1) {
      // The mark and the message share one call, so they lie in the same task. A new item ID in
      // each round keeps it from being the same message again.
      await page.evaluate(
        (shown) => {
          performance.mark("message comes");
          window.list.show(shown);
        },
        { ...item, itemId: `item ${round}` },
      );
      // Leaves the page time to finish its drawing before the next mark ends this round.
      await page.waitForTimeout(300);
    }
  });
  await page.close();
  // The mark is set by the page itself, so its process and thread are the ones to look at.
  const thread = events.find(({ name }) => name === "message comes");
  const tasks = events.filter(({ ph, pid, tid }) => ph === "X" && pid === thread?.pid && tid === thread?.tid);
  const starts = events.filter(({ name }) => name === "message comes").map(({ ts }) => ts);
  const rounds = starts.map((start, index) => {
    // A round lasts until the next mark, and the last one to the end of the trace. A task from 900
    // to 1,400 counts for a mark at 1,000, as it ends after it.
    const end = starts[index + 1] ?? Infinity;
    // The task that the mark lies in has begun before it.
    return Math.max(...tasks.map(({ ts, dur = 0, tdur = 0 }) => (ts + dur > start && ts < end ? tdur : 0)));
  });
  // The least disturbed round counts, turned from microseconds into milliseconds. Without any mark
  // the minimum is Infinity, which no limit lets through.
  return Math.min(...rounds) / 1000;
}

/** No message holds the page up: every click and key waits for as long as one is drawn. */
export const run = (): Promise<Figure[]> => inGallery(measure);

async function measure(browser: Browser, gallery: string): Promise<Figure[]> {
  const address = `${gallery}?page=message-list&rows=30`;
  const figures: Figure[] = [];
  for (const [name, content] of Object.entries(WORST))
    figures.push(
      atMost(
        `the page's longest work at a message of ${name}`,
        await longestWork(browser, address, content),
        100,
        "ms",
      ),
    );
  return figures;
}
