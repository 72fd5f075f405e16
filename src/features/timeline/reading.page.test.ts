/*
 * Checks how a message list treats its reader: where a room opens, what happens to their place
 * when rows change, when messages count as read, and how jumps lead to older messages and back.
 * Each test opens a page on a scripted core, whose timeline it fills with list diffs, and many
 * measure a row in pixels before and after a change. Calls to the core are compared too, often
 * after the page has settled, so that one call too many would have shown. Helpers at the top build
 * the rows, find the list and scroll it.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import type { RoomUnread } from "../../shared/core-port/rooms.ts";
import type { ListDiff } from "../../shared/list-diff.ts";
import { builtPages } from "../../testing/built-page.ts";
import { textBlock } from "../../testing/messages.ts";
import { message, messageLine, row } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";
import { focusedName, leadsTo, settled, spokenOn } from "../../testing/test-browser.ts";

const open = builtPages();
const { priya, mara } = people;

const reset = (values: readonly MessageItem[]): ListDiff<MessageItem>[] => [{ kind: "Reset", values }];
/**
 * The texts count from 1 and the rows from 0, so row 3 of messages(60) says "Message 4 of 60".
 */
const messages = (count: number, name = "Message"): MessageItem[] =>
  Array.from({ length: count }, (_, index) => message(priya, `${name} ${index + 1} of ${count}`));

/** The account with one room open on these rows. */
const roomOf = (rows: readonly MessageItem[]): ScriptedCore => livelyAccount().starts("timeline", reset(rows));

/** What the core tells of messages that wait from one of them on. */
const waitingFrom = (first: MessageItem | undefined, count: number): RoomUnread => ({
  start: { eventId: first?.eventId ?? "$unread", timestampMs: Date.now(), count },
});

const list = (page: Page): Locator => page.getByRole("list", { name: "Messages in seedlings" });
/**
 * The list itself doesn't scroll, the element round it does, so positions and wheel turns go by
 * this one.
 */
const scroller = (page: Page): Locator => page.locator("[data-bar]", { has: list(page) });
/**
 * Gives 0 at the very end. The tests allow about 1, since scrollTop can be a fraction while the
 * two heights are whole numbers.
 */
const fromEnd = (page: Page): Promise<number> =>
  scroller(page).evaluate((area) => area.scrollHeight - area.clientHeight - area.scrollTop);
/** How far below the list's top edge a text stands. */
async function topOf(page: Page, text: string | Locator): Promise<number> {
  const item = typeof text === "string" ? page.getByText(text, { exact: true }) : text;
  // Both boxes are relative to the window, so their difference is the place within the list,
  // whatever stands above it.
  const [area, found] = await Promise.all([scroller(page).boundingBox(), item.boundingBox()]);
  return Math.round((found?.y ?? Number.NaN) - (area?.y ?? Number.NaN));
}
/** Scrolls by wheel, as far as the list goes, until it has come to rest. */
const scrollBy = async (page: Page, pixels: number): Promise<void> => {
  const area = scroller(page);
  await area.hover();
  // The listeners must be in place before the wheel turns. The promise is wrapped in an object
  // because evaluateHandle would wait for a bare one, and the wheel would then never be turned.
  const rest = await area.evaluateHandle((element) => ({
    came: new Promise<void>((came) => {
      // Listens for the end of scrolling from the wheel event on, so that the end of an earlier
      // movement isn't taken for this one.
      const wheeled = (): void => element.addEventListener("scrollend", () => came(), { once: true });
      element.addEventListener("wheel", wheeled, { once: true, passive: true });
    }),
  }));
  await page.mouse.wheel(0, pixels);
  // The list has to have room in the wanted direction: without any movement no scrollend comes,
  // and the call would go on waiting.
  await rest.evaluate(({ came }) => came);
};

test("a room opens at its first unread message, under the bar that counts them, and marks what was read", async () => {
  const rows = [...messages(40, "Old"), row("ReadMarker"), ...messages(40, "New")];
  // Rows 0 to 39 are old and row 40 is the marker, so row 41 is the first new message.
  const first = rows[41] as MessageItem;
  const core = roomOf(rows)
    .starts("roomUnread", { start: { eventId: first.eventId as string, timestampMs: Date.now(), count: 40 } })
    .refuses("markRead", "Network");
  const page = await open(core);
  const marker = page.getByRole("separator", { name: "New messages" });
  await marker.waitFor();
  // The room opens at the marker, a little below the top edge, and not at its end 40 messages
  // further down.
  expect(await topOf(page, marker)).toBe(24);

  const bar = page.getByRole("region", { name: "New messages" });
  await bar.getByRole("button", { name: /^40 new messages since \d\d:\d\d$/ }).waitFor();
  // The newest message lies below the view, so the core hasn't been told that it was seen.
  expect(core.sent("newestSeen")).toEqual([]);

  await bar.getByRole("button", { name: "Mark As Read" }).click();
  await core.asked("markRead");
  // The first request is refused, and the bar must stay, since the messages are still unread.
  await bar.waitFor();

  core.answers("markRead", undefined);
  // Escape does the same as the button. This second request is taken, and now the bar goes.
  await page.keyboard.press("Escape");
  await core.asked("markRead", 2);
  await bar.waitFor({ state: "detached" });

  await scrollBy(page, 10_000);
  // More than the list can scroll, so it ends at the newest message, whose id is then reported
  // together with the room.
  expect(await core.asked("newestSeen")).toEqual([{ roomId: rooms.seedlings.roomId }, rows.at(-1)?.itemId]);
});

test("nothing counts as read before its reader can see how much waits", async () => {
  const rows = messages(5);
  // The core hasn't said yet how much is unread, which is not the same as saying that nothing is.
  const core = roomOf(rows).starts("roomUnread", () => undefined);
  const page = await open(core);
  await page.getByText("Message 5 of 5").waitFor();
  await settled(page);
  // The newest message is on the screen, but it isn't reported while the unread count is unknown.
  expect(core.sent("newestSeen")).toEqual([]);
  // Counts 60 although 5 rows are loaded, from an event that isn't among them. With the count on
  // the screen the report goes out.
  core.feeds("roomUnread", waitingFrom(undefined, 60));
  await page.getByRole("button", { name: /^60 new messages since/ }).waitFor();
  // The arguments are the timeline and the item, so position 1 is the id of the last row.
  expect((await core.asked("newestSeen")).at(1)).toBe(rows.at(-1)?.itemId);
});

