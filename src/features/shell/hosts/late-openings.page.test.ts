/*
 * Drives the built page in a browser over a stubbed core, and checks where typed words end up
 * while a conversation, a join or a leave is still under way. Most tests follow one pattern: hold
 * a request, do what sends it, type, answer the request, and then read the message box and the
 * requests that were sent. A hold has to be in place before the action that sends its request.
 * Typing goes through `page.keyboard` where the test is about which element has the focus.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RequestAnswer, RequestName } from "../../../shared/core-port/requests.ts";
import type { RoomSummary } from "../../../shared/core-port/rooms.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { person, room } from "../../../testing/records.ts";
import { conversations, gardenTree, livelyAccount, people, rooms, spaces } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";
import { settled } from "../../../testing/test-browser.ts";

const openPage = builtPages();
const NEW_ROOM = "!new:talvero.test";
const invitation = room("Chess night", { inviter: "Yuki Tanaka", roomId: NEW_ROOM });
const { priya, jonas } = conversations;
const joinable = { roomId: "!novels:talvero.test", displayName: "novels", via: [] };

/**
 * Starts at Home, with an open room only if one is given: spreading an undefined `open` adds
 * nothing. The invitation to NEW_ROOM is there from the start, for the tests that accept it.
 */
const account = (open?: RoomSummary) =>
  livelyAccount({ shown: { kind: "Home" }, ...(open && { room: open }) })
    .starts("invitations", [{ kind: "Reset", values: [invitation] }])
    .answers("peopleToAdd", [{ kind: "Person", ...people.priya }]);

/** The one that takes what is typed. */
const messageBox = (page: Page) => page.getByRole("textbox", { name: /^Message/ }).and(page.locator(":not([inert] *)"));
/**
 * A name given as a string matches any button that contains it, so `first` settles on one row.
 */
const row = (page: Page, name: string) =>
  page.getByRole("list", { name: "Direct Messages" }).getByRole("button", { name }).first();
/**
 * `exact` keeps out buttons that merely contain the name, and `first` picks one of the several
 * messages that a person may have in the list.
 */
const sender = (page: Page, { displayName: name } = people.jonas) =>
  page
    .getByRole("list", { name: /^Messages in/ })
    .getByRole("button", { name, exact: true })
    .first();
const isOpen = (page: Page, name: string) => page.getByRole("heading", { level: 1, name }).waitFor();

async function goTo(page: Page, { displayName: name } = people.jonas): Promise<void> {
  await row(page, name).click();
  await isOpen(page, name);
}

/**
 * The button that opens the dialog and the one that ends it have the same name, so the second is
 * looked for inside the dialog.
 */
async function newMessage(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Create Message" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("checkbox", { name: people.priya.displayName }).click();
  await dialog.getByRole("button", { name: "Create Message" }).click();
}

async function messageFriend(page: Page): Promise<void> {
  const friends = page.getByRole("region", { name: "Friends" });
  await friends.getByRole("button", { name: "All", exact: true }).click();
  const friend = friends.getByRole("listitem").filter({ hasText: people.priya.displayName });
  await friend.getByRole("button", { name: "Message", exact: true }).click();
}

/**
 * The command is written in the box of Weekend hike but names somebody else, so the answer
 * "Messaged" would lead the reader out of the room in which they wrote it.
 */
async function command(page: Page): Promise<void> {
  await row(page, "Weekend hike").click();
  await messageBox(page).pressSequentially("/msg @priya hello");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Enter");
}

const accept = (page: Page) => page.getByRole("button", { name: "Accept" }).click();

/**
 * Each row gives the title, what the reader does, the request which that sends, and the answer
 * that comes too late.
 */
const LATE: readonly [string, (page: Page) => Promise<void>, RequestName, RequestAnswer<RequestName>][] = [
  ["accepting an invitation", accept, "acceptInvitation", undefined],
  ["a message to a friend", messageFriend, "openDirectMessage", priya.roomId],
  ["a new message", newMessage, "openDirectMessage", priya.roomId],
  ["a command", command, "sendMarkdown", { kind: "Messaged", roomId: priya.roomId }],
];

