/*
 * Drives the workspace in a browser page and checks what a reader meets there: widths, focus,
 * half-written sentences, followed streams, and where a moved or lost room leads. Apart from the
 * gallery test, a test prepares a core with `answers` for requests and `starts` for streams, opens
 * the page on it and acts through roles and visible words. Later changes come in through `feeds`
 * or the bridge's `tells`; what the page sent out is read back with `sent`, `asked`, `follows` and
 * `called`. Order counts: new answers are set before the feed that makes the page ask for them.
 * Late effects are polled for, while a check that something did not happen first gives it time to
 * happen.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { LEAST_SIZE } from "../../../composition/main/window-zoom.ts";
import { EDGE } from "../../../desktop-shell/windows/window-edges.ts";
import type { RoomSummary } from "../../../shared/core-port/rooms.ts";
import { STREAMS, type StreamName } from "../../../shared/core-port/streams.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { drawnSince, notesDrawings, subjectsOf } from "../../../testing/drawings.ts";
import { startGallery } from "../../../testing/gallery-page.ts";
import { message } from "../../../testing/records.ts";
import {
  conversations,
  everyRight,
  gardenTree,
  livelyAccount,
  people,
  rail,
  rooms,
  spaces,
} from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";
import { settled } from "../../../testing/test-browser.ts";

/**
 * Both openers are made once for the file. `openPage` takes a core and shows the workspace on it;
 * `openGallery` takes the name of a story and no core, which suits a test of one part by itself.
 */
const openPage = builtPages();
const openGallery = startGallery();

// Uses the gallery because its content writes out how often it was drawn, which the whole
// workspace does not show. The width is read from the separator's `aria-valuenow`, so the test
// also holds the value that assistive technology is told.
test("the channel list is dragged within its bounds without drawing the content, and reset by a double click", async () => {
  const page = await openGallery("workspace-grid", { width: 1000 });
  const edge = page.getByRole("separator", { name: "Channel list width" });
  const width = async () => Number(await edge.getAttribute("aria-valuenow"));
  const box = await edge.boundingBox();
  if (!box) throw new Error("the list has no edge");
  // The press lands exactly where the list ends: 72 + 336 = 408. From there a pixel of pointer
  // movement is a pixel of width, which keeps the sums below simple.
  const [x, y] = [box.x + 4, box.y + 100];
  expect([x, await width()]).toEqual([72 + 336, 336]);
  await page.mouse.move(x, y);
  await page.mouse.down();
  // A hundred steps over 50 pixels give many small moves of half a pixel, so content that was
  // drawn again for a move would show in the count below. The width ends at 336 - 50 = 286.
  await page.mouse.move(x - 50, y, { steps: 100 });
  expect(await width()).toBe(286);
  // The target, 408 + 900 = 1308, lies outside the window of 1000 pixels. The width must stop at
  // its upper bound of 420 rather than follow the pointer.
  await page.mouse.move(x + 900, y, { steps: 3 });
  expect(await width()).toBe(420);
  await page.mouse.up();
  // After more than a hundred moves the content still says that it was drawn once. The exact match
  // matters: without it "drawn 10" would pass as well.
  await page.getByText("drawn 1", { exact: true }).waitFor();
  await edge.dblclick();
  await expect.poll(width).toBe(336);
});

// Opens the same page twice. The first load learns 400 from the core; the second must show it
// while the core is still silent.
test("a start draws the channel list as wide as it was, before the core has told its width", async () => {
  const core = livelyAccount().keeps("channelListWidth", 400);
  const page = await openPage(core);
  const width = () => page.getByRole("separator", { name: "Channel list width" }).getAttribute("aria-valuenow");
  await expect.poll(width).toBe("400");
  // From here the core's reply for this setting is held back, so the 400 after the reload has to
  // come from what the page kept of the first load. The last check reads the width once and does
  // not poll, since a list that starts at another width and jumps later would be the failure.
  void core.holds("setting", "channelListWidth");
  await page.reload();
  expect(await width()).toBe("400");
});

/** A double click at a reader's pace: what the first press does shows before the second. */
async function pressTwice(page: Page, target: Locator): Promise<void> {
  // The click leaves the pointer where it pressed. The second press therefore goes to whatever
  // lies there after the pause, which may be a dialogue that the first one opened. A plain
  // `dblclick` would leave the page no such time between the presses.
  await target.click();
  await page.waitForTimeout(150);
  // The count of 2 makes the browser treat this press as the second of a double click, with its
  // usual effects such as selecting a word.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
}