test("older messages come in above without moving those on screen, and a failed page waits for the next scroll", async () => {
  const day = row("DateDivider", { timestampMs: Date.UTC(2026, 0, 5) });
  // The first message opens the group and the others continue it. The day's line is row 0, so the
  // messages begin at row 1.
  const rows = messages(60).map((item, index) => ({ ...item, continuesGroup: index > 0 }));
  const core = roomOf([day, ...rows]);
  // Keeps the request for older messages open until the test refuses it, so that the loading
  // status can be seen first.
  const failing = core.holds("paginateBackwards");
  const page = await open(core);
  await page.getByText("Message 60 of 60").waitFor();
  await scrollBy(page, -100_000);
  const loading = page.getByRole("status", { name: "Loading older messages" });
  await loading.waitFor();
  (await failing).refuse("Network");
  await loading.waitFor({ state: "detached" });
  await settled(page);
  // The reader is still at the top after the failure. Asking again by itself would repeat the
  // failure over and over, so it takes another scroll.
  expect(core.sent("paginateBackwards").length).toBe(1);

  const paging = core.holds("paginateBackwards");
  // At the very top the wheel moves nothing.
  await scroller(page).hover();
  await page.mouse.wheel(0, -50);
  const { answer } = await paging;
  const before = await topOf(page, "Message 8 of 60");
  await loading.waitFor();
  // The status that older messages are loading must not push the rows down either.
  expect(await topOf(page, "Message 8 of 60")).toBe(before);
  // The day's line goes over the new rows, and the oldest message goes on their group.
  core.feeds("timeline", [
    ...messages(20, "Older").map((value, index) => ({ kind: "Insert" as const, index: index + 1, value })),
    { kind: "Set", index: 21, value: { ...rows[0], continuesGroup: true } as MessageItem },
  ]);
  // The 20 older rows went in at 1 to 20, so the former first message stands at 21, where it was
  // changed to continue their group. The rows are in before the request is answered.
  answer(true);
  await page.getByText("Older 20 of 20").waitFor();
  await loading.waitFor({ state: "detached" });
  expect(await topOf(page, "Message 8 of 60")).toBe(before);
});

test("the list follows its end, and leaves a reader above it in their place, whatever changes round it", async () => {
  const rows = messages(60);
  const core = roomOf(rows);
  const page = await open(core);
  await page.getByText("Message 60 of 60").waitFor();
  // Twenty pixels above the end still count as being there, so the list goes on following what
  // comes.
  await scrollBy(page, -20);
  core.feeds("timeline", [{ kind: "PushBack", value: message(priya, "Just now") }]);
  await page.getByText("Just now").waitFor();
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);

  await scrollBy(page, -900);
  const before = await topOf(page, "Message 40 of 60");
  // One change below the reader and one above: row 3 grows to five lines, and the list has to make
  // up for that height to hold message 40 still.
  core.feeds("timeline", [
    { kind: "PushBack", value: message(priya, "Below the view") },
    { kind: "Set", index: 3, value: { ...(rows[3] as MessageItem), body: "Much\nlonger\nthan\nit\nwas", rich: [] } },
  ]);
  await page.getByText("Below the view").waitFor();
  expect(await topOf(page, "Message 40 of 60")).toBe(before);

  // Something above grows by itself, as a picture does once it has loaded.
  await list(page)
    .locator("li")
    .nth(2)
    .evaluate((item) => {
      // Grows the row through its style, without a diff that would announce it.
      item.style.paddingBottom = "300px";
    });
  // Nothing new appears on the page that could be waited for, hence a fixed time.
  await page.waitForTimeout(300);
  expect(await topOf(page, "Message 40 of 60")).toBe(before);

  // The reader's own message leads to the end, even from further up, where the message of somebody
  // else did not.
  core.feeds("timeline", [{ kind: "PushBack", value: message(mara, "Mine", { isOwn: true, isLocalEcho: true }) }]);
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);
});

test("a window of another width leaves the reader of a long message at their line", async () => {
  // One message holds the numbers 10000 to 12999 in order, so a number read off the screen tells
  // how far into the text the reader is.
  const numbers = Array.from({ length: 3000 }, (_, index) => `${10_000 + index}`);
  const page = await open(roomOf([...messages(20), message(priya, numbers.join(" "))]));
  await page.getByText(numbers[0] as string).waitFor();
  await scrollBy(page, -2000);
  const firstInView = (): Promise<number> =>
    scroller(page).evaluate((area) => {
      const { left, top } = area.getBoundingClientRect();
      // Asks for the text position just inside the top left corner of the list, which is the line
      // being read.
      const caret = document.caretPositionFromPoint(left + 120, top + 16);
      // Begins four characters before the caret, so that a number which it splits is read whole.
      // In "10233 10234" at offset 8 the slice is "3 10234", and the first run of five digits is
      // 10234.
      return Number(/\d{5}/.exec(caret?.offsetNode.textContent?.slice(Math.max(0, caret.offset - 4)) ?? "")?.[0]);
    });
  const before = await firstInView();
  // Whoever reads the layout by then has the engine cut the list short first.
  await page.evaluate(() => window.addEventListener("resize", () => document.body.getBoundingClientRect()));
  // Narrower and wider in turn, each compared with the place at the start, so that small shifts
  // would add up and show.
  for (const width of [1000, 1700, 1280]) {
    await page.setViewportSize({ width, height: 720 });
    await settled(page);
    // Two lines or so.
    expect(Math.abs((await firstInView()) - before), `${width}`).toBeLessThan(30);
  }
});

