import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../testing/built-page.ts";
import { conversations, livelyAccount } from "../../testing/stories.ts";

const openPage = builtPages();
const LATE = ["rail", "directMessages", "timeline", "members", "ownProfile", "ownStatus"] as const;
const account = (room = conversations.jonas) => livelyAccount({ shown: { kind: "Home" }, room });

/** The words that the reader sees, each with where it stands. */
const wordsOf = (page: Page): Promise<readonly string[]> =>
  page.evaluate(() => {
    const seen: string[] = [];
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const range = document.createRange();
      range.selectNode(texts.currentNode);
      const { x, y, width } = range.getBoundingClientRect();
      const isDrawn = texts.currentNode.parentElement?.checkVisibility({ opacityProperty: true });
      if (isDrawn && width > 0 && y > 0 && y < innerHeight) seen.push(`${texts.currentNode.textContent} ${x} ${y}`);
    }
    return seen;
  });

/** What stands in for a part gives way after a second: on a busy machine the test would come too late. */
const withoutLongWaits = (page: Page): Promise<unknown> =>
  page.addInitScript(() => {
    const wait = window.setTimeout;
    Object.assign(window, { setTimeout: (run: () => void, ms = 0) => (ms < 1000 ? wait(run, ms) : 0) });
  });

test("a start shows the window as it was left until its parts have come, but no other room's messages", async () => {
  const core = account().answers("keepView", undefined);
  const left = await openPage(core);
  await left.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();
  await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  const words = await wordsOf(left);
  core.finishWrites();
  const [view] = await core.asked("keepView");

  const slow = account().answers("takeKeptView", view);
  for (const stream of LATE) slow.starts(stream, (() => undefined) as never);
  const next = await openPage(slow, { prepare: withoutLongWaits });
  await next.getByRole("textbox", { name: "Message" }).waitFor();
  const again = await wordsOf(next);
  expect(words.filter((word) => !again.includes(word)).map((word) => word.replace(/[ \d.]+$/, ""))).toEqual([
    "Message @Jonas Weber",
  ]);

  const other = account(conversations.priya).answers("takeKeptView", view);
  other.starts("timeline", (() => undefined) as never);
  const elsewhere = await openPage(other, { prepare: withoutLongWaits });
  await elsewhere.getByRole("textbox", { name: "Message" }).waitFor();
  expect(await elsewhere.getByText("And could you bring the key to the shed?").count()).toBe(0);
});