// Guards two after-effects of a double click: the browser's own selection of nearby text, and a
// drag that no longer starts. `pressTwice` leaves the pointer on the edge, so the `down` further
// on needs no move before it.
test("a double click on the channel list's edge selects nothing, and the edge can be dragged after it", async () => {
  const page = await openPage(livelyAccount());
  await page.getByText("The peppers are sulking, as every year.").waitFor();
  const edge = page.getByRole("separator", { name: "Channel list width" });
  await pressTwice(page, edge);
  expect(await page.evaluate(() => getSelection()?.toString())).toBe("");
  const box = await edge.boundingBox();
  await page.mouse.down();
  // Measured from the left of the edge's box, which is 4 pixels left of the line where the list
  // ends. With the list at 336 that is 404 - 56 = 348, and 348 - 72 gives the expected 276.
  await page.mouse.move((box?.x ?? 0) - 56, 300, { steps: 5 });
  await page.mouse.up();
  await expect.poll(() => edge.getAttribute("aria-valuenow")).toBe("276");
});

// The first press opens the dialogue and the second falls on what now covers the button. If that
// press took the focus away, the typed word would miss the field, because nothing is focused
// explicitly before typing.
test("a double click on what opens a dialogue leaves its first field the keyboard", async () => {
  const page = await openPage(livelyAccount());
  await pressTwice(page, page.getByRole("button", { name: "Join or create a space" }));
  await page.keyboard.type("Garden");
  expect(await page.getByRole("textbox", { name: "Name", exact: true }).inputValue()).toBe("Garden");
});

test("the window's edge, by which it is sized, covers no scroll bar's thumb", async () => {
  const page = await openPage(livelyAccount());
  await page.getByRole("complementary", { name: "Members" }).waitFor();
  // Picks the scroll containers whose right side touches the window's, and reads the right border
  // of their thumbs. That border is the strip which the thumb leaves free for the window's edge.
  const room = () =>
    page
      .locator("[data-bar]")
      .evaluateAll((all) =>
        all
          .filter((each) => each.getBoundingClientRect().right === innerWidth)
          .map((each) => Number.parseFloat(getComputedStyle(each, "::-webkit-scrollbar-thumb").borderRightWidth)),
      );
  // The list must hold exactly one entry, so the check also fails when no scroll bar, or a second
  // one, reaches the side of the window.
  expect(await room()).toEqual([EDGE]);
  // Closing the member list changes which part lies at the window's side, and the bar found there
  // has to leave the same room. The layout may take a moment, hence the poll.
  await page.getByRole("button", { name: "Member list" }).click();
  await expect.poll(room).toEqual([EDGE]);
});

test("nothing stays followed of the rooms and cards that the reader has left", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  // Writes each followed stream with its arguments as one string. Sorting makes the order of
  // following irrelevant, while duplicates stay in the list, so a stream followed twice counts as
  // a difference.
  const followed = () =>
    (Object.keys(STREAMS) as StreamName[])
      .flatMap((stream) => core.follows(stream).map((args) => `${stream} ${JSON.stringify(args)}`))
      .sort();
  // The snapshot is taken once the members are drawn and the page has come to rest. Taken earlier,
  // it would lack streams that the start had yet to follow, and the comparison at the end would
  // fail for no leak at all.
  await page.getByRole("complementary", { name: "Members" }).getByText("Kofi Mensah").waitFor();
  await settled(page);
  const before = followed();
  for (const [card, stream] of [
    ["Threads", "threadList"],
    ["Pinned Messages", "pinned"],
    ["Inbox", "inboxUnread"],
  ] as const) {
    // Waits until the card's stream is really followed before closing the card. An Escape that
    // came sooner could leave nothing to give up, and the test would prove nothing.
    await press(card);
    await core.followed(stream);
    await page.keyboard.press("Escape");
  }
  // The walk passes through a channel, the other places and a second space, and ends in
  // "seedlings", the room in which it began. Only then may the followed streams be compared with
  // the first snapshot.
  for (const place of ["watering-plan", "Direct Messages", "Rooms", "Night Radio", "Rooftop Garden", "seedlings"]) {
    await press(place);
    await settled(page);
  }
  await expect.poll(followed).toEqual(before);
});

test("a thread that fills the room leaves the conversation standing under it", async () => {
  // Turns on the settings asked for as flags except two. Without the split view the thread takes
  // the whole room, and with motion not reduced the closing may take time, which is why the test
  // waits for the thread to be detached.
  const core = livelyAccount().answers("settingFlag", (flag) => flag !== "ThreadSplitView" && flag !== "ReducedMotion");
  const page = await openPage(core);
  const box = page.getByRole("textbox", { name: /^Message/ });
  await box.fill("half a sentence");
  // Keeps the element itself, not a locator that would find a new one. If the conversation were
  // taken down and drawn again, this old element would stay invisible and the later check would
  // fail.
  const list = await page.getByText("The peppers are sulking, as every year.").elementHandle();
  // A thread's timeline is followed with a `threadRootId`, the room's without one. Leaving the
  // threads out makes the comparison speak of the room alone: it must be neither dropped nor
  // followed anew with other arguments.
  const roomsFollowed = () => core.follows("timeline").filter(([key]) => key.threadRootId === undefined);
  const before = roomsFollowed();

  await page.getByText("5 replies").click();
  const thread = page.getByRole("complementary", { name: "Thread" });
  await thread.waitFor();
  expect(await list?.isVisible()).toBe(false);
  await thread.getByRole("button", { name: "Close" }).click();
  await thread.waitFor({ state: "detached" });
  expect(await list?.isVisible()).toBe(true);
  expect(await box.innerText()).toBe("half a sentence");
  expect(roomsFollowed()).toEqual(before);
});