test("the list carries nobody away from the message that they are editing, and goes back to its end afterwards", async () => {
  const own = message(mara, "Mine", { isOwn: true, canEdit: true });
  const core = roomOf([...messages(60), own]).answers("editTextOf", "Mine");
  const page = await open(core);
  await page.getByRole("listitem", { name: /Mine/ }).hover();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  const box = page.getByRole("textbox", { name: "Edit message" });
  await box.waitFor();
  // Fed one at a time, so that each message gives the list an occasion to run down to its end.
  for (const value of messages(40, "Crowd")) core.feeds("timeline", [{ kind: "PushBack", value }]);
  await page.getByText("Crowd 40 of 40").waitFor({ state: "attached" });
  const top = await topOf(page, box);
  // The box is still below the top edge after 40 messages have come, and typing must not move it
  // either.
  expect(top).toBeGreaterThan(0);
  await page.keyboard.type("!");
  expect(await topOf(page, box)).toBe(top);
  // Leaving the edit lets the list follow again, and it makes up for what came meanwhile.
  await page.keyboard.press("Escape");
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);
});

test("what came while the reader was away is shown from its beginning, as at an opening", async () => {
  const core = roomOf(messages(60));
  const page = await open(core);
  // Waits until the room counts as read to its end, so that what follows is clearly new.
  await core.asked("newestSeen");
  const missed = [row("ReadMarker"), ...messages(40, "Missed")];
  // The missed messages come as one batch behind a marker, unlike talk that arrives message by
  // message and that the list would follow down.
  core.feeds("timeline", [{ kind: "Append", values: missed }]);
  core.feeds("roomUnread", waitingFrom(missed[1], 40));
  const marker = page.getByRole("separator", { name: "New messages" });
  await marker.waitFor();
  expect(await topOf(page, marker)).toBe(24);
  const bar = page.getByRole("region", { name: "New messages" });
  await bar.getByRole("button", { name: /^40 new messages since/ }).waitFor();
  // Still the report from the opening: the newest of the missed messages hasn't been in view yet.
  expect(core.sent("newestSeen").length).toBe(1);
  await scrollBy(page, 10_000);
  await bar.waitFor({ state: "detached" });
  // The second report names the last missed message, once the reader has scrolled down to it.
  expect((await core.asked("newestSeen", 2)).at(1)).toBe(missed.at(-1)?.itemId);
});

test("whoever is led over a gap to the newest messages is told of those that lie in it", async () => {
  const before = messages(60);
  const core = roomOf(before);
  const page = await open(core);
  await core.asked("newestSeen");
  // They wrote while the network was away.
  const waiting = message(mara, "Still there?", { isOwn: true, isLocalEcho: true, sendState: "Sending" });
  core.feeds("timeline", [{ kind: "PushBack", value: waiting }]);
  await page.getByText("Still there?").waitFor();
  // The Hidden row at the end stands for the gap in these tests: the room goes on, but what
  // follows isn't loaded.
  core.feeds("timeline", reset([...before, row("Hidden")]));
  core.feeds("roomUnread", { start: { eventId: "$far", timestampMs: Date.now(), count: 3000 } });
  // Being at the end before the gap is reported as well. The test then plays the core's part and
  // hands over the newest rows.
  await core.asked("newestSeen", 2);
  // None of the 60 earlier rows is left, just 50 new ones and the message still on its way, while
  // the core counts 3000 unread.
  core.feeds("timeline", reset([...messages(50, "New"), waiting]));
  await page.getByText("New 50 of 50").waitFor();
  await settled(page);
  await page.getByRole("button", { name: /^3000 new messages since/ }).waitFor();
  // The reader stays at the newest messages. The bar is what tells them of those in between.
  expect(await fromEnd(page)).toBeLessThanOrEqual(1);
});

test("behind a gap a reader further up keeps their place and reads on, page by page", async () => {
  const core = roomOf(messages(60));
  const page = await open(core);
  await page.getByText("Message 60 of 60").waitFor();
  await core.asked("newestSeen");
  // Goes well above the end, so that the gap must not draw this reader along.
  await scrollBy(page, -900);
  const before = await topOf(page, "Message 40 of 60");
  core.feeds("timeline", [{ kind: "PushBack", value: row("Hidden") }]);
  await page.waitForTimeout(200);
  expect(await topOf(page, "Message 40 of 60")).toBe(before);
  // Nothing more is reported and no page is asked for while the reader is away from the end.
  expect([core.sent("newestSeen").length, core.sent("paginateForwards")]).toEqual([1, []]);

  const paging = core.holds("paginateForwards");
  // Comes back 700 of the 900 pixels, which is near enough to the end to ask for the next page.
  await scrollBy(page, 700);
  const { answer } = await paging;
  const reading = await topOf(page, "Message 55 of 60");
  // The rows go in at 60 to 99, before the Hidden row, which moves from 60 to 100. The gap is
  // therefore still there after this page.
  core.feeds(
    "timeline",
    messages(40, "Missed").map((value, index) => ({ kind: "Insert" as const, index: index + 60, value })),
  );
  answer(false);
  await page.getByText("Missed 40 of 40").waitFor();
  // The page was added below, so the line being read has to stay where it is.
  expect(await topOf(page, "Message 55 of 60")).toBe(reading);
  await page.getByRole("region", { name: "Older messages" }).waitFor();
  // What was just loaded lies below the view, so it isn't reported as seen.
  expect(core.sent("newestSeen").length).toBe(1);
  expect(await page.getByRole("region", { name: "New messages" }).count(), "none has just come").toBe(0);
});

test("at the end of a room that goes on behind a gap the core hears of the reader, also in a window behind others", async () => {
  const core = roomOf(messages(60));
  const page = await open(core);
  await core.asked("newestSeen");
  // Makes the page believe that its window lies behind others, both when it asks for the focus and
  // when it listens for the blur.
  await page.evaluate(() => {
    document.hasFocus = () => false;
    window.dispatchEvent(new Event("blur"));
  });
  core.feeds("timeline", [{ kind: "PushBack", value: message(priya, "Not looked at") }]);
  await page.getByText("Not looked at").waitFor();
  await settled(page);
  // The message stands at the end of the list, but without the focus it doesn't count as seen.
  expect(core.sent("newestSeen").length).toBe(1);
  // A gap is reported even without the focus. The newest rows, which the test feeds next, then
  // bring the list to its end.
  core.feeds("timeline", [{ kind: "PushBack", value: row("Hidden") }]);
  await core.asked("newestSeen", 2);
  core.feeds("timeline", reset(messages(50, "New")));
  await page.getByText("New 50 of 50").waitFor();
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);
});