test.each(LATE)("%s that ends late leads nobody away who writes elsewhere by then", async (_, ask, request, answer) => {
  const core = account();
  const waiting = core.holds(request);
  const page = await openPage(core);
  await ask(page);
  // Resolves once the page has sent the request. From here on the opening is truly under way, and
  // `end` decides when it finishes.
  const { answer: end } = await waiting;
  await page.keyboard.press("Escape");
  await goTo(page, people.jonas);
  await messageBox(page).pressSequentially("half a sen");
  // Going to Jonas has sent requests of its own, so the counts are taken after that. If they are
  // unchanged at the end, the late answer has opened nothing.
  const [places, opened] = [core.sent("roomPlace").length, core.sent("rememberRoom").length];
  end(answer);
  // Nothing is expected to happen, so there is no change to wait for. The fixed pause gives a
  // wrong move time to show.
  await page.waitForTimeout(200);
  await page.keyboard.type("tence");
  // The sentence is typed in two halves around the late answer, "half a sen" and "tence". Had the
  // focus or the room changed in between, the second half would be missing here.
  expect(await messageBox(page).innerText()).toBe("half a sentence");
  expect([core.sent("roomPlace").length, core.sent("rememberRoom").length]).toEqual([places, opened]);
});

test("a card that asks for words stays where it is, though a join ends before the first letter", async () => {
  const core = account(jonas).answers("emojiSections", []);
  const joining = core.holds("acceptInvitation");
  const page = await openPage(core);
  await isOpen(page, people.jonas.displayName);
  await accept(page);
  const { answer } = await joining;
  // The button for a reaction is reached by hovering over the message first.
  await sender(page).hover();
  await page.getByRole("button", { name: "Add Reaction" }).first().click();
  const search = page.getByRole("combobox", { name: "Find the perfect emoji" });
  await search.waitFor();
  // The join ends while the search is open but still empty, so the card can't be told from its
  // text to be in use.
  answer(undefined);
  await page.waitForTimeout(200);
  await page.keyboard.type("smi");
  expect(await search.inputValue()).toBe("smi");
  // No room has been remembered, so the join has not led away from the conversation with the card.
  expect(core.sent("rememberRoom")).toEqual([]);
});

async function fromMenu(page: Page, who = people.jonas): Promise<void> {
  await sender(page, who).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Message" }).click();
}

/** The keyboard would be back in the edit, which everybody reads. */
async function fromMenuInEdit(page: Page): Promise<void> {
  // The messages may still move away from under the pointer.
  await settled(page);
  // The edit must have the focus before the menu is opened, or the case would be no different from
  // the plain menu. The wait for `:focus` below makes sure of that.
  await page.getByRole("listitem", { name: /I have to leave at eight/ }).hover();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  await page.getByRole("textbox", { name: "Edit message" }).and(page.locator(":focus")).waitFor();
  await fromMenu(page);
}

/**
 * Enter chooses the first entry, so the list has to be there before it is pressed. Nothing is
 * typed, and the entry is whatever the core suggests for an empty search.
 */
async function fromSwitcher(page: Page): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").getByRole("listitem").first().waitFor();
  await page.keyboard.press("Enter");
}

/**
 * Types into whatever has the focus, so the caller has to click into a message box beforehand.
 */
async function fromCommand(page: Page): Promise<void> {
  await page.keyboard.type("/msg @priya hello");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Enter");
}

async function fromInvitation(page: Page): Promise<void> {
  // `force` in the second click skips Playwright's checks of whether the button can be pressed.
  // The click is sent even if the first one has already made the button unavailable.
  await accept(page);
  // The second press of a double click.
  await page.getByRole("button", { name: "Accept" }).click({ force: true });
}

/** The message goes out at once, and no list has its conversation yet. */
async function fromCard(page: Page): Promise<void> {
  // Waits at the end until the card is gone, so that what the caller types next can't land in the
  // card's own box.
  await sender(page).click();
  const card = page.getByRole("dialog");
  await card.getByRole("textbox").fill("hello");
  await page.keyboard.press("Enter");
  await card.waitFor({ state: "detached" });
}

