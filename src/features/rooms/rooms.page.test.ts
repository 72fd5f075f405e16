/*
 * Drives the built page in a browser against a scripted core, to check the lists of rooms: moving
 * by keyboard, folding, joining, invitations, menus, and where things stand on the screen. A test
 * scripts the account first, then opens the page, acts as the reader would, and compares both what
 * shows and which calls the core was sent. Calls can be answered, refused or held open, and held
 * ones let a test act while an answer is still due. Before a test claims that something did not
 * happen, it mostly lets the page settle, since an early look would prove nothing.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import type { RoomSummary, SpaceTree } from "../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../shared/core-port/settings.ts";
import { builtPages } from "../../testing/built-page.ts";
import { room } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { conversations, gardenTree, livelyAccount, people, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { focusedName, settled } from "../../testing/test-browser.ts";

const openPage = builtPages();
/**
 * A batch of changes with a single one in it, which puts these rows in place of the whole list.
 * Lists are fed as such batches; a smaller change looks like the `Remove` further down.
 */
const reset = <Row>(values: readonly Row[]) => [{ kind: "Reset" as const, values }];
const compost = gardenTree.categories[0]?.joinable[0]?.roomId ?? "";

/**
 * The rail with the spaces is the first navigation and the list of rooms the last, so a space's
 * button is not taken for a row. Matching is exact because "bed-3" would otherwise find "bed-39"
 * as well.
 */
const row = (page: Page, name: string) =>
  page.getByRole("navigation").last().getByRole("button", { name, exact: true });
const openRow = (page: Page) =>
  page.getByRole("navigation").last().locator("[aria-current=page]").getAttribute("aria-label");
/**
 * The keys go one after the other, and the answer is the name of what has the focus after the last
 * of them.
 */
const press = async (page: Page, ...keys: readonly string[]) => {
  for (const key of keys) await page.keyboard.press(key);
  return focusedName(page);
};
const menuItems = (page: Page) => page.getByRole("menu").first().getByRole("menuitem").allTextContents();

test("a space's list is one stop of the Tab order, without the rows of folded categories", async () => {
  const page = await openPage(livelyAccount());
  await row(page, "seedlings").focus();
  expect(await press(page, "ArrowUp")).toBe("Growing");
  // Enter folds "Growing", so the next row down is "Together" and not a channel in between. The
  // lines after it check the ends of the list: down from the last row and up from the first, the
  // focus stays where it is.
  expect(await press(page, "Enter", "ArrowDown")).toBe("Together");
  expect(await press(page, "ArrowDown", "End")).toBe("committee");
  expect(await press(page, "ArrowDown")).toBe("committee");
  expect(await press(page, "Home", "ArrowUp")).toBe("welcome");
  await row(page, "seedlings").waitFor({ state: "detached" });
  // Another space and back: nothing is folded any more.
  await page.getByRole("button", { name: "Slow Readers" }).click();
  await page.getByRole("button", { name: "Rooftop Garden" }).first().click();
  await row(page, "seedlings").waitFor();
});

test("a category unfolds where it stands, also with the open room far down in it", async () => {
  const many = Array.from({ length: 40 }, (_, index) => room(`bed-${index}`));
  const category = { spaceId: "!beds:talvero.test", displayName: "Beds", rooms: many, joinable: [] };
  const shown = { kind: "Space", spaceId: spaces.garden.spaceId } as const;
  // The open room is the last of the forty. Folding has to take its row away too, and unfolding
  // must not scroll down to it.
  const core = livelyAccount({ shown, ...(many[39] && { room: many[39] }) });
  const page = await openPage(core.starts("spaceTree", { ...gardenTree, categories: [category] }));
  await row(page, "Beds").scrollIntoViewIfNeeded();
  // The box is measured from the edge of the viewport, so it has to be taken after the scrolling.
  // Any jump of the list between here and the end of the test would change its `y`.
  const before = await row(page, "Beds").boundingBox();
  await row(page, "Beds").click();
  await row(page, "bed-39").waitFor({ state: "detached" });
  await row(page, "Beds").click();
  await row(page, "bed-39").waitFor();
  expect(await row(page, "Beds").boundingBox()).toEqual(before);
});