test("a message that could not be sent keeps neither its reader nor the core from hearing of those that come after it", async () => {
  // A message that failed to go out keeps its place at the end, with later ones inserted before
  // it. The last row is therefore not the newest message from others.
  const unsent = message(mara, "Mine", { isOwn: true, isLocalEcho: true, sendState: "Failed" });
  const core = roomOf([...messages(60), unsent]);
  const page = await open(core);
  await core.asked("newestSeen");
  const comes = (words: string, index: number): void =>
    core.feeds("timeline", [{ kind: "Insert", index, value: message(priya, words) }]);
  // Goes in at 60 and pushes the unsent message to 61, which is why the next one goes in at 61.
  comes("Seen at once", 60);
  // Reported at once, although the unsent message still stands below it.
  await core.asked("newestSeen", 2);

  await scrollBy(page, -900);
  const before = await topOf(page, "Message 40 of 60");
  comes("Not seen", 61);
  core.feeds("roomUnread", waitingFrom(unsent, 1));
  await page.getByRole("button", { name: /^1 new message since/ }).waitFor();
  expect(await topOf(page, "Message 40 of 60")).toBe(before);
  await settled(page);
  // The reader was further up when the second message came, so it isn't reported.
  expect(core.sent("newestSeen").length).toBe(2);
});

test("a room that was left in its middle opens there again, once", async () => {
  const core = roomOf(messages(80));
  const page = await open(core);
  await page.getByText("Message 80 of 80").waitFor();
  await scrollBy(page, -1200);
  // Measured on a message well above the end, since a room that had forgotten its place would open
  // at the newest one.
  const before = await topOf(page, "Message 50 of 80");
  const room = (name: string) => page.getByRole("button", { name }).first();
  await room("welcome").click();
  await page.getByRole("list", { name: "Messages in welcome" }).waitFor();
  await room("seedlings").click();
  await list(page).waitFor();
  // Read once, without polling: the place has to be right as soon as the list is there.
  expect(await topOf(page, "Message 50 of 80")).toBe(before);
});

test("whoever answers somebody in between finds the channel at its newest message again", async () => {
  // Message n repeats a word n times, so the rows have many heights and wrap differently when the
  // column changes its width.
  const rows = Array.from({ length: 60 }, (_, count) => message(priya, `${"word ".repeat(count)}and ${count}.`));
  const page = await open(roomOf(rows));
  await page.getByText("and 59.").waitFor();
  // The profile beside a conversation is wider than the member list. From the second time on both rooms show at once.
  for (let visits = 0; visits < 2; visits += 1) {
    await page.getByRole("button", { name: "Jonas Weber" }).first().click();
    // The list has to be gone before the way back, or the next wait would be met by the old one.
    await list(page).waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Rooftop Garden" }).first().click();
    await list(page).waitFor();
    expect(await fromEnd(page)).toBeLessThanOrEqual(1);
  }
});

test("a room that was joined again opens at what is new there, not where it was left before", async () => {
  const before = messages(80);
  const core = roomOf(before);
  const page = await open(core);
  await page.getByText("Message 80 of 80").waitFor();
  await scrollBy(page, -1200);
  const room = (name: string) => page.getByRole("button", { name }).first();
  await room("welcome").click();
  await page.getByRole("list", { name: "Messages in welcome" }).waitFor();
  const system = { kind: "Joined", member: "Mara Lind" } as const;
  // Dated a moment ahead of now, so the joining is later than the visit in which the place was
  // left.
  const joined = row("System", { system, isOwn: true, timestampMs: Date.now() + 1 });
  // Changes what the room gives when it is opened the next time. The old rows are still there, so
  // the remembered place could be found, but it must give way to the marker.
  core.starts("timeline", reset([...before, joined, row("ReadMarker"), ...messages(40, "Since")]));
  await room("seedlings").click();
  const marker = page.getByRole("separator", { name: "New messages" });
  await marker.waitFor();
  // The marker is at its opening position, so the room opened at what is new and not at message 50
  // or thereabouts.
  await expect.poll(() => topOf(page, marker)).toBe(24);
});

// The value back decides which row lies on the top edge when the room is left. The value elsewhere
// holds the rows of the room visited in between, where undefined means that it doesn't open.
test.each([
  { at: "a message", back: -100, elsewhere: messages(3) },
  { at: "a day's line", back: 5, elsewhere: messages(3) },
  { at: "a message for a room that has not opened yet", back: -100, elsewhere: undefined },
])("a room that was left further back than it opens, at $at, shows that place and nothing else", async (left) => {
  const said = messages(150);
  // The day's line is row 60, right before message 61, which serves as the fixed point for
  // measuring.
  const all = [...said.slice(0, 60), row("DateDivider", { timestampMs: Date.UTC(2026, 0, 5) }), ...said.slice(60)];
  const around = said[60] as MessageItem;
  let first = true;
  // Gives one of three things: the other room's rows, a window of rows 20 to 109 when asked for an
  // event, or the live end. The window leaves out message 150, which tells the two apart later.
  const core = livelyAccount().starts("timeline", ({ roomId }, eventId) => {
    if (roomId !== rooms.seedlings.roomId) return left.elsewhere && reset(left.elsewhere);
    if (eventId !== undefined) return reset(all.slice(20, 110));
    // The first opening has all 151 rows, later ones the last 50, which are messages 101 to 150.
    // The place that was left isn't among those, so the list has to ask for the rows round it.
    const rows = first ? all : all.slice(-50);
    first = false;
    return reset(rows);
  });
  const page = await open(core);
  await page.getByText("Message 150 of 150").waitFor();
  await page.getByText(around.body, { exact: true }).scrollIntoViewIfNeeded();
  const line = page.getByRole("separator").first();
  // After this the day's line stands at minus back: 100 pixels below the top edge for -100, so a
  // message lies on the edge, or 5 above it for 5, so the line itself does.
  await scrollBy(page, (await topOf(page, line)) + left.back);
  const before = await topOf(page, around.body);
  const room = (name: string) => page.getByRole("button", { name }).first();
  await room("welcome").click();
  // Waits for the request and not for rows, since in one of the cases the other room shows none.
  await core.followed("timeline", { roomId: rooms.welcome.roomId });
  if (left.elsewhere) await page.getByRole("list", { name: "Messages in welcome" }).waitFor();
  await room("seedlings").click();
  await page.getByRole("region", { name: "Older messages" }).waitFor();
  // Message 150 is missing from the window, so its absence shows that the live end isn't what is
  // on the screen.
  await page.getByText("Message 150 of 150").waitFor({ state: "detached" });
  expect(await topOf(page, around.body)).toBe(before);
});