test("in a narrow window a thread lies over the conversation, which it would squeeze to nothing", async () => {
  const core = livelyAccount();
  const bridge = new StubBridge();
  const page = await openPage(core, { bridge, width: LEAST_SIZE.width });
  // Reads the latest page state that was reported. An absent report also gives true, so the test
  // first polls for false and thereby knows that the room has been reported once.
  const notifiesOfRoom = () => bridge.called("reportPageState").at(-1)?.[0].chosenRoomId === undefined;
  await expect.poll(notifiesOfRoom).toBe(false);
  await page.getByText("5 replies").click();
  await page.getByRole("complementary", { name: "Thread" }).waitFor();
  await page.getByText("The peppers are sulking, as every year.").waitFor({ state: "hidden" });
  await expect.poll(notifiesOfRoom).toBe(true);
  // Counts what was sent as seen for the room itself. The open thread may report its own newest
  // message, which must not be mistaken for the room's.
  const seen = () => core.sent("newestSeen").filter(([key]) => key.threadRootId === undefined).length;
  const before = seen();
  const news = message(people.kofi, "They have arrived!");
  core.feeds("timeline", [{ kind: "PushBack", value: news }], { roomId: rooms.seedlings.roomId });
  // "Attached" and not visible: the conversation goes on taking in messages under the thread. The
  // message has to be in the document before the count can show that it was not taken as read.
  await page.getByText("They have arrived!").waitFor({ state: "attached" });
  await settled(page);
  expect(seen()).toBe(before);
  // Widening the window puts thread and conversation side by side. The hidden message comes into
  // view, so exactly one more report is due and the room counts as chosen again.
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByText("They have arrived!").waitFor();
  await expect.poll(seen).toBe(before + 1);
  await expect.poll(notifiesOfRoom).toBe(false);

  // The room's name in the list leads back to the conversation, but takes no thread away from beside it.
  const thread = page.getByRole("complementary", { name: "Thread" });
  // Searches within the navigation, as the room's name may stand on other buttons too. The same
  // press is made at both widths: beside the conversation the thread stays, over it the thread
  // closes.
  const choose = () => page.getByRole("navigation").getByRole("button", { name: "seedlings", exact: true }).click();
  await choose();
  await thread.waitFor();
  await page.setViewportSize({ width: LEAST_SIZE.width, height: 800 });
  await page.getByText("They have arrived!").waitFor({ state: "hidden" });
  expect(await thread.isVisible()).toBe(true);
  await choose();
  await page.getByText("They have arrived!").waitFor();
  await thread.waitFor({ state: "detached" });
});

// The conversation remains in the document behind the settings, so being drawn is not enough to
// count as seen. The chosen room is withdrawn from the page state meanwhile, and comes back when
// the settings close.
test("what comes into the open room behind the settings is neither seen nor kept from the reader's notifications", async () => {
  const core = livelyAccount();
  const bridge = new StubBridge();
  const page = await openPage(core, { bridge });
  const { roomId } = rooms.seedlings;
  const shownRoom = () => bridge.called("reportPageState").at(-1)?.[0].chosenRoomId;
  // Waits for the report that the start itself causes. The later count of 1 relies on it: a first
  // report that came late could not be told from a wrong one.
  await core.asked("newestSeen");
  await expect.poll(shownRoom).toBe(roomId);
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog", { name: "Settings" }).waitFor();
  await expect.poll(shownRoom).toBeUndefined();
  core.feeds("timeline", [{ kind: "PushBack", value: message(people.kofi, "They have arrived!") }], { roomId });
  await page.getByText("They have arrived!").waitFor({ state: "attached" });
  // The first callback runs before a frame is painted, the second in the frame after it. By then
  // the new message has been through a full drawing, and a report made on drawing would have been
  // sent.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  expect(core.sent("newestSeen").length).toBe(1);
  await page.keyboard.press("Escape");
  // Waits for the second report: the message that came in behind the settings counts as seen once
  // the reader is back in the room.
  await core.asked("newestSeen", 2);
  await expect.poll(shownRoom).toBe(roomId);
});

// In the narrowest window the members cover part of the room. Tab from the search field must reach
// them first, or the keyboard would wander through controls that cannot be seen.
test("Tab leads to the members that lie over a narrow room before it leads to what they cover", async () => {
  const page = await openPage(livelyAccount(), { width: LEAST_SIZE.width });
  await page.getByRole("button", { name: "Member list" }).press("Enter");
  const members = page.getByRole("complementary", { name: "Members" });
  await members.getByText(people.kofi.displayName).waitFor();
  await page.getByRole("textbox", { name: "Search #seedlings" }).focus();
  await page.keyboard.press("Tab");
  // Asks for a focused element inside the member list and not for a particular one, so the order
  // within the list may change without breaking this.
  expect(await members.locator(":focus").count()).toBe(1);
});