// Every road leads to a conversation in NEW_ROOM but waits on a different request. The card's
// message is answered at once by `sendToPerson`, so its row holds `roomPlace`, which is asked on
// the way to opening the room.
test.each([
  ["an accepted invitation", fromInvitation, "acceptInvitation", undefined],
  ["a person's menu", fromMenu, "openDirectMessage", NEW_ROOM],
  ["a person's menu during an edit", fromMenuInEdit, "openDirectMessage", NEW_ROOM],
  ["the quick switcher", fromSwitcher, "openDirectMessage", NEW_ROOM],
  ["a command", fromCommand, "sendMarkdown", { kind: "Messaged", roomId: NEW_ROOM }],
  ["a message on a card", fromCard, "roomPlace", { isDirect: true }],
] as const)("what is typed after %s waits in the conversation's box, and goes into no other room", async (...road) => {
  const [, ask, request, answer] = road;
  // The answers serve all the rows together: the stranger is for the quick switcher,
  // `sendToPerson` for the card and `editTextOf` for the edit. The hold is set after them, and so
  // applies to `roomPlace` too in the card's row.
  const core = account(jonas)
    .answers("previousChannels", [{ kind: "Person", person: person("Tal Stranger") }])
    .answers("sendToPerson", NEW_ROOM)
    .answers("editTextOf", "Yes, but I have to leave at eight.")
    .answers("roomPlace", { isDirect: true });
  const page = await openPage(core);
  await messageBox(page).click();
  const opening = core.holds(request);
  await ask(page);
  const { answer: end } = await opening;
  // The command has itself gone out through `sendMarkdown` by now, so the test compares with this
  // count and not with zero.
  const sent = core.sent("sendMarkdown").length;
  await page.keyboard.type("Between us");
  // There is no conversation to send to yet, so Enter must only break the line. That is why the
  // pattern below allows white space between "Between us" and "and nobody else".
  await page.keyboard.press("Enter");
  await page.keyboard.type("and nobody else");
  end(answer);
  // Waits for the room to be remembered, which shows that NEW_ROOM has opened. The full stop typed
  // afterwards then has to join the earlier words in the same box.
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Home" }, NEW_ROOM]);
  await page.keyboard.type(".");
  await expect.poll(() => messageBox(page).innerText()).toMatch(/^Between us\s+and nobody else.$/);
  expect(core.sent("sendMarkdown")).toHaveLength(sent);
  expect(core.sent("editMessage")).toEqual([]);
});

test("whoever would rather stay where they are writes on there, and what they wrote for the other waits with them", async () => {
  const core = account(jonas);
  const opening = core.holds("openDirectMessage");
  const page = await openPage(core);
  await messageBox(page).click();
  await page.keyboard.type("half a sen");
  await fromMenu(page);
  const { answer } = await opening;
  await page.keyboard.type("Between us");
  // Escape gives up the wait, and the keyboard goes back to the open room's box. There "tence"
  // completes "half a sen", while "Between us" stays with the conversation it was meant for.
  await page.keyboard.press("Escape");
  await page.keyboard.type("tence");
  // Jonas's conversation is already the open one, so an answer with his room couldn't show whether
  // the page had moved. Priya's room stands in for the conversation that was asked for.
  answer(priya.roomId);
  await page.waitForTimeout(200);
  expect(await messageBox(page).innerText()).toBe("half a sentence");
  // Only now does the reader go there themselves, and the words they gave up waiting with are in
  // its box.
  await goTo(page, people.priya);
  expect(await messageBox(page).innerText()).toBe("Between us");
});