test("the arrow keys pass a channel that stands in several categories", async () => {
  const [growing, together] = gardenTree.categories;
  if (!growing || !together) throw new Error("the garden has two categories");
  // "seedlings" now stands in both categories. If the arrow keys looked up their position by room,
  // the second ArrowDown would go on from the row in "Growing" and not reach "committee".
  const shared = { ...together, rooms: [rooms.seedlings, rooms.committee] };
  const page = await openPage(livelyAccount().starts("spaceTree", { ...gardenTree, categories: [growing, shared] }));
  await row(page, "Together").focus();
  expect(await press(page, "ArrowDown")).toBe("seedlings");
  expect(await press(page, "ArrowDown")).toBe("committee");
  // Two rows for one room must still leave a single stop for Tab.
  expect(await page.getByRole("navigation").last().locator("[data-roving-item][tabindex='0']").count()).toBe(1);
});

test("a list stays where it is as the reader presses the second row of a channel that two categories have", async () => {
  const beds = Array.from({ length: 40 }, (_, index) => room(`bed-${index}`));
  const [growing, together] = gardenTree.categories;
  if (!growing || !together) throw new Error("the garden has two categories");
  const categories = [{ ...growing, rooms: [rooms.harvest, ...beds] }, together];
  const page = await openPage(livelyAccount().starts("spaceTree", { ...gardenTree, categories }));
  // This is the row in the second category, below the forty beds. A list that scrolled to the
  // first row of the opened channel would carry it out of its place.
  const second = row(page, "harvest-party").last();
  await second.scrollIntoViewIfNeeded();
  const before = await second.boundingBox();
  await second.click();
  await page.getByRole("textbox", { name: "Message #harvest-party" }).waitFor();
  expect(await second.boundingBox()).toEqual(before);
  const isOpen = (one: Locator) => one.getAttribute("aria-current");
  // The room is the same for both rows, but just the pressed one is marked as the current page.
  expect([await isOpen(row(page, "harvest-party").first()), await isOpen(second)]).toEqual([null, "page"]);
});

test("a channel joins once however often it is pressed, and opens only where the reader still is", async () => {
  const core = livelyAccount().answers("joinSpaceRoom", undefined);
  const page = await openPage(core);
  // From here on the call stays without an answer. The promise resolves once the page has made the
  // call, and gives the means to answer or refuse it.
  const joining = core.holds("joinSpaceRoom");
  await row(page, "compost").click();
  await page.getByText("Joining…").waitFor();
  await row(page, "compost").click();
  await page.getByRole("button", { name: "Slow Readers" }).click();
  await row(page, "off-topic").waitFor();
  await page.getByRole("button", { name: "Rooftop Garden" }).first().click();
  await page.getByText("Joining…").waitFor();
  // The third press comes after the list was left and shown again. It must not send a second call,
  // so the pending join has to be remembered beyond one visit to the list.
  await row(page, "compost").click();
  await page.getByRole("button", { name: "Slow Readers" }).click();
  await row(page, "off-topic").waitFor();
  // The answer arrives while the reader looks at "Slow Readers". Joining succeeds, but the channel
  // must not open, which is why no `rememberRoom` with its ID may have been sent.
  (await joining).answer(undefined);
  await settled(page);
  await page.getByRole("button", { name: "Rooftop Garden" }).first().click();
  await row(page, "welcome").waitFor();
  expect(core.sent("joinSpaceRoom")).toEqual([[compost, ["talvero.test"]]]);
  const opened = () => core.sent("rememberRoom").filter(([, roomId]) => roomId === compost);
  expect(opened()).toEqual([]);
  // Refused, the reader is told why; pressed anew and awaited, it opens, and its row may go.
  core.refuses("joinSpaceRoom", "Forbidden");
  await row(page, "compost").click();
  await page.getByText("You need an invitation to join this channel, or you were banned from it.").waitFor();
  core.answers("joinSpaceRoom", undefined);
  await row(page, "compost").click();
  // Afterwards the page goes on to where the core has it, which is in no space here.
  await vi.waitFor(() => expect(opened()[0]).toEqual([{ kind: "Space", spaceId: spaces.garden.spaceId }, compost]));
});