test("a quoted message that is not loaded is shown with those round it, and the way back leads to the present", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  const live = [...messages(30), reply];
  // The quoted message is row 30 of 61 here and doesn't occur among the live rows, so the jump has
  // to open another timeline.
  const past = [...messages(30, "Past"), message(priya, "Far away", { eventId: "$far" }), ...messages(30, "Later")];
  const core = livelyAccount().starts("timeline", (_, around) => reset(around === "$far" ? past : live));
  // The answer false keeps the list in the past when it reaches the end of these rows.
  core.answers("paginateForwards", false);
  const page = await open(core);
  const jump = page.getByRole("button", { name: "Jump to the message of Jonas Weber" });
  await leadsTo(page, "Far away", () => jump.press("Enter"));
  const item = page.getByRole("listitem", { name: /Far away/ });
  // The jump was made by key, so the focus moves on to the message. The button that had it is gone
  // with its row.
  await item.and(page.locator(":focus")).waitFor();
  const { height = 0 } = (await scroller(page).boundingBox()) ?? {};
  // The top of the message stands near the middle of the view, which leaves rows to read on both
  // sides.
  expect(Math.abs((await topOf(page, item)) - height / 2)).toBeLessThan(60);

  await page
    .getByRole("region", { name: "Older messages" })
    .getByRole("button", { name: "Jump to Present" })
    .press("Enter");
  await page.getByText("As I said").waitFor();
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);
  await page.getByRole("region", { name: "Older messages" }).waitFor({ state: "detached" });
  // The button that led back disappears with its bar, so the keyboard goes to the box.
  await page.getByRole("textbox", { name: "Message #seedlings" }).and(page.locator(":focus")).waitFor();

  // So does a message that the reader writes.
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  await item.waitFor();
  core.answers("sendMarkdown", { kind: "Sent" });
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.type("True");
  await page.keyboard.press("Enter");
  await page.getByText("As I said").waitFor();
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);

  // And reading on, down to the newest message.
  core.answers("paginateForwards", true);
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  await item.waitFor();
  // Further than the rows go, so the reader reaches their end. With true as the answer, the list
  // now passes over to the live timeline.
  await scrollBy(page, 20_000);
  await page.getByText("As I said").waitFor();
  // A live timeline is followed without an event id, a window round a message with one.
  expect(core.follows("timeline").at(-1)?.[1], "the live timeline").toBeUndefined();
});

test("a message or file that goes out late leads nobody away from the message that they look at by then", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  const past = [message(priya, "Far away", { eventId: "$far" })];
  const core = livelyAccount().starts("timeline", (_, around) => reset(around === "$far" ? past : [reply]));
  const page = await open(core);
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  // Both stay unanswered until the reader has moved on to the older message.
  const [text, files] = [core.holds("sendMarkdown"), core.holds("sendFiles")];
  await page.keyboard.type("True");
  await page.keyboard.press("Enter");
  await page
    .locator("input[type=file]")
    .setInputFiles([{ name: "a.txt", mimeType: "text/plain", buffer: Buffer.from("a") }]);
  const file = page.getByRole("list", { name: "Files to send" }).getByRole("listitem");
  await file.waitFor();
  await page.keyboard.press("Enter");
  const late = [await text, await files] as const;
  await page.keyboard.type("And more");
  await page.keyboard.press("Enter");
  // Awaited further down, after the first two sends have been answered.
  const more = core.holds("sendMarkdown");
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  await page.getByText("Far away").waitFor();
  // The reader is at the older message by now. A text or a file that has gone out would otherwise
  // lead back to the present, as writing there does.
  for (const { answer } of late) answer({ kind: "Sent" });
  await file.waitFor({ state: "detached" });
  (await more).answer({ kind: "Sent" });
  await settled(page);
  // The list still follows the window round the older message.
  expect(core.follows("timeline").at(-1)?.[1]).toBe("$far");
});

test("whoever writes in a thread is not led back to an older reply that comes late", async () => {
  const root = message(priya, "Root", { thread: { replyCount: 80, hasUnread: false } });
  const key = { roomId: rooms.seedlings.roomId, threadRootId: root.eventId as string };
  // The thread opens with 30 replies. The mention points to "Older 6 of 60", which is not among
  // them, so the jump has to page back and is held up there.
  const older = messages(60, "Older");
  const core = livelyAccount()
    .starts("timeline", ({ threadRootId }) => reset(threadRootId ? messages(30, "Reply") : [root]))
    .answers("threadRoot", messageLine(priya, "Root"))
    .answers("sendMarkdown", { kind: "Sent" })
    .answers("inboxMentions", {
      mentions: [
        {
          eventId: older[5]?.eventId as string,
          room: rooms.seedlings,
          message: messageLine(priya, "you", { threadRootId: key.threadRootId }),
        },
      ],
    });
  // Held for the thread's key, so that requests of the room's own timeline don't meet it.
  const paging = core.holds("paginateBackwards", key);
  const page = await open(core);
  await page.getByRole("button", { name: "Inbox" }).click();
  await page.getByRole("tab", { name: "Mentions" }).click();
  await page.getByRole("button", { name: "Jump" }).click();
  const { answer } = await paging;
  // The reader begins to write while the jump is still waiting for its page.
  await page.getByRole("textbox", { name: "Message Root" }).click();
  await page.keyboard.type("True");
  await page.keyboard.press("Enter");
  const own = message(mara, "True", { isOwn: true, isLocalEcho: true, sendState: "Sending" });
  core.feeds("timeline", [{ kind: "PushBack", value: own }], key);
  await page.getByText("True", { exact: true }).waitFor();
  const inserted = older.map((value, index) => ({ kind: "Insert" as const, index, value }));
  // Now the reply that the jump was waiting for arrives, after the reader's own message has taken
  // its place.
  core.feeds("timeline", inserted, key);
  answer(true);
  await page.getByText("Older 6 of 60").waitFor();
  // Gives a jump that comes late the time to happen. No event would tell that it didn't.
  await page.waitForTimeout(200);
  expect(await page.locator("[data-jump]").count()).toBe(0);
});