test("the members that lie over a narrow room leave its box free, and go for whoever turns back to the room", async () => {
  const page = await openPage(livelyAccount(), LEAST_SIZE);
  const members = page.getByRole("complementary", { name: "Members" });
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  const message = page.getByText("Mara, did you order the new watering cans?");
  // Three ways of turning back: writing, Escape and a click into the conversation. They are
  // functions because the list must be opened again before each of them.
  const turnings: readonly (() => Promise<void>)[] = [
    () => box.press("a"),
    () => page.keyboard.press("Escape"),
    () => message.click({ position: { x: 5, y: 5 } }),
  ];
  for (const turn of turnings) {
    await page.getByRole("button", { name: "Member list" }).click();
    await members.waitFor();
    const [list, field] = [await members.boundingBox(), await box.boundingBox()];
    // The lower side of the list may touch the top of the message box but not pass it. Otherwise
    // the reader could not get at the box while the list is open.
    expect((list?.y ?? 0) + (list?.height ?? 0)).toBeLessThanOrEqual(field?.y ?? 0);
    await turn();
    await members.waitFor({ state: "detached" });
  }
  // Just the first turn writes anything. A single "a" at the end shows that the key which closed
  // the list was not lost, and that Escape and the click left the text alone.
  expect(await box.innerText()).toBe("a");
});

test("the card and the menu of a person go with the room in which they were opened", async () => {
  const bridge = new StubBridge();
  const page = await openPage(livelyAccount(), { bridge });
  const member = page.getByRole("complementary", { name: "Members" }).getByText(people.kofi.displayName);
  await member.click();
  const card = page.getByRole("dialog", { name: people.kofi.displayName });
  await card.waitFor();
  // The room is changed through the bridge, not by a click in the list. A click elsewhere could
  // close the card or the menu by itself and hide that the change of room has to do it.
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  await card.waitFor({ state: "detached" });
  await member.click({ button: "right" });
  const ban = page.getByRole("menuitem", { name: /^Ban/ });
  await ban.waitFor();
  await bridge.tells("onOpenRoom", { roomId: rooms.seedlings.roomId });
  await ban.waitFor({ state: "detached" });
});

test("a place without an open room opens its first channel, and says so only when it has none", async () => {
  const empty = { ...gardenTree, space: spaces.books, rooms: [], categories: [] };
  // Chooses the tree by the space that is asked for, so "Slow Readers" starts without channels
  // while the garden has its usual ones. The account starts at Home, where no channel of either is
  // open yet.
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("spaceTree", (spaceId) =>
    spaceId === spaces.books.spaceId ? empty : gardenTree,
  );
  const page = await openPage(core);
  const opened = (room: RoomSummary) => page.getByRole("heading", { level: 1, name: room.displayName }).waitFor();
  await page.getByRole("button", { name: "Rooftop Garden" }).click();
  await opened(rooms.welcome);
  await page.getByRole("button", { name: "Rooms", exact: true }).click();
  await opened(rooms.lostAndFound);
  await page.getByRole("button", { name: "Slow Readers" }).click();
  await page.getByRole("status").getByText("There are no channels here you can open yet.").waitFor();
  const joinable = [{ roomId: "!novels:talvero.test", displayName: "novels", via: ["talvero.test"] }];
  // A channel that can be joined is not opened for the reader; only the words change. A channel in
  // `rooms`, fed next, is opened without a further click.
  core.feeds("spaceTree", { ...empty, joinable }, spaces.books.spaceId);
  await page.getByRole("status").getByText("Choose a channel from the list to join it.").waitFor();
  core.feeds("spaceTree", { ...empty, rooms: [rooms.choir] }, spaces.books.spaceId);
  await opened(rooms.choir);
});

test("what is typed before a space has opened its first channel stands in that channel's box", async () => {
  // The tree starts without a value, which holds the space in the state before its first channel
  // is known. It lasts until the garden's tree is fed below.
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("spaceTree", () => undefined);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Slow Readers" }).click();
  // Typed for the other space and never part of the result: going to another place must drop what
  // was waiting, not carry it along.
  await page.keyboard.type("for other people");
  await page.getByRole("button", { name: "Rooftop Garden" }).click();
  // Corrections count while the box is missing: "hello therr" loses its last letter and gains an
  // "e". Enter adds a line break, so "all " begins the second line.
  await page.keyboard.type("hello therr");
  await page.keyboard.press("Backspace");
  await page.keyboard.type("e");
  await page.keyboard.press("Enter");
  await page.keyboard.type("all ");
  core.feeds("spaceTree", gardenTree, spaces.garden.spaceId);
  const box = page.getByRole("textbox", { name: "Message #welcome" });
  // Waits for the box to hold the focus before typing on. The last words then go straight into the
  // box and must follow those that were kept.
  await box.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("of you");
  // The Enter pressed earlier must not have been replayed as sending. The one below is pressed in
  // the box and sends both lines as one message.
  expect(core.sent("sendMarkdown")).toEqual([]);
  await page.keyboard.press("Enter");
  expect((await core.asked("sendMarkdown"))[1]).toBe("hello there\nall of you");
});