test("whoever asks again for somebody goes on with their words, which are for nobody else", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // One hold for each of the three asks, two for Jonas and one for Léa. The second is left out
  // because it is never answered: the answer to the first is enough for Jonas's words to find
  // their room.
  const [first, , last] = [1, 2, 3].map(() => core.holds("openDirectMessage"));
  await fromMenu(page);
  await page.keyboard.type("For Jonas");
  await fromMenu(page);
  await page.keyboard.type(" alone");
  // The second ask for the same person goes on with the draft of the first: "For Jonas" and "
  // alone" stand in one box.
  expect(await messageBox(page).innerText()).toBe("For Jonas alone");
  await fromMenu(page, people.lea);
  await page.keyboard.type("For Léa");
  // Both answers arrive, but only the conversation asked for last is opened. The words for Jonas
  // go to the room named in the first answer, which is Priya's here, and are found there below.
  (await first)?.answer(priya.roomId);
  (await last)?.answer(conversations.lea.roomId);
  await isOpen(page, people.lea.displayName);
  expect(await messageBox(page).innerText()).toBe("For Léa");
  await goTo(page, people.priya);
  expect(await messageBox(page).innerText()).toBe("For Jonas alone");
});

test("words for a conversation that can't be made wait until it can, and go into no other room", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  const opening = core.holds("openDirectMessage");
  // Opening the thread puts a second message box on the page. `nth(1)` is the thread's box, the
  // one that has the keyboard when the conversation is asked for.
  await page.getByRole("button", { name: /5 replies/ }).click();
  await messageBox(page).nth(1).click();
  await fromMenu(page);
  const { refuse } = await opening;
  await page.keyboard.type("Between us");
  refuse("Forbidden", "not allowed");
  await page.getByText("Could not open @Jonas Weber.").waitFor();
  // The refusal doesn't take the box away. Typing goes on in it, and Enter must not send the words
  // to the room behind.
  await page.keyboard.type("!");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Stay Here" }).click();
  // After "Stay Here" the keyboard is back in the thread's box, where the reader was before they
  // asked.
  await page.keyboard.type("half a sentence");
  expect(await messageBox(page).nth(1).innerText()).toBe("half a sentence");

  // The homeserver may have made it all the same.
  await page.getByRole("button", { name: "Direct Messages" }).click();
  await goTo(page, people.jonas);
  // The Enter pressed after the refusal may have left a line break at the end, which `trim` takes
  // off.
  expect((await messageBox(page).innerText()).trim()).toBe("Between us!");
  expect(core.sent("sendMarkdown")).toEqual([]);
});

// Here the wait begins on a page with no open room, so there is no message box to which the
// keyboard could return.
test("what is typed on the Friends page for a conversation that is to come stands in its box", async () => {
  const core = account();
  const opening = core.holds("openDirectMessage");
  const page = await openPage(core);
  await messageFriend(page);
  const { answer } = await opening;
  await page.keyboard.type("Between us");
  answer(priya.roomId);
  await isOpen(page, people.priya.displayName);
  expect(await messageBox(page).innerText()).toBe("Between us");
});

// The space's tree starts without a value, so there are two waits, one for the join and one for
// the channel. "Hello " is typed during the first and "all" during the second, and both must reach
// the box of welcome.
test("what is typed after an invitation to a space is for the channel on which that opens", async () => {
  const { spaceId } = spaces.books;
  const core = account(jonas)
    .starts("invitations", [{ kind: "Reset", values: [room("Slow Readers", { isSpace: true, roomId: spaceId })] }])
    .starts("spaceTree", () => undefined);
  const page = await openPage(core);
  const joining = core.holds("acceptInvitation");
  await accept(page);
  const { answer } = await joining;
  await page.keyboard.type("Hello ");
  answer(undefined);
  // The heading of Jonas's conversation goes once the page has turned to the space. Without this
  // wait "all" might still be typed during the join.
  await page.getByRole("heading", { level: 1, name: people.jonas.displayName }).waitFor({ state: "detached" });
  await page.keyboard.type("all");
  // Only with the tree does the page learn which channel to open.
  core.feeds("spaceTree", { ...gardenTree, space: spaces.books }, spaceId);
  await isOpen(page, "welcome");
  expect(await messageBox(page).innerText()).toBe("Hello all");
});

