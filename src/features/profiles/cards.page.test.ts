/*
 * Drives person cards, the profile beside a conversation and the full profile in a browser page,
 * against a scripted core. A test sets up an account, opens it, acts as the reader and then looks
 * at the page and at what the core was asked. Replies are set with `answers` and `refuses`, and
 * changes are pushed in with `feeds`. With `holds` a request stays open until the test settles it,
 * which lets the test act while the request is under way.
 */
import type { Page } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import type { PersonPermissions } from "../../shared/core-port/people.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { message } from "../../testing/records.ts";
import { conversations, livelyAccount, people, rooms, spaces } from "../../testing/stories.ts";
import { focusedName } from "../../testing/test-browser.ts";

const open = auditedPages();
const { jonas } = people;
const { roomId } = rooms.seedlings;

/**
 * Takes the last match, since a person with several messages has several buttons of the same name.
 * The list is found by the start of its label, so this works in whichever room is open.
 */
const sender = (page: Page, name: string) =>
  page
    .getByRole("list", { name: /^Messages in/ })
    .getByRole("button", { name, exact: true })
    .last();

/**
 * The person is a Moderator, and Member is the one choice that lowers them. Removing their role
 * must therefore ask the core for Member.
 */
const moderator: PersonPermissions = {
  role: { role: "Moderator" },
  choices: [
    { role: "Member", lowers: true },
    { role: "Moderator", lowers: false },
  ],
  allowed: [],
};

test("a message from a person's card goes out as typed and leads to the conversation", async () => {
  // Sending fails from the start, until `holds` further down takes over the same request.
  const core = livelyAccount().refuses("sendToPerson", "Network");
  const { page, key, until, audit } = await open(core);
  await sender(page, "Jonas Weber").click();
  const card = page.getByRole("dialog", { name: "Jonas Weber", exact: true });
  const field = card.getByRole("textbox", { name: "Message @Jonas Weber" });
  await card.getByText("3 Shared Rooms").waitFor();
  // Fed only after the card has opened, so the card has to follow the person's presence and not
  // just read it once.
  core.feeds("presence", { userId: jonas.userId, state: "Idle", customStatus: { emoji: "🌱", text: "Repotting" } });
  await card.getByText("🌱 Repotting").waitFor();
  await card.getByRole("img", { name: "Idle" }).waitFor();
  await audit("a person's card", card);
  // Tab from the message field must land on a button within the card and not on the page behind
  // it. Shift+Tab brings the focus back to the field, where the typing below has to go.
  await key("Tab");
  expect(await focusedName(page)).toBe("Mod View");
  await key("Shift+Tab");

  // Enter on three blanks sends nothing, as the list of sent texts at the end shows. The blanks
  // stay in the field and go out untrimmed in front of the word typed next.
  await page.keyboard.type("   ");
  await key("Enter");
  await page.keyboard.type("hello");
  await key("Enter");
  await until("The message could not be sent.");
  // The refusal leaves both the text and the focus in the field, so one more character makes "
  // hello!".
  await page.keyboard.type("!");
  expect(await field.inputValue()).toBe("   hello!");

  const sending = core.holds("sendToPerson");
  await key("Enter");
  const { answer } = await sending;
  // Typed while the second message is still on its way. The card closes when the answer comes, and
  // these words must turn up in the composer of the conversation that opens.
  await page.keyboard.type("And more");
  answer(conversations.jonas.roomId);
  await page.getByRole("list", { name: "Messages in Jonas Weber" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Message @Jonas Weber" }).innerText()).toBe("And more");
  expect(await card.count()).toBe(0);
  // A refused attempt is recorded too, which is why two texts are expected and not one.
  expect(core.sent("sendToPerson").map(([, text]) => text)).toEqual(["   hello", "   hello!"]);
});

test("a card keeps the keyboard when the button that had it there goes", async () => {
  const core = livelyAccount();
  const { page, key } = await open(core);
  await sender(page, "Mara Lind").click();
  const card = page.getByRole("dialog", { name: "Mara Lind", exact: true });
  // The focus is put on the very button that the status fed next takes away.
  await card.getByRole("button", { name: "Just finished reading..." }).focus();
  core.feeds("ownStatus", {
    supported: false,
    choice: "Online",
    effective: "Online",
    panelLine: { kind: "UserId" },
    canSetCustomStatus: false,
  });
  // "Mara Lind" is the label of the dialog. Its key handler hears only keys pressed inside it, so
  // Escape would not reach that handler if the focus had dropped to the page.
  await expect.poll(() => focusedName(page)).toBe("Mara Lind");
  await key("Escape");
  expect(await card.count()).toBe(0);
});

test("the card of a conversation that isn't open offers no Mod View, as there is nowhere to show it", async () => {
  const { page } = await open(livelyAccount({ shown: { kind: "Home" }, room: conversations.lea }));
  const list = page.getByRole("list", { name: "Direct Messages" });
  const modView = page.getByRole("dialog").getByRole("button", { name: "Mod View" });
  // The number is how many Mod View buttons the card should have. Léa's conversation is the open
  // one, which gives 1; that of Jonas is not, which gives 0.
  for (const [name, offers] of [
    ["Léa Fontaine", 1],
    ["Jonas Weber", 0],
  ] as const) {
    await list.getByRole("button", { name }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Profile" }).click();
    const card = page.getByRole("dialog", { name, exact: true });
    // The card must have its contents before the buttons are counted. A count of 0 would otherwise
    // pass merely because nothing had been drawn yet.
    await card.getByText("Shared Rooms").waitFor();
    await card.getByRole("button", { name: /^More/ }).waitFor();
    await expect.poll(() => modView.count()).toBe(offers);
    // Each card has to go before the next one opens, because `modView` looks into whatever dialog
    // is there.
    await page.keyboard.press("Escape");
  }
});

test("a message to a person waits on their card, whatever closed that before it was out", async () => {
  const core = livelyAccount();
  const { page, key, until } = await open(core);
  const field = page.getByRole("textbox", { name: "Message @Jonas Weber" });
  const openCard = async (): Promise<void> => {
    await sender(page, "Jonas Weber").click();
    // Waits for the focus and not just for the field, since the test types on the keyboard without
    // naming an element.
    await field.and(page.locator(":focus")).waitFor();
  };
  await openCard();
  await page.keyboard.type("half a sen");
  await key("Escape");
  await openCard();
  // The draft "half a sen" has come back with the caret at its end, so these letters complete it
  // to "half a sentence".
  await page.keyboard.type("tence");
  const sending = core.holds("sendToPerson");
  await key("Enter");
  const { refuse } = await sending;
  // Closes the card while the message is under way. The refusal then finds no card to return the
  // text to, and the text must still be there when the card is opened again.
  await key("Escape");
  refuse("Network");
  await until("The message could not be sent.");
  await openCard();
  expect(await field.inputValue()).toBe("half a sentence");
});

test("a card shows the small picture that was pressed until the large one has come", async () => {
  const avatarUrl = "mxc://talvero.test/jonas";
  // The same bytes answer both the small and the large request, so the two pictures can be told
  // apart only by the address of their image.
  const green = new Uint8Array(
    await sharp({ create: { width: 80, height: 80, channels: 3, background: "#3ba55c" } })
      .png()
      .toBuffer(),
  );
  const hello = message(jonas, "Hello", { senderAvatarUrl: avatarUrl });
  const core = livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: [hello] }])
    .answers("personCard", { ...jonas, avatarUrl, verification: "NotVerified", isReader: false })
    .answers("avatar", green);
  const { page } = await open(core);
  await page.locator("img[src^=blob]").waitFor();
  // Held only once the small picture is on the page. The request caught here is then the one the
  // card makes for its larger size.
  const large = core.holds("avatar");
  await sender(page, "Jonas Weber").click();
  const { args, answer } = await large;
  expect(args).toEqual([avatarUrl, 160]);
  const shown = page.getByRole("dialog").locator("img");
  const small = await shown.getAttribute("src");
  // Initials would mean that the card dropped the small picture while it waited for the large one.
  expect(await page.getByRole("dialog").getByText("JW", { exact: true }).count()).toBe(0);
  answer(green);
  // Number and address are polled together: one image must be left, and its address must no longer
  // be that of the small one.
  await expect
    .poll(async () => [await shown.count(), (await shown.first().getAttribute("src")) === small])
    .toEqual([1, false]);
});