test("what is typed after a press on a channel that is yet to be joined waits for it, and goes into no other", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // The focus starts in the box of "seedlings", which is where the words would land if the press
  // on "compost" did not take them away from it.
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  const joining = core.holds("joinSpaceRoom");
  await row(page, "compost").click();
  const { answer } = await joining;
  await page.keyboard.type("Who has worms?");
  await page.keyboard.press("Enter");
  core.finishWrites();
  // The words are kept as a draft of the channel being joined. Enter sends nothing as long as the
  // join is pending; it becomes the line break at the end of the draft.
  expect(await core.asked("keepDraft")).toEqual([{ roomId: compost }, "Who has worms?\n"]);
  answer(undefined);
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Space", spaceId: spaces.garden.spaceId }, compost]);
  expect(core.sent("sendMarkdown")).toEqual([]);
});

test("an invitation is answered once at a time, and its failures are told", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } })
    .starts("invitations", reset([room("Chess night", { inviter: "Yuki Tanaka" })]))
    .refuses("declineInvitation", "Network", "no connection");
  const page = await openPage(core);
  await page.getByText("Invited by Yuki Tanaka").waitFor();
  const accepting = core.holds("acceptInvitation");
  const accept = page.getByRole("button", { name: "Accept" });
  await accept.click();
  // Playwright would wait for a button to become enabled before it clicks; `force` skips that
  // wait, so the press is tried while the first answer is due. Neither it nor the one on "Decline"
  // may have an effect: one call is sent, and no dialog opens.
  await accept.click({ force: true });
  await page.getByRole("button", { name: "Decline" }).click({ force: true });
  (await accepting).refuse("Failed", "the room is full");
  await page.getByText("The invitation could not be accepted: the room is full.").waitFor();
  expect(core.sent("acceptInvitation")).toHaveLength(1);
  expect(await page.getByRole("dialog").count()).toBe(0);

  await page.getByRole("button", { name: "Decline" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
  // Cancelling leaves nothing on the page to wait for, so the page is left to settle before the
  // absence of a call counts.
  await settled(page);
  expect(core.sent("declineInvitation")).toEqual([]);
  const decline = async (): Promise<void> => {
    await page.getByRole("button", { name: "Decline" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Decline" }).click();
  };
  await decline();
  await page.getByText("The invitation could not be declined: no connection.").waitFor();
  core.answers("declineInvitation", undefined);
  await decline();
  // The refused attempt was the first call, so the second one is awaited here. The invitation then
  // goes because the core feeds an empty list, and its heading goes with it.
  await core.asked("declineInvitation", 2);
  core.feeds("invitations", reset([]));
  await page.getByRole("heading", { name: "Invitations" }).waitFor({ state: "detached" });
});

test("whoever floods the reader with invitations moves no conversation out of sight, and is ignored from any of them", async () => {
  const from = { inviter: "Yuki Tanaka", inviterId: people.yuki.userId };
  const core = livelyAccount({ shown: { kind: "Home" } })
    .starts("invitations", reset([...Array(40).keys()].map((number) => room(`Win a prize ${number}`, from))))
    .answers("ignore", undefined);
  const page = await openPage(core);
  const conversation = page.getByRole("list", { name: "Direct Messages" }).getByRole("listitem").first();
  // Forty invitations stand in the list, and the first conversation must still end above the lower
  // edge of the window without any scrolling.
  expect(await conversation.evaluate((row) => row.getBoundingClientRect().bottom < innerHeight)).toBe(true);
  await page.getByText("Win a prize 39").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Ignore" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Ignore" }).click();
  // Ignoring is aimed at the person who invites, not at the one room: the last of the forty leads
  // to the same user ID as any other would.
  expect(await core.asked("ignore")).toEqual([people.yuki.userId]);
});