// The tree has no joined room, just one channel that could be joined, so there is nothing for the
// space to open on.
test("what is typed on for a space that opens on no channel waits in a box, and presses nothing", async () => {
  const { spaceId } = spaces.books;
  const core = account(jonas)
    .starts("invitations", [{ kind: "Reset", values: [room("Slow Readers", { isSpace: true, roomId: spaceId })] }])
    .starts("spaceTree", { ...gardenTree, space: spaces.books, rooms: [], categories: [], joinable: [joinable] })
    .answers("joinSpaceRoom", undefined);
  const page = await openPage(core);
  const joining = core.holds("acceptInvitation");
  await accept(page);
  const { answer } = await joining;
  await page.keyboard.type("Hello ");
  answer(undefined);
  await page.getByText("Choose a channel from the list to join it.").waitFor();
  // These words contain spaces, and a space presses a focused button. That `joinSpaceRoom` was
  // never sent shows that the channel's button didn't get them.
  await page.keyboard.type("to all of you");
  expect(await messageBox(page).innerText()).toBe("Hello to all of you");
  expect(core.sent("joinSpaceRoom")).toEqual([]);
});

// The list and the answer to the join arrive separately, and here the list is first. The text is
// typed in three parts, before the list, between the two and after the answer: "Which p", "ap" and
// "er?" have to make "Which paper?".
test("a channel that its list shows before it is joined splits nothing that is written for it", async () => {
  const { spaceId } = spaces.books;
  const tree = { ...gardenTree, space: spaces.books, rooms: [], categories: [], joinable: [joinable] };
  const core = account(jonas)
    .starts("invitations", [{ kind: "Reset", values: [room("Slow Readers", { isSpace: true, roomId: spaceId })] }])
    .starts("spaceTree", tree)
    .answers("acceptInvitation", undefined);
  const page = await openPage(core);
  await accept(page);
  const joining = core.holds("joinSpaceRoom");
  await page.getByRole("button", { name: "novels" }).click();
  const { answer } = await joining;
  await page.keyboard.type("Which p");
  // Moves the channel from `joinable` to `rooms` while `joinSpaceRoom` is still unanswered.
  core.feeds("spaceTree", { ...tree, rooms: [room("novels", { roomId: joinable.roomId })], joinable: [] }, spaceId);
  await isOpen(page, "novels");
  await page.keyboard.type("ap");
  answer(undefined);
  // The notice goes only after the answer, so the last part is typed once the opening is
  // completely over.
  await page.getByText("Opening #novels…").waitFor({ state: "detached" });
  await page.keyboard.type("er?");
  expect((await messageBox(page).innerText()).trim()).toBe("Which paper?");
});
// The two rows differ in what has the keyboard when the switcher opens: the thread's box, or the
// box of a conversation still being waited for. Neither may get it back, since the reader chose
// the room.
test.each([
  ["from its thread", false],
  ["while waiting for somebody beside a thread", true],
])("whoever chooses the open room in the quick switcher, %s, writes in the room", async (_, waits) => {
  const core = livelyAccount()
    .answers("previousChannels", [{ kind: "Person", person: person("Tal Stranger") }])
    .answers("switchResults", (text) => ({
      ...{ scope: "Everything", term: `${text}`, entries: [{ kind: "Room", room: rooms.seedlings }] },
    }));
  const page = await openPage(core);
  await page.getByRole("button", { name: /5 replies/ }).click();
  await page.getByRole("textbox", { name: waits ? "Message #seedlings" : "Message Thread" }).click();
  if (waits) {
    // The wait for the stranger is begun from the room's box, with the thread open beside it. The
    // "w " typed meanwhile belongs to the stranger, and the exact text at the end shows that none
    // of it went into the room.
    const opening = core.holds("openDirectMessage");
    await fromSwitcher(page);
    await opening;
    await page.getByRole("textbox", { name: "Message @Tal Stranger" }).and(page.locator(":focus")).waitFor();
    await page.keyboard.type("w ");
  }
  await page.keyboard.press("Control+k");
  await page.keyboard.type("seed");
  // The result has to be in the list before Enter, or another entry might be chosen.
  await page.getByRole("dialog").getByRole("listitem").filter({ hasText: "seedlings" }).first().waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.keyboard.type("for all");
  expect(await page.getByRole("textbox", { name: "Message #seedlings" }).innerText()).toBe("for all");
});