test("a message that is late leads nobody away from somebody else's card", async () => {
  const core = livelyAccount();
  const { page, key } = await open(core);
  const sending = core.holds("sendToPerson");
  await sender(page, "Jonas Weber").click();
  await page.getByRole("dialog", { name: "Jonas Weber", exact: true }).waitFor();
  await page.keyboard.type("hello");
  await key("Enter");
  const { answer } = await sending;
  // The message to Jonas is still unanswered when Léa's card takes the place of his.
  await sender(page, "Léa Fontaine").click();
  const other = page.getByRole("textbox", { name: "Message @Léa Fontaine" });
  await other.fill("You too");
  answer(conversations.jonas.roomId);
  // Nothing on the page marks an answer that was ignored. The pause gives a wrong jump to the
  // other conversation 300 ms to show itself before the test looks.
  await page.waitForTimeout(300);
  expect(await other.inputValue()).toBe("You too");
  // The room behind the card is still the one the reader started in, so the late answer opened
  // nothing.
  await page.getByRole("list", { name: "Messages in seedlings" }).waitFor();
});

test("a full profile makes way at once for the conversation with its person, which gets what is typed next", async () => {
  const core = livelyAccount();
  const { page, press, choose } = await open(core);
  const profile = page.getByRole("dialog", { name: "Full profile" });
  await sender(page, "Jonas Weber").click();
  await page.getByRole("dialog").getByRole("button", { name: "More" }).click();
  await choose("View Full Profile");
  await profile.getByRole("heading", { name: "Jonas Weber" }).waitFor();
  // Holding the request shows that the profile goes on the press itself and doesn't wait for the
  // conversation to open.
  const opening = core.holds("openDirectMessage");
  await press("Message");
  const { answer } = await opening;
  // No conversation has opened yet when this is typed. The text has to be kept until its composer
  // is there.
  await page.keyboard.type("Hello");
  expect(await profile.count()).toBe(0);
  answer(conversations.jonas.roomId);
  await page.getByRole("list", { name: "Messages in Jonas Weber" }).waitFor();
  expect(await page.getByRole("textbox", { name: "Message @Jonas Weber" }).innerText()).toBe("Hello");
});