test("whoever declines an invitation by keyboard goes on at the next one", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } })
    .starts("invitations", reset([room("Chess night"), room("Win a prize"), room("Win again")]))
    .answers("declineInvitation", undefined);
  const page = await openPage(core);
  await page.getByRole("listitem", { name: "Win a prize" }).getByRole("button", { name: "Decline" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Decline" }).press("Enter");
  await core.asked("declineInvitation");
  // Index 1 is "Win a prize", the middle one of three. Its button had the focus before the dialog,
  // and with the row gone the focus has to go to "Win again", which moves up to that index.
  core.feeds("invitations", [{ kind: "Remove", index: 1 }]);
  const following = page.getByRole("listitem", { name: "Win again" }).getByRole("button", { name: "Decline" });
  await vi.waitFor(async () => expect(await following.evaluate((one) => one === document.activeElement)).toBe(true));
});

/** The lists on Home by their names, with the rows that are drawn as conversations: those with a second line. */
const homeLists = (page: Page) =>
  page
    .getByRole("navigation")
    .last()
    .getByRole("list")
    .evaluateAll((lists) =>
      lists.map((list) => [
        list.getAttribute("aria-label"),
        list.textContent?.match(/Lost and found(\d+ Members)?/)?.[0],
      ]),
    );

// Each case gives the placement, the lists expected on Home, and whether the rail shows a "Rooms"
// button. A list without the room "Lost and found" yields undefined. As a conversation the room
// has its count of members in a second line; in a section of its own it has the name alone.
test.each<[RoomsPlacement, unknown, boolean]>([
  ["Server", [["Direct Messages", undefined]], true],
  ["DirectMessages", [["Direct Messages", "Lost and found160 Members"]], false],
  [
    "HomeSection",
    [
      ["Direct Messages", undefined],
      ["Rooms", "Lost and found"],
    ],
    false,
  ],
])("rooms outside spaces stand where the reader placed them: %s", async (placement, lists, onRail) => {
  const page = await openPage(livelyAccount({ shown: { kind: "Home" } }).keeps("roomsPlacement", placement));
  await row(page, "Priya Nair").waitFor();
  await vi.waitFor(async () => expect(await homeLists(page)).toEqual(lists));
  expect(await page.getByRole("navigation").first().getByRole("button", { name: "Rooms" }).isVisible()).toBe(onRail);
});

test("Tab reaches the cross of the focused conversation, and closing the open one leads to the friends", async () => {
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.priya }).answers(
    "closeDirectMessage",
    undefined,
  );
  const page = await openPage(core);
  await row(page, "Jonas Weber").focus();
  // ArrowDown goes from Jonas to Priya, and Tab from her row to its cross. Her conversation is
  // also the open one, so closing it has to forget the room that Home remembers and show the
  // friends instead.
  expect(await press(page, "ArrowDown", "Tab")).toBe("Close DM");
  await page.keyboard.press("Enter");
  expect(await core.asked("closeDirectMessage")).toEqual([conversations.priya.roomId]);
  await core.asked("forgetHomeRoom");
  await page.getByRole("region", { name: "Friends" }).waitFor();
  // From the invitations and the "+" no arrow key moves.
  await page.getByRole("button", { name: "Create Message" }).focus();
  expect(await press(page, "ArrowDown")).toBe("Create Message");
});