// The press opens a room and its thread while the switcher still has the keyboard. Two things then
// compete for the focus: the thread that opens and the dialog that closes.
test("a notification of a thread that is pressed over the quick switcher leaves the keyboard to the thread", async () => {
  const bridge = new StubBridge();
  const core = livelyAccount({ shown: { kind: "Home" }, room: jonas });
  const page = await openPage(core, { bridge });
  await isOpen(page, people.jonas.displayName);
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").waitFor();
  const [roomId, spaceId] = [rooms.seedlings.roomId, spaces.garden.spaceId];
  await bridge.tells("onOpenRoom", { roomId, spaceId, eventId: "$reply", threadRootId: "$root" });
  await page.getByRole("textbox", { name: "Message Thread" }).waitFor();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The dialog is gone, but a late return of the focus could still follow. The page is left to
  // come to rest before typing, so that such a return would show.
  await settled(page);
  await page.keyboard.type("for the thread");
  expect(await page.getByRole("textbox", { name: "Message Thread" }).innerText()).toBe("for the thread");
});

test("what is typed after a press on a notification answers no question that stands open, and is no shortcut", async () => {
  const bridge = new StubBridge();
  const core = livelyAccount().answers("leaveRoom", undefined);
  const page = await openPage(core, { bridge });
  const { roomId } = rooms.seedlings;
  await messageBox(page).click();
  // Takes the keyboard out of the message box, so "reply" can arrive there only if the
  // notification puts it back.
  await page.keyboard.press("Shift+Tab");
  await bridge.tells("onOpenRoom", { roomId, eventId: "$news" });
  await page.keyboard.type("reply");
  expect(await messageBox(page).innerText()).toBe("reply");

  await page
    .getByRole("button", { name: /seedlings/ })
    .first()
    .click({ button: "right" });
  await page.getByRole("menuitem", { name: /^Leave/ }).click();
  await page.getByRole("dialog", { name: /^Leave/ }).waitFor();
  // The question about leaving is still open when the second notification comes. If its button had
  // the focus, the Enter after "ok" would confirm it, and `leaveRoom` would be sent.
  await bridge.tells("onOpenRoom", { roomId: jonas.roomId });
  await page.keyboard.type("ok");
  await page.keyboard.press("Enter");
  await settled(page);
  expect(core.sent("leaveRoom")).toEqual([]);
});

test("the rest of a sentence in a room that its reader has left goes into no other room", async () => {
  // The answer "Leave" makes the page ask first, so the command alone leaves nothing. `leaveRoom`
  // is sent after the button in the dialog.
  const core = livelyAccount().answers("sendMarkdown", { kind: "Leave" });
  const page = await openPage(core);
  await messageBox(page).click();
  await page.keyboard.type("/leave");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Enter");
  const leaving = core.holds("leaveRoom");
  await page.getByRole("dialog").getByRole("button", { name: "Leave", exact: true }).click();
  const { answer } = await leaving;
  // The sentence is cut in two by the end of the leave: "Goodbye every" is typed while it runs,
  // "body" when the box is gone. The Enter after that must find no room to send to.
  await page.keyboard.type("Goodbye every");
  answer(undefined);
  await messageBox(page).waitFor({ state: "detached" });
  await page.keyboard.type("body");
  await page.keyboard.press("Enter");
  // The second argument of `sendMarkdown` is the text. The command is the only one that went out.
  expect(core.sent("sendMarkdown").map(([, text]) => text)).toEqual(["/leave"]);
});

/** Somebody puts the reader out of the open channel. */
async function putOut(page: Page, core: ReturnType<typeof livelyAccount>): Promise<void> {
  // The room loses its place, the reason for the removal can be read, and the new tree no longer
  // has the categories. The answers are set before the tree is fed, as the page may ask for them
  // as soon as it changes.
  core
    .answers("roomPlace", undefined)
    .answers("removal", { by: people.lea.displayName, roomName: "seedlings" })
    .feeds("spaceTree", { ...gardenTree, categories: [] }, spaces.garden.spaceId);
  await page.getByText(/removed you from seedlings/).waitFor();
}

