/*
 * Runs the inbox in a real browser page against a core whose answers each test sets. The tests
 * follow marking rooms as read, the steadiness of the tiles and of the card's place, and the
 * paging, removing and opening of mentions. Most steps go through roles and labels, so the names
 * given to assistive technology are checked along the way. Answers can be held back, which lets a
 * test see what the page shows before the core has replied. The steps within a test build on each
 * other, so their order matters.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { UnreadRoom } from "../../shared/core-port/rooms.ts";
import { builtPages } from "../../testing/built-page.ts";
import { message, messageLine } from "../../testing/records.ts";
import { conversations, livelyAccount, people, reconnect, rooms, spaces } from "../../testing/stories.ts";

const openPage = builtPages();

const inboxOf = (page: Page) => page.getByRole("dialog", { name: "Inbox" });
/**
 * The labels in the order of the tiles, so a comparison checks the order as well as which rooms
 * are there.
 */
const tilesOf = (page: Page) =>
  inboxOf(page)
    .getByRole("listitem")
    .evaluateAll((tiles) => tiles.map((tile) => tile.getAttribute("aria-label")));
/**
 * Gives the label of the list item around the focus and that of the focused element itself, such
 * as "Town choir" and "Mark as read".
 */
const focused = (page: Page) =>
  page.evaluate(() => {
    const { activeElement } = document;
    return [activeElement?.closest("li"), activeElement].map((element) => element?.getAttribute("aria-label"));
  });

test("a room that is marked as read goes at once, and comes back where the core refuses or something new has come", async () => {
  let unread: readonly UnreadRoom[] = [
    { room: rooms.harvest, latest: messageLine(people.priya, "Who brings plates?") },
    { room: conversations.jonas },
    { room: rooms.choir },
  ];
  const core = livelyAccount();
  // Replaces the whole list and sends it as one Reset, so that `unread` and what the page was told
  // stay the same.
  const tell = (rooms: readonly UnreadRoom[]): void => {
    unread = rooms;
    core.starts("inboxUnread", [{ kind: "Reset", values: rooms }]);
  };
  const read = (roomIds: readonly string[]): void => tell(unread.filter(({ room }) => !roomIds.includes(room.roomId)));
  tell(unread);
  // A marking that succeeds also takes its rooms out of the list, so the page hears of it from
  // both sides.
  core.answers("markRead", (roomId) => read([roomId])).answers("markAllRead", read);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Inbox" }).waitFor();
  // One modifier too many is another key, so the card has to stay closed. The button was waited
  // for first, so that the page is there to hear the press.
  await page.keyboard.press("Control+Shift+I");
  expect(await inboxOf(page).count()).toBe(0);
  await page.keyboard.press("Control+i");
  await expect.poll(() => tilesOf(page)).toEqual(["harvest-party", "Jonas Weber", "Town choir"]);

  // The answer is held back from here on, so the tile is seen to go before the core has said
  // anything.
  const marking = core.holds("markRead");
  await inboxOf(page)
    .getByRole("listitem", { name: "Jonas Weber" })
    .getByRole("button", { name: "Mark as read" })
    .focus();
  await page.keyboard.press("Enter");
  await expect.poll(() => tilesOf(page)).toEqual(["harvest-party", "Town choir"]);
  expect(await focused(page), "the keyboard goes on with the next room").toEqual(["Town choir", "Mark as read"]);
  // The refusal has to bring Jonas Weber back to the middle, where the room stood before.
  (await marking).refuse("Network");
  await page.getByText("The room could not be marked as read.").waitFor();
  expect(await tilesOf(page)).toEqual(["harvest-party", "Jonas Weber", "Town choir"]);

  // Marks the topmost room, here harvest-party, with no need to focus its tile.
  await page.keyboard.press("Control+Shift+E");
  await expect.poll(() => tilesOf(page)).toEqual(["Jonas Weber", "Town choir"]);
  await page.getByRole("button", { name: "Mark All as Read" }).click();
  await page.getByText("You're all caught up!").waitFor();
  // Just the two rooms that were still shown are sent, without harvest-party, which had been
  // marked before.
  expect(await core.asked("markAllRead")).toEqual([[conversations.jonas.roomId, rooms.choir.roomId]]);
  // This room was marked as read above. A new latest line has to bring it back all the same.
  tell([{ room: rooms.harvest, latest: messageLine(people.priya, "And who brings cups?") }]);
  await expect.poll(() => tilesOf(page)).toEqual(["harvest-party"]);

  // Counted before the Escape, so that a marking set off by that key would show as one more.
  const marked = core.sent("markRead").length;
  await page.keyboard.press("Escape");
  await inboxOf(page).waitFor({ state: "detached" });
  expect(core.sent("markRead").length, "the Escape is the card's alone").toBe(marked);
  await page.keyboard.press("Control+i");
  // What is drawn on the tile lets the press through to it.
  await inboxOf(page).getByText("And who brings cups?").click({ force: true });
  await inboxOf(page).waitFor({ state: "detached" });
  await page.getByRole("navigation").last().locator("[aria-current=page][aria-label=harvest-party]").waitFor();
});