test("a channel's menu waits for the reader's rights, and leaving opens the top of the list", async () => {
  const core = livelyAccount().answers("leaveRoom", undefined);
  const page = await openPage(core);
  await row(page, "committee").waitFor();
  const rights = core.holds("roomCapabilities", rooms.committee.roomId);
  await page.mouse.move(900, 300);
  // Sending the event directly opens the menu without bringing the mouse over the row; the pointer
  // stays where it was put just before.
  await row(page, "committee").dispatchEvent("contextmenu", { button: 2, clientX: 200, clientY: 200 });
  const asked = await rights;
  expect(await page.getByRole("menu").count()).toBe(0);
  // Refused rights do not keep the menu away. It opens with the entries that stay when no rights
  // are known.
  asked.refuse("Network");
  await page.getByRole("menu").waitFor();
  expect(await menuItems(page)).toEqual(["Notifications", "Copy Link", "Leave"]);
  await page.keyboard.press("Escape");
  await openMenu(page, "seedlings");
  await page.getByRole("menuitem", { name: "Leave" }).click();
  await page.getByRole("dialog", { name: "Leave seedlings" }).getByRole("button", { name: "Leave" }).click();
  // "seedlings" was the open channel, so leaving it needs a new one, and that is the first row of
  // the list.
  await vi.waitFor(async () => expect(await openRow(page)).toBe("welcome"));
});

/**
 * Returns when the menu is visible. A test that holds back what the menu reads has to click by
 * itself, or it would wait here for an answer it has yet to give.
 */
async function openMenu(page: Page, name: string): Promise<void> {
  await row(page, name).click({ button: "right" });
  await page.getByRole("menu").waitFor();
}

test("a group is left after its question only, and then the friends show", async () => {
  const { hike } = conversations;
  const core = livelyAccount({ shown: { kind: "Home" }, room: hike }).answers("leaveRoom", undefined);
  const page = await openPage(core);
  const answer = async (name: string): Promise<void> => {
    await openMenu(page, hike.displayName);
    await page.getByRole("menuitem", { name: "Leave Group" }).click();
    await page.getByRole("dialog", { name: "Leave 'Weekend hike'" }).getByRole("button", { name }).click();
  };
  await answer("Cancel");
  // After "Cancel" the group is still open and nothing was sent. The single call at the end
  // therefore belongs to the second round.
  await page.getByRole("textbox", { name: "Message Weekend hike" }).waitFor();
  await settled(page);
  expect(core.sent("leaveRoom")).toEqual([]);
  await answer("Leave Group");
  await page.getByRole("region", { name: "Friends" }).waitFor();
  expect(core.sent("leaveRoom")).toEqual([[hike.roomId]]);
});

test("a menu that is long in coming stays away from whoever has gone on meanwhile", async () => {
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.priya });
  const page = await openPage(core);
  const box = page.getByRole("textbox", { name: "Message @Priya Nair" });
  await box.waitFor();
  // A conversation's menu needs the spaces one could invite to, so holding this call keeps it from
  // showing.
  const reading = core.holds("spacesToInviteTo");
  await row(page, "Jonas Weber").click({ button: "right" });
  const { answer } = await reading;
  await box.click();
  await page.keyboard.type("half a sen");
  answer([]);
  // Nothing visible follows if all goes well, so the test gives a late menu a moment to appear. It
  // would take the focus from the box, and "tence" would be missing from the sentence.
  await page.waitForTimeout(100);
  await page.keyboard.type("tence");
  expect([await page.getByRole("menu").count(), (await box.innerText()).trim()]).toEqual([0, "half a sentence"]);
});

test("a row's menu goes with its place when a notification leads to another", async () => {
  const bridge = new StubBridge();
  const page = await openPage(livelyAccount(), { bridge });
  await row(page, "committee").click({ button: "right" });
  await page.getByRole("menu", { name: "committee" }).waitFor();
  // The page shows a space, and the notification's conversation is on Home. The row under the menu
  // disappears with its list, and the menu may not outlive it.
  await bridge.tells("onOpenRoom", { roomId: conversations.jonas.roomId });
  await row(page, "Jonas Weber").waitFor();
  expect(await page.getByRole("menu").count()).toBe(0);
});