test("the card makes way for the question about another role", async () => {
  const core = livelyAccount().answers("personPermissions", moderator).answers("setPersonRole", undefined);
  const { page, audit } = await open(core);
  await sender(page, "Jonas Weber").click();
  const card = page.getByRole("dialog", { name: "Jonas Weber", exact: true });
  const role = card.getByRole("group", { name: "Role" });
  await role.getByText("Moderator").waitFor();
  await role.getByRole("button", { name: "Change Role" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Moderator", checked: true }).waitFor();
  // This Escape may close only the menu, as the next step needs the card that opened it.
  await page.keyboard.press("Escape");
  await role.getByRole("button", { name: "Remove Role" }).click();
  const question = page.getByRole("dialog", { name: "Change Role of 'Jonas Weber'" });
  await question.waitFor();
  expect(await card.count()).toBe(0);
  await audit("another role?", question);
  await question.getByRole("button", { name: "Change Role" }).click();
  expect(await core.asked("setPersonRole")).toEqual([roomId, jonas.userId, "Member"]);
});

test("the reader's own card leads to their profile and their status", async () => {
  const core = livelyAccount();
  const { page, audit } = await open(core);
  await sender(page, "Mara Lind").click();
  const card = page.getByRole("dialog", { name: "Mara Lind" });
  await card.getByRole("button", { name: "Edit Profile" }).first().waitFor();
  // One of the two is the button in the foot, the other stands elsewhere in the card. That is why
  // the wait above has to pick the first.
  expect(await card.getByRole("button", { name: "Edit Profile" }).count()).toBe(2);
  // The foot offers the reader Edit Profile in place of the field for a message.
  expect(await card.getByRole("textbox").count()).toBe(0);
  await audit("the own card", card);
  await card.getByRole("button", { name: "Just finished reading..." }).click();
  await page.getByRole("dialog", { name: "Set your status" }).waitFor();
  expect(await card.count()).toBe(0);
});

test("the profile beside a conversation follows the person, and leads to all that is shared with them", async () => {
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas });
  const { page, key, audit, menu } = await open(core);
  const column = page.getByRole("complementary", { name: "User profile" });
  await column.getByText("3 Shared Rooms").waitFor();
  // The new count is set before the conversation changes, because that change makes the column ask
  // again. In the other order it could read the old 3 once more.
  core.answers("sharedRoomCount", 4);
  core.feeds("directMessages", [{ kind: "Reset", values: [{ ...conversations.jonas, memberCount: 1 }] }]);
  await column.getByText("4 Shared Rooms").waitFor();
  // Earlier watches may have named other people, so only the latest one is compared.
  await expect.poll(() => core.sent("watchPresence").at(-1)?.[1]).toEqual([jonas.userId]);
  await column.getByRole("button", { name: "View Full Profile" }).click();
  const profile = page.getByRole("dialog", { name: "Full profile" });
  await profile.getByRole("button", { name: "Rooftop Garden" }).waitFor();
  await audit("a full profile", profile);
  await profile.getByRole("tab", { name: "Shared Rooms" }).click();
  await profile.getByRole("button", { name: "seedlings" }).waitFor();
  // Rooftop Garden is a space, so it must be gone from the list once the tab for rooms is chosen.
  expect(await profile.getByRole("button", { name: "Rooftop Garden" }).count()).toBe(0);

  await profile.getByRole("button", { name: "More" }).click();
  await menu.waitFor();
  // Escape ends the menu alone; the profile beneath has to stay for the presses that follow.
  await key("Escape");
  await profile.getByRole("tab", { name: "Shared Spaces" }).click();
  await profile.getByRole("button", { name: "Rooftop Garden" }).click();
  await page.getByRole("heading", { name: spaces.garden.displayName }).first().waitFor();
  expect(await profile.count()).toBe(0);
});

test("a profile that is open loses its warning once the reader has taken the person's new identity", async () => {
  const changed = { ...jonas, verification: "Changed", isReader: false } as const;
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas })
    .answers("personCard", changed)
    .answers("withdrawVerification", undefined);
  const { page, choose } = await open(core);
  const column = page.getByRole("complementary", { name: "User profile" });
  const warning = column.getByRole("img", { name: "Their identity changed since you verified them" });
  await warning.waitFor();
  await sender(page, "Jonas Weber").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Withdraw verification" }).waitFor();
  // Must be in place before the withdrawal. `useShownCard` has the trust changes in its key, so
  // the open profile reads the person again after one and has to find the new answer by then.
  core.answers("personCard", { ...changed, verification: "NotVerified" });
  await choose("Withdraw verification");
  await warning.waitFor({ state: "detached" });
  expect(core.sent("withdrawVerification")).toEqual([[jonas.userId]]);
});