test("what was said last in a room moves nothing as it comes", async () => {
  const core = livelyAccount();
  const unread: readonly UnreadRoom[] = [{ room: rooms.harvest }, { room: conversations.jonas }, { room: rooms.choir }];
  core.starts("inboxUnread", [{ kind: "Reset", values: unread }]);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Inbox" }).click();
  const tiles = inboxOf(page).getByRole("listitem");
  // Position and size of each tile as text, so that a shift as well as a growth would fail the
  // comparison.
  const places = () => tiles.evaluateAll((all) => all.map((tile) => JSON.stringify(tile.getBoundingClientRect())));
  await expect.poll(places).toHaveLength(3);
  // The focus is put on the middle tile, to see that it too survives the new list.
  await tiles.nth(1).getByRole("button", { name: "Mark as read" }).focus();
  const before = await places();
  // The same three rooms in the same order, now each with a line that was missing at first.
  const values = unread.map(({ room }) => ({ room, latest: messageLine(people.priya, "Who brings plates?") }));
  core.starts("inboxUnread", [{ kind: "Reset", values }]);
  await expect.poll(() => inboxOf(page).getByText("Who brings plates?").count()).toBe(3);
  expect([await places(), await focused(page)]).toEqual([before, ["Jonas Weber", "Mark as read"]]);
});

test("the inbox stays at its button as the window gets another width", async () => {
  const page = await openPage(livelyAccount());
  const button = page.getByRole("button", { name: "Inbox" });
  await button.click();
  const leftOf = async (part: typeof button): Promise<number> => (await part.boundingBox())?.x ?? Number.NaN;
  // The distance between the two left edges, which stays the same if the card follows its button.
  const apart = async (): Promise<number> => (await leftOf(inboxOf(page))) - (await leftOf(button));
  const before = await apart();
  for (const width of [1700, 1000]) {
    await page.setViewportSize({ width, height: 700 });
    await expect.poll(apart).toBe(before);
  }
});

test("mentions are read page by page, each once, and lead to their message", async () => {
  const place = { spaceId: spaces.garden.spaceId, spaceName: "Rooftop Garden", categoryName: "Growing" };
  const mention = (eventId: string, text: string) => ({
    ...{ eventId, room: rooms.seedlings, place, message: messageLine(people.kofi, text) },
  });
  // The first reading fails, so that the reconnecting below has something to read anew.
  const core = livelyAccount().refuses("inboxMentions", "Network");
  const page = await openPage(core);
  await page.getByRole("button", { name: "Inbox" }).click();
  await page.getByRole("tab", { name: "Mentions" }).click();
  await page.getByText("The mentions could not be loaded.").waitFor();
  core.answers("inboxMentions", { mentions: [mention("$a", "one")], nextFrom: "next" });
  reconnect(core);
  await page.getByText("The mentions could not be loaded.").waitFor({ state: "detached" });
  await page.getByRole("tab", { name: "Unread" }).click();
  // The click left the focus on the Unread tab; the arrow moves to Mentions and Enter shows it.
  // The mentions are mounted afresh by this and read their first page once more.
  for (const key of ["ArrowRight", "Enter"]) await page.keyboard.press(key);
  await page.getByText("Rooftop Garden › Growing").waitFor();
  core.refuses("inboxMentions", "Network");
  await page.getByRole("button", { name: "Load more" }).click();
  await page.getByText("The next mentions could not be loaded.").waitFor();
  // The page repeats "$a" with another text. The first one is kept, so the list reads "one", "two"
  // and not "one again".
  core.answers("inboxMentions", { mentions: [mention("$b", "two"), mention("$a", "one again")] });
  await page.getByRole("button", { name: "Load more" }).click();
  const texts = () => inboxOf(page).getByRole("listitem").locator("p").allTextContents();
  await expect.poll(texts).toEqual(["one", "two"]);
  // Three readings of the first page: the refused one, the one after reconnecting and the one
  // after changing tabs. Then "next" twice, because the refused page is asked for again from the
  // same place.
  expect(core.sent("inboxMentions")).toEqual([[], [], [], ["next"], ["next"]]);
  expect(await page.getByRole("button", { name: "Load more" }).count()).toBe(0);

  const removing = core.holds("removeMention");
  await page.getByRole("button", { name: "Remove" }).first().click();
  await expect.poll(texts).toEqual(["two"]);
  (await removing).refuse("Network");
  await page.getByText("The mention could not be removed.").waitFor();
  expect(await texts()).toEqual(["one", "two"]);
  // Both mentions stand in the same room, yet only the top one leaves the list when that room is
  // marked.
  await page.keyboard.press("Control+Shift+E");
  await expect.poll(texts).toEqual(["two"]);
  await expect.poll(() => core.sent("markRead")).toContainEqual([rooms.seedlings.roomId]);

  // The timeline answers with the message only when asked around "$b", so finding "two" shows that
  // the jump carried the right event.
  core.starts("timeline", (_, around) =>
    around === "$b" ? [{ kind: "Reset", values: [message(people.kofi, "two", { eventId: "$b" })] }] : undefined,
  );
  await inboxOf(page).getByRole("listitem").click();
  await inboxOf(page).waitFor({ state: "detached" });
  await page.getByRole("list", { name: "Messages in seedlings" }).getByText("two").waitFor();
});