test("an invitation says that its answer is on its way, and takes no second one from another visit to the list", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("invitations", reset([room("Chess night")]));
  const page = await openPage(core);
  const accepting = core.holds("acceptInvitation");
  await page.getByRole("button", { name: "Accept" }).click();
  await page.getByText("Joining...").waitFor();
  await page.getByRole("button", { name: "Rooftop Garden" }).click();
  await page.getByRole("navigation", { name: "Rooftop Garden" }).waitFor();
  // The list is drawn anew on this visit. That the answer is on its way must still be known, or
  // the forced press below would send a second one.
  await page.getByRole("button", { name: "Direct Messages", exact: true }).click();
  await page.getByText("Joining...").waitFor();
  await page.getByRole("button", { name: "Accept" }).click({ force: true });
  (await accepting).refuse("Network");
  await page.getByText("Joining...").waitFor({ state: "detached" });
  expect(core.sent("acceptInvitation")).toHaveLength(1);
});

test("a conversation's menu mutes, invites, ignores and says what failed", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } })
    .answers("spacesToInviteTo", [spaces.books.spaceId])
    .answers("muteUntil", undefined)
    .answers("invite", undefined)
    .refuses("ignore", "Network");
  const page = await openPage(core);
  await openMenu(page, "Jonas Weber");
  await page.getByRole("menuitem", { name: "Mute @Jonas Weber" }).hover();
  await page.getByRole("menuitem", { name: "Until I turn it back on" }).click();
  // Muting without an end is sent as undefined in place of a time.
  expect(await core.asked("muteUntil")).toEqual([conversations.jonas.roomId, undefined]);

  await openMenu(page, "Jonas Weber");
  await page.getByRole("menuitem", { name: "Invite to Server" }).hover();
  await page.getByRole("menuitem", { name: "Slow Readers" }).waitFor();
  // The submenu holds what `spacesToInviteTo` answered, which is one space, and not all the spaces
  // the reader is in.
  expect(await page.getByRole("menuitem", { name: "Night Radio" }).count()).toBe(0);
  await page.getByRole("menuitem", { name: "Slow Readers" }).click();
  await page.getByText("Jonas Weber was invited to Slow Readers.").waitFor();
  expect(core.sent("invite")).toEqual([[spaces.books.spaceId, people.jonas.userId]]);

  await openMenu(page, "Jonas Weber");
  await page.getByRole("menuitem", { name: "Ignore" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Ignore" }).click();
  await page.getByText("Jonas Weber could not be ignored.").waitFor();
  expect(core.sent("ignore")).toEqual([[people.jonas.userId]]);
});

test("a reader without rights in a space is not offered what they may not do", async () => {
  const core: ScriptedCore = livelyAccount()
    .refuses("roomCapabilities", "Network")
    .answers("landingChannel", undefined);
  const page = await openPage(core);
  const name = page.getByRole("heading", { name: "Rooftop Garden" }).getByRole("button");
  await name.click();
  await page.getByRole("menu").waitFor();
  expect(await menuItems(page)).toEqual(["Space Settings", "Edit Space Profile", "Copy Space ID"]);
  await name.click();
  await page.getByRole("menu").waitFor({ state: "detached" });
  expect(await page.getByRole("button", { name: "Invite People" }).count()).toBe(0);
  expect(await page.getByRole("button", { name: "Create Channel" }).count()).toBe(0);
  await row(page, "welcome").hover();
  await settled(page);
  expect(await page.getByRole("button", { name: "Invite to Channel" }).count()).toBe(0);
  await row(page, "Growing").click({ button: "right" });
  // The third question is the sign that the right click on the category was taken up. Only then
  // does it mean something that no menu came: with nothing to offer, none opens.
  await core.asked("landingChannel", 3);
  await settled(page);
  expect(await page.getByRole("menu").count()).toBe(0);

  // Who may invite to the channel in which newcomers land can bring people into the space.
  core.answers("landingChannel", rooms.welcome.roomId);
  // The rights are still refused here, so this entry rests on the landing channel alone.
  await name.click();
  await page.getByRole("menuitem", { name: "Invite to Space" }).waitFor();
});