test("whoever has read a room to its end and comes back from an older message finds nothing new there", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  // These 30 stand in the window and in the live rows, which begin with them. The 40 after them
  // are found in the live rows alone.
  const between = messages(30, "Between");
  const live = [...between, ...messages(40, "Read"), reply];
  const past = [message(priya, "Far away", { eventId: "$far" }), ...between];
  const core = livelyAccount().starts("timeline", (_, around) => reset(around === "$far" ? past : live));
  core.answers("paginateForwards", false);
  const page = await open(core);
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  await page.getByRole("listitem", { name: /Far away/ }).waitFor();
  await page.getByRole("button", { name: "Jump to Present" }).click();
  await page.getByText("As I said").waitFor();
  await settled(page);
  // The live list has 41 rows that the window lacked, but the reader had seen them at the opening,
  // so they must not be counted as new.
  expect(await page.getByRole("region", { name: "New messages" }).count()).toBe(0);
});

test("whoever reads on from an older message to the newest finds every line where it was", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  const live = [...messages(40), reply];
  // The window holds the same rows as the live timeline with the quoted message before them, so
  // the lines can be compared across the change.
  const past = [message(priya, "Far away", { eventId: "$far" }), ...live];
  const core = livelyAccount().starts("timeline", (_, around) => reset(around === "$far" ? past : live));
  const page = await open(core);
  const jump = page.getByRole("button", { name: "Jump to the message of Jonas Weber" });
  await jump.click();
  await page.getByRole("listitem", { name: /Far away/ }).waitFor();
  // The live timeline stays without rows until the test feeds them, which leaves time to measure
  // before the change.
  core.starts("timeline", () => undefined);
  await scrollBy(page, 20_000);
  const before = await topOf(page, "As I said");
  // The row at the top drops out here. The lines below it must not move up by its height.
  core.feeds("timeline", reset(live));
  await page.getByRole("region", { name: "Older messages" }).waitFor({ state: "detached" });
  await settled(page);
  expect(await topOf(page, "As I said")).toBe(before);
  // Shows that the list is truly at the live end again and follows it.
  core.feeds("timeline", [{ kind: "PushBack", value: message(priya, "The next") }]);
  await page.getByText("The next").waitFor();
  expect(await fromEnd(page)).toBeLessThanOrEqual(1);
  const { height = 0 } = (await scroller(page).boundingBox()) ?? {};
  // The top of the newest message is less than 60 pixels above the lower edge, so no empty space
  // is left beneath it.
  expect(height - (await topOf(page, "The next"))).toBeLessThan(60);
});

test("a message among the newest that the reader was led to stays while older ones come in above", async () => {
  const quote = message(priya, "As I said", {
    replyEventId: "$reply",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  // A reply in a thread, which the live timeline doesn't show.
  const around = [...messages(4), message(priya, "In the thread", { eventId: "$reply" })];
  const core = livelyAccount().starts("timeline", (_, eventId) => reset(eventId ? around : [...messages(30), quote]));
  const page = await open(core);
  await page.getByText("As I said").waitFor();
  // Set before the jump, because the window has just five rows and asks for older ones at once.
  const older = core.holds("paginateBackwards");
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  const item = page.getByRole("listitem", { name: /In the thread/ });
  await item.waitFor();
  const { answer } = await older;
  // Comes as a whole new list and not as single insertions. The same five rows stand at its end,
  // now behind 30 others.
  core.feeds("timeline", reset([...messages(30, "Older"), ...around]));
  await page.getByText("Older 1 of 30").waitFor();
  answer(true);
  await settled(page);
  // The message is the last of its rows, but the list must not pass over to the live timeline,
  // which doesn't have it.
  expect(core.follows("timeline").at(-1)?.[1], "the timeline around it").toBe("$reply");
  const [row, bar] = [item, page.getByRole("region", { name: "Older messages" })].map((part) => part.boundingBox());
  // The row has to end before the bar begins. With the bar at 600 and a row 40 high, the row must
  // start above 560.
  expect((await row)?.y, "free of the bar").toBeLessThan(((await bar)?.y ?? 0) - ((await row)?.height ?? 0));
});

test("a jump by key whose rows come late leaves the keyboard to whoever writes by then", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  // The window round the message gives nothing at first, so the jump stays open until the rows are
  // fed.
  const core = livelyAccount().starts("timeline", (_, around) => (around ? undefined : reset([reply])));
  const page = await open(core);
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).press("Enter");
  await core.followed("timeline", { roomId: rooms.seedlings.roomId }, "$far");
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  // Takes the keyboard away from the jump before its rows are there.
  await box.click();
  await page.keyboard.type("Ve");
  core.feeds("timeline", reset([message(priya, "Far away", { eventId: "$far" }), ...messages(30)]));
  // The mark shows that the jump has arrived. The rest is typed after that, so a focus taken by
  // the message would lose these letters.
  await page.locator("[data-jump=Held]").waitFor();
  await page.keyboard.type("ry true");
  expect((await box.innerText()).trim()).toBe("Very true");
});

test("a jump waits for rows that come after an empty first batch", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  // An empty list is an answer too, but it doesn't show that the message is missing.
  const core = livelyAccount().starts("timeline", (_, around) => reset(around ? [] : [reply]));
  core.answers("paginateForwards", false);
  const page = await open(core);
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  // The empty rows have replaced the live ones by now, so the jump has met them before the real
  // ones come.
  await page.getByText("As I said").waitFor({ state: "detached" });
  core.feeds("timeline", reset([...messages(30), message(priya, "Far away", { eventId: "$far" })]));
  await page
    .getByRole("listitem", { name: /Far away/ })
    .and(page.locator("[data-jump=Held]"))
    .waitFor();
});