test("an empty space offers its first channel to those who may make one", async () => {
  const empty = { ...gardenTree, space: spaces.books, rooms: [], categories: [] };
  // The core first refuses to tell the reader's rights in this space. A refusal has to count as
  // having none, so the offer is absent.
  const core = livelyAccount({ shown: { kind: "Home" } })
    .starts("spaceTree", empty)
    .refuses("roomCapabilities", "NotFound");
  const page = await openPage(core);
  await page.getByRole("button", { name: "Slow Readers" }).click();
  await page.getByText("There are no channels here you can open yet.").waitFor();
  const offer = page.getByRole("button", { name: "Create Channel" });
  expect(await offer.count()).toBe(0);
  // The rights are replaced first and the tree is fed afterwards, with the same content in a new
  // object. The click then waits for the offer to appear.
  core.answers("roomCapabilities", everyRight);
  core.feeds("spaceTree", { ...empty });
  await offer.click();
  await page.getByRole("dialog", { name: "Create Channel" }).waitFor();
});

test("leaving a space's only channel leaves it without one, though the lists still hold it for a moment", async () => {
  const alone = { ...gardenTree, rooms: [rooms.welcome], categories: [] };
  // The tree keeps naming the channel after it was left, as lists may for a moment. Opening the
  // first listed channel would lead straight back into it.
  const core = livelyAccount({ room: rooms.welcome }).starts("spaceTree", alone).answers("leaveRoom", undefined);
  const page = await openPage(core);
  await page.getByRole("button", { name: "welcome" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Leave" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
  await page.getByText("There are no channels here you can open yet.").waitFor();
  await settled(page);
  // A room that is opened gets remembered, so an empty list shows that the page did not open the
  // left channel again in passing. `settled` gives such a step the time to show.
  expect(core.sent("rememberRoom")).toEqual([]);
});

test("a room or space that the reader is put out of closes, and leads nobody's sentence to other people", async () => {
  // Builds the garden's tree without some rooms, both at its top and inside its categories. Rooms
  // are compared as objects, so the arguments must be the very records that the tree holds.
  const without = (...gone: readonly RoomSummary[]) => {
    const listed = ({ rooms: all }: { readonly rooms: readonly RoomSummary[] }) =>
      all.filter((room) => !gone.includes(room));
    const categories = gardenTree.categories.map((category) => ({ ...category, rooms: listed(category) }));
    return { ...gardenTree, rooms: listed(gardenTree), categories };
  };
  const core = livelyAccount();
  const page = await openPage(core);
  const opened = (room: RoomSummary) => page.getByRole("heading", { level: 1, name: room.displayName }).waitFor();
  await opened(rooms.seedlings);
  // The answers come first and the feed last, because the shorter tree is what makes the page ask
  // where the room went and who removed the reader. `starts` gives the same tree to a following
  // that begins later.
  core
    .answers("roomPlace", undefined)
    .answers("removal", { by: "Léa Fontaine", roomName: "seedlings" })
    .starts("spaceTree", without(rooms.seedlings))
    .feeds("spaceTree", without(rooms.seedlings), spaces.garden.spaceId);
  await page.getByText("Léa Fontaine removed you from seedlings.").waitFor();
  await page.getByRole("region", { name: "Friends" }).waitFor();

  // Others leave by themselves, on another device.
  core.answers("removal", undefined);
  await page.getByRole("button", { name: spaces.garden.displayName }).click();
  await opened(rooms.welcome);
  await page.getByRole("textbox", { name: "Message #welcome" }).click();
  await page.keyboard.type("You can all");
  const left = without(rooms.seedlings, rooms.welcome);
  // This time nobody is named as the remover, and a sentence stands in the box. The page must go
  // to the friends and not to the next channel, where that sentence could reach other readers.
  core.answers("draft", "You can all").starts("spaceTree", left).feeds("spaceTree", left, spaces.garden.spaceId);
  await page.getByRole("region", { name: "Friends" }).waitFor();

  // What stands in the box of the room that is gone keeps nobody out of its space.
  await page.getByRole("button", { name: spaces.garden.displayName }).click();
  // Both "seedlings" and "welcome" are gone, so the first channel left is the one that opens. A
  // space chosen by hand opens normally, whatever draft its lost room still has.
  await opened(rooms.watering);

  await page.getByRole("button", { name: "Night Radio" }).click();
  await page.getByRole("heading", { level: 1 }).waitFor();
  // Now the space itself goes: the core knows no place for it and the rail lists just the garden.
  // That leads to the friends as well.
  core.answers("spacePlace", undefined).feeds("rail", { ...rail, spaces: [spaces.garden] });
  await page.getByRole("region", { name: "Friends" }).waitFor();
});

test("a room that a space takes in is followed there, and the sentence in its box goes on", async () => {
  const core = livelyAccount({ shown: { kind: "Rooms" }, room: rooms.lostAndFound });
  const page = await openPage(core);
  const box = page.getByRole("textbox", { name: "Message #Lost and found" });
  await box.click();
  await page.keyboard.type("Whose is ");
  const { spaceId, displayName } = spaces.garden;
  // The core already places the room in the garden, and the garden's tree already holds it, when
  // the list of rooms is reset without it. In another order the room would look lost rather than
  // moved.
  core
    .answers("roomPlace", { isDirect: false, place: { spaceId, spaceName: displayName } })
    .starts("spaceTree", { ...gardenTree, rooms: [...gardenTree.rooms, rooms.lostAndFound] })
    .feeds("roomsByName", [{ kind: "Reset", values: [rooms.choir] }]);
  await page.getByRole("navigation", { name: displayName }).waitFor();
  // Typed without another click, so the focus and the caret must have survived the move from one
  // place to the other.
  await page.keyboard.type("the blue glove?");
  await expect.poll(() => box.innerText()).toBe("Whose is the blue glove?");
});

test("a place whose last open room stands elsewhere by now opens on its first one", async () => {
  const { spaceId } = spaces.garden;
  // Both places remember a room of the garden. For the garden that is right; "Rooms" remembers
  // "seedlings", which the garden holds, and so falls back to its own first room.
  const page = await openPage(
    livelyAccount().answers("rememberedPlaces", {
      shown: { kind: "Space", spaceId },
      spaceRooms: { [spaceId]: rooms.welcome.roomId },
      roomsRoomId: rooms.seedlings.roomId,
    }),
  );
  await page.getByRole("heading", { level: 1, name: rooms.welcome.displayName }).waitFor();
  await page.getByRole("button", { name: "Rooms", exact: true }).click();
  await page.getByRole("heading", { level: 1, name: rooms.lostAndFound.displayName }).waitFor();
});

test("a click on a space shows it, though its last open channel has moved; whoever reads a channel moves along", async () => {
  const { garden, books } = spaces;
  const core = livelyAccount({ room: rooms.welcome });
  const page = await openPage(core);
  // Checks the list and the heading together. After a move the heading alone could be right while
  // the list beside it still belongs to the old space.
  const shows = async (list: string, room: RoomSummary) => {
    await page.getByRole("navigation", { name: list }).waitFor();
    await page.getByRole("heading", { level: 1, name: room.displayName }).waitFor();
  };
  /** Moves a channel out of the garden, where another one is left. */
  const move = (room: RoomSummary, left: RoomSummary) =>
    core
      .answers("roomPlace", { isDirect: false, place: { spaceId: books.spaceId, spaceName: books.displayName } })
      .starts("spaceTree", (spaceId) => {
        const tree = { ...gardenTree, categories: [] };
        // The garden keeps the one room that is left, and any other space asked for is answered as
        // the second one, holding the moved room.
        return spaceId === garden.spaceId ? { ...tree, rooms: [left] } : { ...tree, space: books, rooms: [room] };
      });
  // Goes away to "Rooms" and back to the garden by a click. What is passed in runs in between,
  // while no channel of the garden is open.
  const comeBack = async (meanwhile?: () => unknown) => {
    await page.getByRole("button", { name: "Rooms", exact: true }).click();
    await shows("Rooms", rooms.lostAndFound);
    meanwhile?.();
    await page.getByRole("button", { name: garden.displayName }).click();
  };
  await shows(garden.displayName, rooms.welcome);
  // The channel moves while the reader is elsewhere. The click names the garden, so the garden
  // opens with what it has left and does not follow its last channel out.
  await comeBack(() => move(rooms.welcome, rooms.harvest));
  await shows(garden.displayName, rooms.harvest);

  await comeBack();
  await shows(garden.displayName, rooms.harvest);
  await settled(page);
  // The same kind of move, but now the reader stands in the channel. Here the channel wins, and
  // the list beside it changes to the other space.
  move(rooms.harvest, rooms.committee);
  await shows(books.displayName, rooms.harvest);
});

test("a space that has become a category of another one leads there, also at a start", async () => {
  // The remembered space is no longer one of its own; the core answers its id with the garden's.
  // The remembered room stays open, and the garden's list appears beside it.
  const core = livelyAccount({ shown: { kind: "Space", spaceId: "!growing:talvero.test" }, room: rooms.watering });
  const page = await openPage(core.answers("spacePlace", spaces.garden.spaceId));
  await page.getByRole("heading", { level: 1, name: rooms.watering.displayName }).waitFor();
  await page.getByRole("navigation", { name: "Rooftop Garden" }).waitFor();
});

test("the header draws for another width only, not for every size notice", async () => {
  const page = await openPage(livelyAccount(), { prepare: notesDrawings });
  const title = page.getByRole("heading", { level: 1 });
  await title.waitFor();
  const drawn = async () => subjectsOf(await drawnSince(page), "slots", "toggle").length;
  // Waits until the drawings of the start have died down. Otherwise they would be counted as the
  // effect of the change of height that follows.
  await expect.poll(drawn).toBe(0);
  // Changes the height of a part of the header and leaves its width alone. An observer of sizes
  // reports that too, and the header must not draw for it.
  await title.evaluate((heading) =>
    heading.closest("header")?.querySelector("div")?.style.setProperty("height", "40px"),
  );
  expect(await drawn()).toBe(0);
  await page.setViewportSize({ width: 1000, height: 800 });
  await expect.poll(drawn).toBeGreaterThan(0);
});

test("a start puts the keyboard's ring on nothing before the reader has pressed anything", async () => {
  const page = await openPage(livelyAccount({ shown: { kind: "Home" } }));
  await page.getByRole("button", { name: "Add Friend" }).waitFor();
  // The body is the active element when nothing else has the focus. Focusing a control at the
  // start would show a ring that the reader did not ask for.
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true);
});

test("the notices keep their focus while the content under them changes", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("encryptionNotice", { recovery: "EnterKey" });
  const page = await openPage(core);
  const notice = page.getByRole("region", { name: "Notices" }).getByRole("button").first();
  await notice.focus();
  // Keeps the button's element so that the last check compares identity. A notice drawn anew with
  // the same words would not pass, as the focus is lost with the old element.
  const focused = await notice.elementHandle();
  // Sends the click event without a pointer. A real click would move the focus to the friend's
  // row, and the test could no longer tell who took it from the notice.
  await page
    .getByRole("button", { name: /Jonas Weber/ })
    .first()
    .dispatchEvent("click");
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();
  expect(await focused?.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("a page zoomed to twice its size on a small screen keeps notices and buttons whole", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("encryptionNotice", { recovery: "ResetIdentity" });
  // 640 by 400 is what a window of 1280 by 800 leaves at twice the size.
  const page = await openPage(core, { width: 640, height: 400 });
  const words = page.getByText("Your encryption keys cannot be restored on this device.");
  expect((await words.boundingBox())?.height).toBeLessThan(70);
  for (const name of ["Reset identity", "Add Friend"]) {
    const { x = 0, width = 0 } = (await page.getByRole("button", { name }).boundingBox()) ?? {};
    // The right side of a button, its left plus its width, must lie within the 640 pixels. The
    // name is passed along so that a failure tells which button was cut off.
    expect(x + width, name).toBeLessThanOrEqual(640);
  }
});

test("the reader's panel shows who they are and how they are seen", async () => {
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas });
  const page = await openPage(core);
  const panel = page.getByRole("region", { name: "User panel" });
  const reader = panel.getByRole("button", { name: people.mara.displayName });
  await reader.getByText("Online").waitFor();
  const status = { supported: true, choice: "Invisible", effective: "Invisible", canSetCustomStatus: true } as const;
  core.feeds("ownStatus", { ...status, panelDot: "Invisible", panelLine: { kind: "Status", status: "Invisible" } });
  await reader.getByText("Invisible").waitFor();
  // The reader is told "Invisible" in words, while the dot looks as others see them: offline.
  expect(await reader.locator("[data-presence]").getAttribute("data-presence")).toBe("Offline");
  // A custom status may be an emoji without text, and the emoji alone has to fill the line. On
  // hover the user id takes its place, so the emoji must be hidden then, not merely joined by the
  // id.
  core.feeds("ownStatus", { ...status, panelLine: { kind: "Custom", custom: { emoji: "🌱", text: "" } } });
  await reader.getByText("🌱").waitFor();
  await reader.hover();
  await reader.getByText(people.mara.userId).waitFor();
  expect(await reader.getByText("🌱").isVisible()).toBe(false);
});