test("who is put out between two sentences writes the second one to nobody else", async () => {
  const core = livelyAccount().answers("sendMarkdown", { kind: "Sent" });
  const page = await openPage(core);
  await messageBox(page).click();
  await page.keyboard.type("First");
  await page.keyboard.press("Enter");
  await putOut(page, core);
  await page.keyboard.type("Second");
  await page.keyboard.press("Enter");
  // The page has gone to Friends, so anything that "Second" and its Enter could set off there has
  // had its chance.
  await page.getByRole("region", { name: "Friends" }).waitFor();
  expect(core.sent("sendMarkdown").map(([, text]) => text)).toEqual(["First"]);
});

/** The open channel goes on in another one. */
async function moveOn(_: Page, core: ReturnType<typeof livelyAccount>): Promise<void> {
  const { spaceId } = spaces.garden;
  const next = { ...rooms.seedlings, roomId: "!next:talvero.test" };
  // Only the old room may point to the next one. If the answer were the same for both, the next
  // room would go on in itself.
  const isOld = (roomId: unknown): boolean => roomId === rooms.seedlings.roomId;
  core
    .answers("roomPlace", (roomId) => ({
      isDirect: false,
      place: { spaceId, spaceName: "Rooftop Garden" },
      ...(isOld(roomId) && { goesOnIn: next.roomId }),
    }))
    .feeds("spaceTree", { ...gardenTree, categories: [], rooms: [...gardenTree.rooms, next] }, spaceId);
  // Waits for the move as well as checking it: the next room is remembered as open in the garden.
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Space", spaceId }, next.roomId]);
}

async function leave(page: Page, core: ReturnType<typeof livelyAccount>): Promise<void> {
  core.answers("leaveRoom", undefined);
  await page
    .getByRole("button", { name: /seedlings/ })
    .first()
    .click({ button: "right" });
  await page.getByRole("menuitem", { name: /^Leave/ }).click();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^Leave/ })
    .click();
  // The caller goes on typing at once, so this returns only when the room's title has gone.
  await page.getByRole("heading", { level: 1, name: "seedlings" }).waitFor({ state: "detached" });
}

// Each row disturbs the page during the wait, some of them by taking away the very room from which
// the reader asked. "Between" is typed after the disturbance and " us" after the opening, and they
// have to meet in Jonas's box.
test.each([
  ["a look into the quick switcher", lookIntoSwitcher],
  ["being put out of the open channel", putOut],
  ["leaving the open channel", leave],
  ["the open channel's going on in another one", moveOn],
])("%s doesn't end the wait for a conversation", async (_, meanwhile) => {
  const core = livelyAccount();
  const page = await openPage(core);
  const opening = core.holds("openDirectMessage");
  await fromMenu(page);
  const { answer } = await opening;
  await meanwhile(page, core);
  await page.keyboard.type("Between");
  answer(jonas.roomId);
  await isOpen(page, people.jonas.displayName);
  await page.keyboard.type(" us");
  expect(await messageBox(page).innerText()).toBe("Between us");
});

test("a conversation that is ready while its reader looks for something else opens once they come back from that", async () => {
  const core = livelyAccount().answers("emojiSections", []);
  const page = await openPage(core);
  const opening = core.holds("openDirectMessage");
  await fromMenu(page);
  const { answer } = await opening;
  await page.keyboard.type("Between");
  await sender(page).hover();
  await page.getByRole("button", { name: "Add Reaction" }).first().click();
  await page.getByRole("combobox", { name: "Find the perfect emoji" }).waitFor();
  // The conversation is ready while the emoji search has the keyboard. It must not open yet, which
  // the empty list of remembered rooms confirms.
  answer(jonas.roomId);
  await page.waitForTimeout(200);
  expect(core.sent("rememberRoom")).toEqual([]);
  // Closing the search brings the reader back to their draft, so " us" follows "Between" and the
  // conversation may open now.
  await page.keyboard.press("Escape");
  await page.keyboard.type(" us");
  await isOpen(page, people.jonas.displayName);
  expect(await messageBox(page).innerText()).toBe("Between us");
});