test("a jump whose rows lack the message says so, and leaves nobody in the past", async () => {
  const reply = message(priya, "As I said", {
    replyEventId: "$gone",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [] },
  });
  // Unlike an empty batch, these 30 rows settle the matter: the message isn't among them.
  const core = livelyAccount().starts("timeline", (_, around) => reset(around ? messages(30, "Past") : [reply]));
  const page = await open(core);
  await page.getByRole("button", { name: "Jump to the message of Jonas Weber" }).click();
  await page.getByText("The message could not be loaded.").waitFor();
  await page.getByText("As I said").waitFor();
  // After the failure the list follows the live timeline again and doesn't stay at the 30 older
  // rows.
  expect(core.follows("timeline").at(-1)?.[1], "the live timeline").toBeUndefined();
});

test("placeholders stand in for messages at once, but show only when those are long in coming", async () => {
  const core = livelyAccount().starts("timeline", () => undefined);
  const page = await open(core);
  const time = await page.context().newCDPSession(page);
  await time.send("Animation.enable");
  // Stops the animations through the browser's debugging protocol. The placeholders show by way of
  // one, so they stay hidden however slow the test runs.
  await time.send("Animation.setPlaybackRate", { playbackRate: 0 });
  await page.getByRole("button", { name: "welcome" }).first().click();
  await core.followed("timeline", { roomId: rooms.welcome.roomId });
  const placeholder = page.locator("[data-pulse]").first();
  // Attached is what can be asked here: they are in the page at once but not visible yet.
  await placeholder.waitFor({ state: "attached" });
  expect(await placeholder.isVisible()).toBe(false);
  // Lets the animation run on, and the placeholders show while the messages are still missing.
  await time.send("Animation.setPlaybackRate", { playbackRate: 1 });
  await placeholder.waitFor();
});

test("between two rooms the list is never empty: what was there stays, and a room left before shows at once", async () => {
  // Read whenever a timeline is opened. Once it is false, rooms give no rows until the test feeds
  // them.
  let answers = true;
  const core = livelyAccount().starts("timeline", ({ roomId }) =>
    answers ? reset(messages(60, roomId === rooms.welcome.roomId ? "Hello" : "Seed")) : undefined,
  );
  const page = await open(core);
  await page.getByText("Seed 60 of 60").waitFor();
  answers = false;
  const time = await page.context().newCDPSession(page);
  await time.send("Animation.enable");
  // With animations stopped, nothing can come in over the old rows by running its time.
  await time.send("Animation.setPlaybackRate", { playbackRate: 0 });
  const choose = (name: string) => page.getByRole("button", { name }).first().click();
  await choose("welcome");
  await core.followed("timeline", { roomId: rooms.welcome.roomId });
  // The other room has been asked for but has no rows yet, so those of the first one stay on the
  // screen.
  expect(await page.getByText("Seed 60 of 60").isVisible()).toBe(true);
  core.feeds("timeline", reset(messages(60, "Hello")));
  await page.getByText("Hello 60 of 60").waitFor();
  expect(await page.getByText("Seed 60 of 60").count()).toBe(0);

  await choose("seedlings");
  await core.followed("timeline", { roomId: rooms.seedlings.roomId });
  // The core hasn't given rows for this opening, so these are the ones kept from the first visit.
  await page.getByText("Seed 60 of 60").waitFor();
  // Rows that are shown from an earlier visit must not set off a request for older ones.
  expect(core.sent("paginateBackwards")).toEqual([]);
  // The fresh rows take over from the kept ones. The room was left at its end and is found at its
  // end again, with the marker in the list.
  core.feeds("timeline", reset([...messages(50, "Seed"), row("ReadMarker"), message(priya, "Said meanwhile")]));
  await page.getByRole("separator", { name: "New messages" }).waitFor();
  await expect.poll(() => fromEnd(page)).toBeLessThanOrEqual(1);
});

test("a timeline that fails says which kind it was, and opens again on request", async () => {
  const { seedlings, welcome } = rooms;
  const core = livelyAccount().starts("timeline", ({ roomId }) =>
    roomId === seedlings.roomId ? reset(messages(3)) : undefined,
  );
  const page = await open(core);
  await page.getByText("Message 3 of 3").waitFor();
  await page.getByRole("button", { name: "welcome" }).first().click();
  await core.followed("timeline", { roomId: welcome.roomId });
  // The room fails before it has given any row, while the messages of the room before may still be
  // standing there.
  core.ends("timeline", { kind: "Failed", message: "gone" });
  await page.getByText("This channel could not be opened.").waitFor();
  await page.getByRole("button", { name: "Try again" }).click();
  // Attached and not visible, since the placeholders hold back at first.
  await page.getByRole("status", { name: "Loading messages" }).waitFor({ state: "attached" });
  expect(await page.getByText("Message 3 of 3").count(), "messages of the room before").toBe(0);
  core.feeds("timeline", reset(messages(1)));
  await page.getByText("Message 1 of 1").waitFor();
});

test("a screen reader says what others write, not what is loaded above, and of the reader's own what is not sent", async () => {
  const rows = messages(30);
  const core = roomOf(rows);
  const page = await open(core);
  await page.getByText("Message 30 of 30").waitFor();
  const said = await spokenOn(page);
  const mine = message(mara, "Mine", { isOwn: true, isLocalEcho: true, sendState: "Sending" });
  // One row goes in above and one is the reader's own. Neither is to be spoken.
  core.feeds("timeline", [
    { kind: "PushFront", value: message(priya, "Long ago") },
    { kind: "PushBack", value: mine },
  ]);
  await page.getByText("Mine", { exact: true }).waitFor();
  // What comes while the reader's own message is on its way stands above it.
  core.feeds("timeline", [{ kind: "Insert", index: 31, value: message(priya, "Just now\nin two lines") }]);
  await page.getByText("Just now").waitFor();
  await expect.poll(said).toEqual([`${priya.displayName}: Just now\nin two lines`]);
  // The row put in front made the reader's message number 31, and the insertion before it made it
  // 32. Its failure is the one thing about it that is spoken.
  core.feeds("timeline", [{ kind: "Set", index: 32, value: { ...mine, sendState: "Failed" } }]);
  await expect.poll(said).toEqual([`${priya.displayName}: Just now\nin two lines`, "Not sent. Mine"]);
});