test("whoever starts a thread writes at once, and goes on in the room when it closes", async () => {
  const page = await openPage(livelyAccount());
  const box = page.getByRole("textbox", { name: `Message #${rooms.seedlings.displayName}` });
  await box.waitFor();
  // Typed without a click: an opened room gives its box the focus. The trailing space lets the end
  // of the test show that writing goes on behind it.
  await page.keyboard.type("hello ");
  await page.getByText("The peppers are sulking, as every year.").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Create Thread" }).click();
  const thread = page.getByRole("complementary", { name: "Thread" });
  // The thread's box must exist before the words are typed. Keys go to whatever has the focus, and
  // here they must not end in the room's box.
  await thread.getByRole("textbox").waitFor();
  await page.keyboard.type("a reply");
  await expect.poll(() => thread.getByRole("textbox").innerText()).toBe("a reply");
  await thread.getByRole("button", { name: "Close" }).click();
  await thread.waitFor({ state: "detached" });
  await page.keyboard.type("there");
  await expect.poll(() => box.innerText()).toBe("hello there");
});

test("whoever has chosen a room can type at once, and a thread takes what is typed in it", async () => {
  const page = await openPage(livelyAccount());
  await page.getByRole("button", { name: rooms.harvest.displayName }).click();
  const box = page.getByRole("textbox", { name: `Message #${rooms.harvest.displayName}` });
  await box.waitFor();
  // Begins with a space on purpose to check: a space pressed while the chosen room's button still
  // had the focus would press that button and be missing from the text.
  await page.keyboard.type(" hello there");
  await expect.poll(() => box.innerText()).toBe(" hello there");
  await page.getByRole("button", { name: "Settings", exact: true }).focus();
  // Pasting from a focused button has to bring the focus into the box as well, though the key
  // types no letter.
  await page.keyboard.press("Control+v");
  // The editor catches what is pasted in an element beside it.
  await expect.poll(() => box.evaluate((element) => element === document.activeElement)).toBe(true);

  await page.getByText("5 replies").click();
  const thread = page.getByRole("complementary", { name: "Thread" });
  await thread.getByRole("textbox").waitFor();
  // With the focus on the thread's own button, the words must go to the thread's box and not to
  // the room's. The last line of the test checks that the room's text did not change.
  await thread.getByRole("button", { name: "Close" }).focus();
  await page.keyboard.type("a reply");
  await expect.poll(() => thread.getByRole("textbox").innerText()).toBe("a reply");
  const words = thread.getByRole("listitem").last();
  // A click on a message and, further on, a used menu must both leave the thread as the place for
  // typing. The pieces add up to "a reply" + ", more" + ", and more".
  await words.click();
  await page.keyboard.type(", more");
  await words.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Copy Text" }).click();
  await page.keyboard.type(", and more");
  await expect.poll(() => thread.getByRole("textbox").innerText()).toBe("a reply, more, and more");
  const sender = thread.getByRole("list").getByRole("button", { name: people.tomasz.displayName }).first();
  await sender.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Mention", exact: true }).click();
  await expect.poll(() => thread.getByRole("textbox").innerText()).toMatch("@Tomasz Zieliński");
  expect(await box.innerText()).toBe(" hello there");
});