test.each([
  ["a thread", (page: Page) => page.getByRole("button", { name: /5 replies/ }).click(), "Message Thread"],
  [
    "a mention",
    async (page: Page) => {
      await sender(page, people.lea).click({ button: "right" });
      await page.getByRole("menuitem", { name: "Mention" }).click();
    },
    "Message #seedlings",
  ],
])("whoever begins %s while they wait for a conversation writes there, and stays", async (_, begin, box) => {
  const core = livelyAccount();
  const page = await openPage(core);
  const opening = core.holds("openDirectMessage");
  await fromMenu(page);
  const { answer } = await opening;
  await begin(page);
  // The box must have the focus before the answer comes, because it is this new occupation that
  // keeps the page from moving.
  await page.getByRole("textbox", { name: box }).and(page.locator(":focus")).waitFor();
  answer(jonas.roomId);
  await page.waitForTimeout(200);
  await page.keyboard.type("for all");
  // A mention has already put text into the box, so only the typed part is looked for.
  expect(await page.getByRole("textbox", { name: box }).innerText()).toContain("for all");
  expect(core.sent("rememberRoom")).toEqual([]);
});

test("whoever asked from a thread's box and then answers a message of the room writes in the room's box", async () => {
  const core = livelyAccount().answers("previousChannels", [{ kind: "Person", person: person("Tal Stranger") }]);
  const page = await openPage(core);
  // Never answered, so the reader is waiting for the stranger through the whole test.
  void core.holds("openDirectMessage");
  await page.getByRole("button", { name: /5 replies/ }).click();
  await page.getByRole("textbox", { name: "Message Thread" }).click();
  await fromSwitcher(page);
  await page.keyboard.type("Between us");
  // The ask came from the thread's box, to which the keyboard might be returned. The reply is to a
  // message of the room, so it has to go to the room's box, and without the words meant for the
  // stranger.
  await page.getByRole("listitem", { name: /heating mat/ }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Reply" }).click();
  await page.keyboard.type("for all");
  expect(await page.getByRole("textbox", { name: "Message #seedlings" }).innerText()).toBe("for all");
});

test("words for a conversation go with the account of whoever wrote them", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  void core.holds("openDirectMessage");
  await fromMenu(page);
  await page.keyboard.type("Between us");
  // Signing out must take the draft off the page. Then somebody else signs in on the same page,
  // and the draft must not come back for them.
  core.feeds("account", { kind: "SignedOut" });
  await page.getByText("Between us").waitFor({ state: "detached" });
  core.feeds("account", { kind: "SignedIn", userId: people.kofi.userId, sync: "Running" });
  // The count is zero on an empty page as well, so the check waits until the second account's
  // message box is there.
  await messageBox(page).waitFor();
  expect(await page.getByText("Between us").count()).toBe(0);
});

async function lookIntoSwitcher(page: Page): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").waitFor();
  // These letters are for the search alone. If they reached the waiting draft, the caller would
  // not find exactly "Between us".
  await page.keyboard.type("har");
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

test("the rest of a sentence in a space that its reader has left goes into no conversation", async () => {
  const core = livelyAccount();
  // Home remembers Priya's conversation as its open room. It is the one that could come up when
  // the space is gone, and so the one that could wrongly receive the rest of the sentence.
  core.answers("rememberedPlaces", {
    shown: { kind: "Space", spaceId: spaces.garden.spaceId },
    spaceRooms: { [spaces.garden.spaceId]: rooms.seedlings.roomId },
    homeRoomId: priya.roomId,
  });
  const page = await openPage(core);
  const leaving = core.holds("leaveSpace");
  await page.getByRole("button", { name: spaces.garden.displayName }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Leave Space" }).click();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /^Leave/ })
    .click();
  const { answer } = await leaving;
  await page.keyboard.type("Goodbye every");
  answer(undefined);
  // The box of the space's channel has to go first, so that "body" and Enter are typed after the
  // leave and not during it.
  await messageBox(page).waitFor({ state: "detached" });
  await page.keyboard.type("body");
  await page.keyboard.press("Enter");
  expect(core.sent("sendMarkdown")).toEqual([]);
});