test("Page Up turns the messages also from the box, and the arrow keys go on from what is in view", async () => {
  const page = await open(roomOf(messages(200)));
  await page.getByText("Message 200 of 200").waitFor();
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  await box.click();
  await page.keyboard.press("PageUp");
  const height = await scroller(page).evaluate((area) => area.clientHeight);
  // A page up leaves the list more than half a view and less than a whole one from its end, so
  // some lines stay in sight.
  await expect.poll(() => fromEnd(page)).toBeGreaterThan(height / 2);
  expect(await fromEnd(page)).toBeLessThan(height);
  // The box keeps the focus while the messages turn, so the reader can go on writing.
  expect(await box.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.press("PageDown");
  await expect.poll(() => fromEnd(page)).toBeLessThan(1);

  await page.keyboard.press("Shift+Tab");
  // The wheel moves the view but not the focus, which is left on a message far below.
  await scrollBy(page, -3000);
  const left = await fromEnd(page);
  await page.keyboard.press("ArrowUp");
  // An arrow that went on from the focused message would jump back by about 3000 pixels. Less than
  // half a view shows that it starts from what is on the screen.
  expect(Math.abs((await fromEnd(page)) - left)).toBeLessThan(height / 2);
  await page.keyboard.press("Tab");
  // Leaving the list and coming back must enter it at the view as well.
  await page.keyboard.press("Shift+Tab");
  expect(Math.abs((await fromEnd(page)) - left)).toBeLessThan(height / 2);
});

test("whoever pages so far up that their message is let go keeps the keyboard among the messages", async () => {
  const core = roomOf(messages(200));
  const page = await open(core);
  await page.getByText("Message 200 of 200").waitFor();
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  expect(await focusedName(page)).toContain("Message 200 of 200");
  await scrollBy(page, -4000);
  // Drops the last ten rows, among them the one that has the focus.
  core.feeds("timeline", [{ kind: "Truncate", length: 190 }]);
  await page.getByText("Message 200 of 200").waitFor({ state: "detached" });
  // The focus is on another message and not on the page, where the arrow keys would no longer
  // reach the list.
  await expect.poll(() => focusedName(page)).toMatch(/Message 1\d\d of 200/);
});

test("a room that has moved on leads to the new one, by joining it, once that is possible", async () => {
  const rows = [...messages(3), row("System", { senderName: "Mara", system: { kind: "MovedOn" } })];
  const core = roomOf(rows).refuses("joinNewRoom", "Forbidden");
  const page = await open(core);
  const link = page.getByRole("button", { name: "a new room", exact: true });
  await link.click();
  await page.getByText("You need an invitation to the new room, or you were banned from it.").waitFor();
  // The first attempt is refused. This one is held, so that the reader can write while the joining
  // goes on.
  const joining = core.holds("joinNewRoom");
  await page.getByRole("button", { name: "Stay Here" }).click();
  await page.getByRole("textbox", { name: "Message #seedlings" }).fill("Who sings?");
  await link.click();
  await page.getByText("(joining…)").waitFor();
  await page.keyboard.type("Who plays?");
  (await joining).answer(rooms.choir.roomId);
  await page.getByRole("heading", { level: 1, name: rooms.choir.displayName }).waitFor();
  // The core is asked with the id of the old room and answers with that of the new one, which is
  // then opened.
  expect(core.sent("joinNewRoom").at(-1)).toEqual([rooms.seedlings.roomId]);
  // What stood in the box and what was typed during the joining both arrive in the new room, in
  // that order.
  await expect
    .poll(() => page.getByRole("textbox", { name: /^Message/ }).innerText())
    .toMatch(/^Who sings\?\s+Who plays\?$/);
});

test("several messages are copied line by line, without times and with the blank lines that they have", async () => {
  // The blank line within the second message lies between two blocks of its own, not between two
  // messages.
  const paragraphs = [textBlock(["Second"]), textBlock(["after a blank line"])];
  const rows = [
    message(priya, "First"),
    message(priya, "Second\n\nafter a blank line", { continuesGroup: true, rich: paragraphs }),
    message(mara, "Mine", { isOwn: true }),
    message(mara, "Mine too", { isOwn: true, continuesGroup: true }),
  ];
  const page = await open(roomOf(rows));
  const { x = 0, y = 0 } = (await page.getByText("First", { exact: true }).boundingBox()) ?? {};
  const last = await page.getByText("Mine too", { exact: true }).boundingBox();
  await page.mouse.move(x, y + 4);
  await page.mouse.down();
  // Ends to the right of the last text, so that all of it is selected, and moves in steps, as a
  // hand would.
  await page.mouse.move((last?.x ?? 0) + (last?.width ?? 0) + 40, (last?.y ?? 0) + 12, { steps: 5 });
  await page.mouse.up();
  // Not awaited here: the promise settles with the copy event, which the key press below brings
  // about.
  const copied = page.evaluate(
    () =>
      new Promise((resolve) => {
        document.addEventListener("copy", (event) => resolve(event.clipboardData?.getData("text/plain")));
      }),
  );
  await page.keyboard.press("Control+C");
  // The second sender's name is copied, as it stands between the selected texts. The first one's
  // stands before the start of the selection, and the times are left out.
  expect(await copied).toBe("First\nSecond\n\nafter a blank line\nMara Lind\nMine\nMine too");
});

test("an upgraded room leads to what was said before", async () => {
  // The row carries the id of the earlier room, which is what the button has to open.
  const system = { kind: "Upgraded", earlierRoomId: rooms.choir.roomId } as const;
  const core = roomOf([row("TimelineStart"), row("System", { senderName: "Mara", system }), ...messages(3)]);
  const page = await open(core);
  await page.getByText("moved the conversation here").waitFor();
  await page.getByRole("button", { name: "Show earlier messages" }).click();
  await page.getByRole("heading", { level: 1, name: rooms.choir.displayName }).waitFor();
});