test("the open channel stands out under the system's forced colours too", async () => {
  const page = await openPage(livelyAccount().answers("settingFlag", (flag) => flag === "SyncContrast"));
  await page.emulateMedia({ forcedColors: "active" });
  // Under forced colours the browser replaces the page's own backgrounds with those of the system.
  // The mark of the open channel has to survive that, so its computed fill is compared with that
  // of a channel that is not open.
  const fill = (name: string) => row(page, name).evaluate((button) => getComputedStyle(button).backgroundColor);
  await vi.waitFor(async () => expect(await fill("seedlings")).not.toBe(await fill("harvest-party")));
});

/**
 * Takes the room out of the categories and leaves the given tree unchanged. Rooms that stand in
 * the space outside any category are kept, even with the same ID.
 */
const treeWithout = (tree: SpaceTree, roomId: string): SpaceTree => ({
  ...tree,
  categories: tree.categories.map((category) => ({
    ...category,
    rooms: category.rooms.filter((one) => one.roomId !== roomId),
  })),
});

test("a name without room for all of it ends where its writing does, and begins where the others do", async () => {
  const names = ["A conversation about everything that there is", "محادثة حول كل ما هو موجود في العالم الواسع", "شاي"];
  const core = livelyAccount({ shown: { kind: "Home" } }).starts(
    "directMessages",
    reset(names.map((name) => room(name))),
  );
  const page = await openPage(core);
  /** Where the name's first letter and the whole of it stand in its box. */
  const placeOf = (name: string) =>
    row(page, name)
      .getByText(name)
      .evaluate((box) => {
        const { left, right } = box.getBoundingClientRect();
        const words = document.createRange();
        words.selectNodeContents(box);
        const all = words.getBoundingClientRect();
        // The range shrinks to the first letter. The box of the whole name was read before this
        // and does not change with it. In Arabic the first letter is the rightmost, so a name cut
        // off at the wrong end would have it outside the box.
        words.setEnd(box.firstChild as Node, 1);
        const first = words.getBoundingClientRect();
        return { showsStart: first.left >= left && first.right <= right, isAtLeft: all.left - left < 1 };
      });
  const [english, arabic, short] = await Promise.all(names.map(placeOf));
  // The long names must show their beginning, whichever way they run. The short Arabic one has
  // room to spare and must still start at the left edge like the others, give or take a pixel.
  expect([english?.showsStart, arabic?.showsStart, short?.isAtLeft]).toEqual([true, true, true]);
});

test("a long list opens at the open channel, above the reader's panel", async () => {
  const many = Array.from({ length: 60 }, (_, index) => room(`channel-${index}`));
  const core = livelyAccount({ room: many[40] as RoomSummary });
  core.starts("spaceTree", { ...gardenTree, rooms: many, categories: [] });
  const page = await openPage(core);
  await row(page, "channel-40").waitFor();
  const [open, panel] = await Promise.all([
    row(page, "channel-40").boundingBox(),
    page.getByRole("region", { name: "User panel" }).boundingBox(),
  ]);
  // The lower edge of the row has to be above the upper edge of the panel. A box that is missing
  // cannot pass both checks: without a panel the limit is 0, and without a row there is no `y` to
  // be greater than 80.
  expect((open?.y ?? 0) + (open?.height ?? 0)).toBeLessThan(panel?.y ?? 0);
  expect(open?.y).toBeGreaterThan(80);
});

test("the focus of a room that has gone from the list moves to the top, and is not lost", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  await row(page, "harvest-party").focus();
  // The row is taken away while it has the focus, which a browser would then drop to the
  // document's body.
  core.feeds("spaceTree", treeWithout(gardenTree, rooms.harvest.roomId), spaces.garden.spaceId);
  await row(page, "harvest-party").waitFor({ state: "detached" });
  await vi.waitFor(async () => expect(await focusedName(page)).toBe("welcome"));
  // The first row also becomes the list's stop for Tab, so that the reader can leave the list and
  // come back to it.
  expect(await row(page, "welcome").getAttribute("tabindex")).toBe("0");
});
