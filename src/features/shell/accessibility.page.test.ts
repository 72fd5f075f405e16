import { expect, test } from "vitest";
import type { Undecryptable } from "../../shared/core-port/messages.ts";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { findingsOn } from "../../testing/accessibility.ts";
import { type BuiltPageOptions, builtPages } from "../../testing/built-page.ts";
import { textBlock, textRun } from "../../testing/messages.ts";
import { message, reaction, room, row } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { gardenTree, livelyAccount, people, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";

const openPage = builtPages();
const { mara, jonas, priya, kofi, lea } = people;
const HOME = { shown: { kind: "Home" } } as const;
const reset = <Row>(values: readonly Row[]) => [{ kind: "Reset" as const, values }];
const emojis = [
  { symbol: "🐶", description: "Dog" },
  { symbol: "🐱", description: "Cat" },
];

/** Opens the app. `audit` looks at a part of it, or at all of it, as it stands by then. */
async function open(core: ScriptedCore, options?: BuiltPageOptions) {
  const page = await openPage(core, { reducedMotion: true, ...options });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  return {
    page,
    button,
    form: page.getByRole("form"),
    dialog: page.getByRole("dialog"),
    menu: page.getByRole("menu"),
    notices: page.getByRole("region", { name: "Notices" }),
    press: (name: string) => button(name).first().click(),
    choose: (name: string) => page.getByRole("menuitem", { name, exact: true }).click(),
    type: (text: string) => page.keyboard.type(text),
    key: (name: string) => page.keyboard.press(name),
    /** Waits for the words. */
    until: (words: string) => page.getByText(words).first().waitFor(),
    audit: async (what: string, part = page.locator("html")) => expect.soft(await findingsOn(part), what).toEqual([]),
  };
}

test("before anybody is signed in", async () => {
  const core = livelyAccount().starts("account", { kind: "Restoring" });
  const { page, form, press, key, until, audit, dialog } = await open(core);
  await until("Restoring the session...");
  await audit("restoring");
  core.feeds("account", { kind: "SignedOut", notice: "SessionEnded" });
  await audit("signing in", form);
  const asking = core.holds("signInWay");
  await press("Sign in");
  const { answer } = await asking;
  await audit("asking the server", form);
  const waiting = core.holds("signInWithBrowser");
  answer("Browser");
  const browser = await waiting;
  await until("Waiting for the browser");
  await audit("waiting for the browser", form);
  core.answers("signInWay", "Password").refuses("signInWithPassword", "WrongPassword");
  browser.refuse("Network");
  await until("The homeserver could not be reached.");
  await press("Sign in");
  await page.getByLabel("User Name").fill("mara");
  await key("Enter");
  await until("Sign-in failed:");
  await audit("a wrong password", form);
  core.feeds("account", { kind: "SoftLoggedOut", userId: mara.userId, way: "Password" });
  await until("Sign in again");
  await audit("signing in again");
  core.refuses("signOut", "Store");
  await press("Sign out");
  await audit("signing out?", dialog);
  await dialog.getByRole("button", { name: "Sign out" }).click();
  await until("The sign-out failed.");
  await audit("a failed sign-out", form);
  core.feeds("closing", "BackingUpKeys");
  await until("Backing up your encryption keys");
  await audit("closing");
});

test("while recovery is set up", async () => {
  const core = livelyAccount().starts("recoveryStep", { kind: "Checking" }).refuses("signOut", "Store");
  const { press, until, audit, dialog, type, key } = await open(core);
  await until("Checking recovery with the homeserver.");
  await press("Sign out");
  await dialog.getByRole("button", { name: "Sign out" }).click();
  await until("The sign-out failed.");
  await audit("recovery is looked for");
  core.refuses("setUpRecovery", "Failed").feeds("recoveryStep", { kind: "SetUp" });
  await until("Set up recovery");
  await audit("setting up recovery");
  const making = core.holds("setUpRecovery");
  await press("Set up recovery");
  const { refuse } = await making;
  await until("One moment...");
  await audit("making a recovery key");
  refuse("Failed");
  await until("Setting up recovery failed.");
  await audit("no recovery key made");
  for (const refusal of ["OtherDevice", "ResetIdentity", "RecoveryKey"] as const) {
    core.feeds("recoveryStep", { kind: "SetUp", refusal });
    await audit(`recovery refused: ${refusal}`);
  }
  await press("Enter recovery key");
  await type("EsTc");
  const recovering = core.holds("recover");
  await key("Enter");
  const checked = await recovering;
  await audit("a recovery key is checked", dialog);
  checked.refuse("WrongRecoveryKey");
  await until("That recovery key is not right.");
  await audit("a wrong recovery key", dialog);
  await key("Escape");
  core.answers("setUpRecovery", "EsTh a8cs");
  await press("Set up recovery");
  await press("Copy");
  await until("Copied to the clipboard.");
  await audit("a new recovery key", dialog);
});

test("the notices and what they lead to", async () => {
  const core = livelyAccount(HOME).starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const { press, until, audit, dialog, notices, type, key, button } = await open(core, {
    bridge: new StubBridge().answers("openInBrowser", false),
  });
  const account = { kind: "SignedIn", userId: mara.userId } as const;
  for (const sync of ["Idle", "Offline", "Error"] as const) {
    core.starts("account", { ...account, sync });
    await audit(`sync: ${sync}`, notices);
  }
  core.starts("account", { ...account, sync: "Running" });
  await press("Verify with another device");
  await until("Request sent.");
  await audit("verification asked for", notices);
  core.feeds("verification", { kind: "Comparing", emojis });
  core.refuses("confirmVerification", "Network");
  await press("They match");
  await until("The answer could not be sent.");
  await audit("emoji to compare", notices);
  core.feeds("verification", { kind: "Cancelled", reason: "by them" });
  core.ends("verification");
  await until("Verification cancelled.");

  const request = { flowId: "flow", ...jonas, isOwnDevice: false };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  await until("Jonas Weber wants to verify.");
  await audit("somebody asks to verify", notices);
  await press("Accept");
  await audit("a person is verified", dialog);
  core.starts("encryptionNotice", {});
  core.feeds("verification", { kind: "Comparing", emojis });
  await audit("a person's emoji", dialog);
  core.feeds("verification", { kind: "DoneThisDeviceUnverified" });
  core.ends("verification");
  await until("The emoji matched");
  await audit("a person is verified", dialog);
  await press("Close");

  core.starts("encryptionNotice", { recovery: "EnterKey" });
  await audit("a locked history", notices);
  core
    .starts("encryptionNotice", { recovery: "ResetIdentity" })
    .answers("startIdentityReset", { kind: "Password" })
    .answers("cancelIdentityReset", undefined)
    .refuses("finishIdentityReset", "WrongPassword");
  await button("Reset identity").click();
  await audit("resetting an identity?", dialog);
  await key("Enter");
  await until("Confirm with your password");
  await type("secret");
  await key("Enter");
  await until("That password is not right.");
  await audit("a reset with a password", dialog);
  await key("Escape");
  core.answers("startIdentityReset", { kind: "AccountPage", url: "https://account.example/" });
  await button("Reset identity").click();
  await key("Enter");
  await until("The account page could not be opened.");
  await audit("a reset in the browser", dialog);
});

test("friends, invitations and conversations", async () => {
  const core = livelyAccount(HOME)
    .starts("invitations", reset([room("Chess night", { inviter: "Yuki Tanaka" })]))
    .answers("roomsPlacement", "HomeSection")
    .answers("sharedRooms", [])
    .answers(
      "peopleToAdd",
      [jonas, priya, lea].map((one) => ({ kind: "Person" as const, ...one })),
    )
    .answers("searchPeople", [])
    .refuses("createGroup", "Network")
    .refuses("openDirectMessage", "Network", "no connection");
  const { page, press, until, audit, dialog, menu, key, type, choose } = await open(core);
  await until("No one is online right now.");
  await audit("no friend online");
  core.feeds("presence", { userId: priya.userId, state: "Idle" });
  core.feeds("presence", { userId: kofi.userId, state: "Online" });
  await press("All");
  await page.getByRole("region", { name: "Friends" }).getByRole("button", { name: /Priya/ }).hover();
  await audit("friends");
  await page.getByRole("region", { name: "Friends" }).getByRole("button", { name: "Message" }).first().click();
  await until("The conversation could not be opened");
  await audit("a toast", page.getByRole("status").last());
  await press("Decline");
  await audit("declining an invitation?", dialog);
  await key("Escape");

  const list = page.getByRole("list", { name: "Direct Messages" });
  await list.getByRole("button", { name: "Jonas Weber" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Mute @Jonas Weber" }).hover();
  await audit("a conversation's menu", menu.first());
  await audit("its submenu", menu.last());
  await choose("Ignore");
  await audit("ignoring somebody?", dialog);
  await key("Escape");
  await list.getByRole("button", { name: "Weekend hike" }).click({ button: "right" });
  await choose("Invites");
  await audit("adding to a group", dialog);
  await key("Escape");
  await list.getByRole("button", { name: "Weekend hike" }).click({ button: "right" });
  await choose("Leave Group");
  await audit("leaving a group?", dialog);
  await key("Escape");

  await list.getByRole("button", { name: "Jonas Weber" }).click();
  await until("And could you bring the key to the shed?");
  await audit("a conversation");

  await press("Create Message");
  await dialog.getByRole("checkbox").first().waitFor();
  await audit("a new message", dialog);
  await type("nobody");
  await core.asked("searchPeople");
  await audit("nobody found", dialog);
  await dialog.getByRole("textbox", { name: "Search" }).fill("");
  for (const { displayName } of [jonas, priya]) await dialog.getByRole("checkbox", { name: displayName }).click();
  await dialog.getByRole("button", { name: "Create Group Message" }).click();
  await until("The group could not be created.");
  await audit("a new group", dialog);
  await press("Change Icon");
  await audit("a group's picture", menu);
});

test("a space's places, lists and menus", async () => {
  const core = livelyAccount().starts("account", { kind: "SignedIn", userId: mara.userId, sync: "Running" });
  const { page, press, audit, dialog, menu, key, choose, button, until } = await open(core);
  const list = page.getByRole("navigation").last();
  await button("Night Radio").hover();
  await page.getByRole("tooltip").waitFor();
  await audit("a tooltip", page.getByRole("tooltip"));
  await button("Night Radio").click({ button: "right" });
  await audit("a space's menu", menu);
  await choose("Leave Space");
  await audit("leaving a space?", dialog);
  await key("Escape");
  await page.getByRole("heading", { name: "Rooftop Garden" }).getByRole("button").click();
  await audit("the menu under a space's name", menu);
  await key("Escape");
  await list.getByRole("button", { name: "Growing" }).click({ button: "right" });
  await audit("a category's menu", menu);
  await key("Escape");
  await list.getByRole("button", { name: "seedlings" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Notifications" }).hover();
  await audit("a channel's menu", menu.first());
  await audit("its submenu", menu.last());
  await choose("Leave");
  await audit("leaving a channel?", dialog);
  await key("Escape");
  await list.getByRole("button", { name: "Growing" }).click();
  await audit("a folded category", list);
  await page.getByRole("button", { name: "Notification Settings" }).click();
  await audit("a room's notifications", menu);
  await key("Escape");
  await press("Rooms");
  await audit("the rooms in no space", list);
  core.starts("spaceTree", { ...gardenTree, space: spaces.books, rooms: [], categories: [] });
  await press("Slow Readers");
  await until("There are no channels here you can open yet.");
  await audit("an empty space");
});

const CODE = `/** Greets somebody. */
export async function greet(name: string): Promise<void> {
  const words = ["Hello", name, 42, null];
}`;

const UNREADABLE: readonly Undecryptable[] = ["WaitingForKey", "SentBeforeJoining", "HistoryNeedsVerification"];

const everyMessage = [
  row("TimelineStart"),
  row("DateDivider", { timestampMs: Date.UTC(2026, 0, 5) }),
  message(priya, "styles", {
    isEdited: true,
    readBy: [priya, jonas, kofi, lea],
    rich: [
      textBlock([
        textRun("bold", { bold: true }),
        textRun("code", { code: true }),
        textRun("@Kofi", { mention: kofi.userId }),
        textRun("@room", { roomMention: true }),
        textRun("a link", { link: "https://example.org/harbour" }),
        textRun("the butler", { spoiler: true }),
      ]),
      textBlock(["Things to bring"], { kind: "Heading" }),
      textBlock(["a jacket"], { kind: "ListItem", depth: 1 }),
      textBlock(["bread"], { kind: "ListItem", depth: 1, ordinal: 9 }),
      textBlock(["Does it rain?"], { quoteDepth: 1 }),
    ],
  }),
  message(jonas, CODE, { rich: [textBlock([CODE], { kind: "Code", language: "TS" })], isHighlighted: true }),
  message(kofi, "waves from the pier", { isEmote: true }),
  message(kofi, "", { kind: "Redacted", rich: [] }),
  ...UNREADABLE.map((undecryptable) => message(jonas, "", { kind: "UnableToDecrypt", rich: [], undecryptable })),
  row("System", { senderId: lea.userId, senderName: lea.displayName, system: { kind: "Joined", member: "Léa" } }),
  row("System", { senderId: lea.userId, senderName: lea.displayName, system: { kind: "Removed", member: "Kofi" } }),
  message(priya, "", { rich: [], media: { kind: "File", filename: "plan.pdf", size: 20_480 } }),
  message(priya, "As I said", {
    replyEventId: "$far",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [textRun("The heating mat")] },
    reactions: [reaction("👍", [mara], true), reaction("🌶️", [priya])],
  }),
  message(priya, "To what?", { replyEventId: "$gone", reply: { kind: "Unavailable", firstLine: [] } }),
  message(kofi, "Who comes?", {
    thread: {
      replyCount: 5,
      hasUnread: true,
      latest: {
        senderId: lea.userId,
        senderName: lea.displayName,
        senderAvatarIndex: 2,
        senderInitials: "LF",
        timestampMs: Date.UTC(2026, 0, 5),
        preview: "I do",
        isEmote: false,
      },
    },
  }),
  row("ReadMarker"),
  message(mara, "on its way", { isOwn: true, sendState: "Sending", uploadPercent: 40 }),
  message(mara, "not sent", { isOwn: true, sendState: "Failed", canEdit: true, canDelete: true }),
];

test("messages of every kind, and a room without any", async () => {
  const core = livelyAccount()
    .starts("timeline", reset(everyMessage))
    .answers("unreadStart", { eventId: "$before", timestampMs: Date.now(), count: 40 });
  const { page, audit, until, press } = await open(core, { height: 2600 });
  const messages = page.getByRole("list", { name: "Messages in seedlings" });
  await until("Things to bring");
  await audit("every message");
  await page
    .getByRole("button", { name: /spoiler/i })
    .first()
    .click();
  await audit("a revealed spoiler", messages.getByRole("listitem").nth(2));
  await audit("the bar of new messages", page.getByRole("region", { name: "New messages" }));
  await page.getByRole("button", { name: /^👍 1/ }).hover();
  await page.getByRole("tooltip").waitFor();
  await audit("who has reacted", page.getByRole("tooltip"));
  core.starts("timeline", (_, around) => (around ? reset([...everyMessage]) : undefined));
  await press("Jump to the message of Jonas Weber");
  await audit("older messages", page.getByRole("region", { name: "Older messages" }));
  core.starts("timeline", () => undefined);
  await press("welcome");
  await page.getByRole("status", { name: "Loading messages" }).waitFor({ state: "attached" });
  await audit("messages that are long in coming");
  core.ends("timeline", { kind: "Failed", message: "gone" });
  await until("This channel could not be opened.");
  await audit("a channel that could not be opened");
});

test("acting on a message", async () => {
  const own = message(mara, "It is at 24", { isOwn: true, canEdit: true, canDelete: true });
  const core = livelyAccount()
    .starts("timeline", reset([message(priya, "Good morning"), own]))
    .starts("roomPins", { pinned: [own.eventId as string], unseen: false })
    .answers("emojiSections", [
      { category: "People", emoji: [{ emoji: "😀", name: "grinning face", shortcode: "grinning" }] },
      { category: "Nature", emoji: [{ emoji: "🐶", name: "dog face" }] },
    ])
    .answers("searchEmoji", [])
    .answers("editTextOf", "It is at 24")
    .refuses("editMessage", "Forbidden");
  const { page, audit, dialog, menu, choose, key, type, press, until } = await open(core);
  const item = page.getByRole("listitem", { name: /It is at 24/ });
  await item.hover();
  await audit("a message under the pointer", item);
  await page.keyboard.down("Shift");
  await audit("with more actions", item);
  await page.keyboard.up("Shift");
  await item.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Add Reaction" }).hover();
  await audit("a message's menu", menu.first());
  await audit("its submenu", menu.last());
  await choose("Delete Message");
  await audit("deleting a message?", dialog);
  await key("Escape");
  await item.click({ button: "right" });
  await choose("Unpin Message");
  await audit("unpinning a message?", dialog);
  await key("Escape");
  await page.getByRole("listitem", { name: /Good morning/ }).click({ button: "right" });
  await choose("Pin Message");
  await audit("pinning a message?", dialog);
  await key("Escape");
  await item.hover();
  await item.getByRole("button", { name: "Add Reaction" }).click();
  await dialog.getByRole("option").first().waitFor();
  await audit("the emoji picker", dialog);
  await press("Skin tone");
  await audit("its skin tones", dialog);
  await key("Escape");
  await type("nothing");
  await until("No emoji match your search.");
  await audit("no emoji found", dialog);
  await key("Escape");
  await item.hover();
  await press("Edit");
  await page.getByRole("textbox", { name: "Edit message" }).waitFor();
  await type("!");
  await key("Enter");
  await until("The edit could not be saved.");
  await audit("an edit that was refused", item);
});

test("the message box, and a thread's", async () => {
  const core = livelyAccount()
    .answers("settingFlag", (flag) => flag !== "SyncContrast")
    .answers("lookSettings", { ...defaultLookSettings(), messageDisplay: "Compact" });
  const { page, audit, key, type, menu, dialog, press, until } = await open(core);
  const field = page.getByRole("textbox", { name: "Message #seedlings" });
  const box = page.getByRole("group").filter({ has: field }).last();
  const card = page.getByRole("region", { name: "Completions" });
  await field.click();
  await audit("messages in the compact form", page.getByRole("list", { name: "Messages in seedlings" }));
  const { userId, displayName } = jonas;
  core.answers("sendMarkdown", { kind: "Moderate", command: "Kick", userId, displayName });
  await type("/kick jonas");
  await key("Enter");
  await audit("removing somebody?", dialog);
  await key("Escape");
  await key("Control+a");
  await key("Backspace");
  core.feeds("typing", [{ userId: kofi.userId, name: "Kofi" }]);
  await page
    .locator("input[type=file]")
    .setInputFiles([{ name: "plan.txt", mimeType: "text/plain", buffer: Buffer.from("a") }]);
  core.answers("sendFiles", { kind: "Stopped", index: 0, error: { kind: "Failed", message: "no" } });
  await until("plan.txt");
  await key("Enter");
  await until("the file could not be sent");
  await key("Shift+Tab");
  await key("r");
  await page.getByRole("group", { name: "Reply", exact: true }).waitFor();
  await type("some words");
  await audit("a box with a reply and a file", box);
  await key("Control+a");
  await page.getByRole("toolbar", { name: "Formatting" }).waitFor();
  await audit("the formatting bar", page.getByRole("toolbar", { name: "Formatting" }));
  await key("Backspace");
  await press("Upload a File");
  await audit("what can be added", menu);
  await key("Escape");
  await field.click();
  core.answers("completions", [
    { kind: "Member", ...jonas },
    { kind: "RoomMention" },
    { kind: "Room", roomId: rooms.choir.roomId, displayName: "Town choir" },
    { kind: "Emoji", emoji: "👍", shortcode: "thumbsup" },
  ]);
  await type("@");
  await audit("people to mention", card);
  await key("Escape");
  await key("Control+a");
  await key("Backspace");
  core.answers("completions", [
    { kind: "Command", command: "Me", name: "me", description: "Tells what you do.", section: "FrequentlyUsed" },
    { kind: "Command", command: "Kick", name: "kick", description: "Removes somebody.", section: "BuiltIn" },
  ]);
  await type("/");
  await audit("commands", card);
  await key("Escape");
  await page.getByText("5 replies").click();
  await audit("a thread", page.getByRole("complementary", { name: "Thread" }));
});