// Covers a picker, a card and a dialogue, which take the focus when opened and must give it back
// on Escape. The caret has to return to its place too, since " there" is typed without a click.
test.each(["Select emoji", "Pinned Messages", "Join or create a space"])(
  "whoever looks into what %s opens while they write goes on with their sentence",
  async (name) => {
    const page = await openPage(livelyAccount().answers("emojiSections", []).answers("seePins", undefined));
    const box = page.getByRole("textbox", { name: `Message #${rooms.seedlings.displayName}` });
    // Also asks for the editor's own class, so that the click waits for the real editor and not
    // for another element with the same role and name.
    await box.and(page.locator(".ProseMirror")).click();
    await page.keyboard.type("hello");
    await page.getByRole("button", { name }).click();
    const opened = page.getByRole("dialog").first();
    await opened.waitFor();
    await page.keyboard.press("Escape");
    await opened.waitFor({ state: "detached" });
    await page.keyboard.type(" there");
    await expect.poll(() => box.innerText()).toBe("hello there");
  },
);

test("a letter put together from several keys, or by an input method, comes whole into the box from outside", async () => {
  const page = await openPage(livelyAccount());
  const box = page.getByRole("textbox", { name: `Message #${rooms.seedlings.displayName}` });
  await box.and(page.locator(":focus")).waitFor();
  const beside = page.getByText("The peppers are sulking, as every year.");
  await beside.click();
  // A session with the engine sends raw key and input method events, which the page's own keyboard
  // cannot express. It needs a Chromium browser.
  const engine = await page.context().newCDPSession(page);
  // Without a text the event is a bare key press that writes nothing, as for a key in the middle
  // of a sequence. With a text it also enters that text.
  const press = (key: string, text?: string) =>
    engine.send("Input.dispatchKeyEvent", {
      type: text === undefined ? "rawKeyDown" : "keyDown",
      key,
      ...(text && { text }),
    });
  for (const key of ["Compose", "o"]) await press(key);
  // The engine gives up a letter that is under way when the focus moves.
  expect(await box.and(page.locator(":focus")).count()).toBe(0);
  // The last key of Compose, o, e brings the finished letter. Only now may the box take the focus,
  // and it must receive "œ" and not the "e" of the key.
  await press("e", "œ");
  await expect.poll(() => box.innerText()).toBe("œ");

  // An input method composes in the element that has the focus, which is the box since the letter
  // before. The second call commits the composed syllable.
  await engine.send("Input.imeSetComposition", { text: "한", selectionStart: 1, selectionEnd: 1 });
  await engine.send("Input.insertText", { text: "한" });
  // The same click took the focus out of the box at the beginning. After an input method was used
  // the box keeps it, so that the next composition has a place to begin.
  await beside.click();
  expect(await box.and(page.locator(":focus")).count()).toBe(1);
  // Selecting words beside the box still works: the double click selects something and takes the
  // focus with it, even after the input method was used.
  await beside.dblclick();
  expect(await page.evaluate(() => getSelection()?.toString().trim())).not.toBe("");
  expect(await box.and(page.locator(":focus")).count()).toBe(0);
});
