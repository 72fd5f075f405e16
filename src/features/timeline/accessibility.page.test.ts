/*
 * Opens the chat page against a scripted core and runs an accessibility audit at one state after
 * another. Each test first builds the account and the answers its core will give, then works the
 * page by role and name, waits for the state to show, and passes `audit` a label and, mostly, the
 * region to look at. The page keeps its state between audits, so the order of steps counts: a
 * dialog has to be closed or a box emptied before the next step. Answers that change midway are
 * set before the key or press that asks for them.
 */
import { test } from "vitest";
import type { Undecryptable } from "../../shared/core-port/messages.ts";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { textBlock, textRun } from "../../testing/messages.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { message, reaction, row } from "../../testing/records.ts";
import { silence } from "../../testing/sounds.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";

const open = auditedPages();
const { mara, jonas, priya, kofi, lea } = people;
/**
 * Wraps rows in one Reset update, the form in which these tests hand a whole list to the scripted
 * timeline. `as const` keeps the kind a literal type, not a plain string.
 */
const reset = <Row>(values: readonly Row[]) => [{ kind: "Reset" as const, values }];

/**
 * The snippet holds a doc comment, keywords, a string, a number and null, so the highlighted block
 * has several sorts of token to colour. It serves as both the body and the code block of one
 * message.
 */
const CODE = `/** Greets somebody. */
export async function greet(name: string): Promise<void> {
  const words = ["Hello", name, 42, null];
}`;

/**
 * Each name becomes a message of its own below. The type ties the names to the core's messages, so
 * a misspelt one fails the type check.
 */
const UNREADABLE: readonly Undecryptable[] = ["WaitingForKey", "SentBeforeJoining", "HistoryNeedsVerification"];

/**
 * The order matters: the styled message, which has the only spoiler, stands third, and the first
 * test finds it again with `nth(2)`. A row put in ahead of it would move that audit to another
 * row.
 */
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
    isHighlighted: true,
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
  // The unread start with its count of 40 is there for the bar of new messages, which is audited
  // further down as a region.
  const core = livelyAccount()
    .starts("timeline", reset(everyMessage))
    .starts("roomUnread", { start: { eventId: "$before", timestampMs: Date.now(), count: 40 } });
  const { page, audit, until, press } = await open(core, { height: 2600 });
  const messages = page.getByRole("list", { name: "Messages in seedlings" });
  // This heading belongs to the styled message, so the wait ends once the rows have been drawn and
  // the audit doesn't meet an empty list.
  await until("Things to bring");
  await audit("every message");
  await page
    .getByRole("button", { name: /spoiler/i })
    .first()
    .click();
  await audit("a revealed spoiler", messages.getByRole("listitem").nth(2));
  await audit("the bar of new messages", page.getByRole("region", { name: "New messages" }));
  // One person has reacted, so the chip's name begins with "👍 1". The anchor keeps out a button
  // such as "React with 👍", which has the emoji later in its name.
  await page.getByRole("button", { name: /^👍 1/ }).hover();
  await page.getByRole("tooltip").waitFor();
  await audit("who has reacted", page.getByRole("tooltip"));
  // The replied-to event "$far" isn't among the rows, so the jump has to ask for a timeline around
  // it. Rows are given for such a request alone; any other gets undefined.
  core.starts("timeline", (_, around) => (around ? reset([...everyMessage]) : undefined));
  await press("Jump to the message of Jonas Weber");
  await audit("older messages", page.getByRole("region", { name: "Older messages" }));
  // With undefined for every request the next room gets no rows, which holds the page in its
  // loading state until the stream is ended below.
  core.starts("timeline", () => undefined);
  await press("welcome");
  // "attached" asks just that the element is in the document; the default would also wait for it
  // to be visible.
  await page.getByRole("status", { name: "Loading messages" }).waitFor({ state: "attached" });
  await audit("messages that are long in coming");
  core.ends("timeline", { kind: "Failed", message: "gone" });
  await until("This channel could not be opened.");
  await audit("a channel that could not be opened");
});

test("pictures, films, sounds and the pages that messages link to", async () => {
  const address = "https://example.org";
  // The order is used twice below: index 1, the second picture, joins the mosaic, and `slice(2)`
  // leaves out both pictures so that the film and the two sounds are played.
  const media = [
    { kind: "Image", filename: "bed.jpg", width: 80, height: 60 },
    { kind: "Image", filename: "leaf.jpg" },
    { kind: "Video", filename: "bees.mp4", width: 400, height: 90 },
    { kind: "Audio", filename: "frogs.mp3" },
    { kind: "Audio", filename: "voice.ogg", isVoice: true },
  ] as const;
  const green = await colourPicture(80, 60, "green");
  const core = livelyAccount()
    .starts(
      "timeline",
      reset([
        ...media.map((one, index) => message(kofi, "", { rich: [], joinsMosaic: index === 1, media: one })),
        message(mara, address, { link: address, canEdit: true }),
      ]),
    )
    .answers("timelinePicture", green)
    .answers("timelineMedia", silence(60))
    .answers("linkPicture", green)
    .answers("linkPreview", {
      ...{ url: address, siteName: "Harbour", title: "Boats", description: "All of them" },
      ...{ hasPicture: true, isVideo: true },
    });
  const { page, audit, until } = await open(core, { height: 1400 });
  // This is the description in the link's preview, so the wait lasts until the preview has been
  // answered and drawn.
  await until("All of them");
  await audit("media at rest");
  for (const { filename } of media.slice(2)) {
    const player = page.getByRole("group", { name: filename });
    await player.getByRole("button", { name: "Play" }).click();
    // The Pause button shows that playing has begun; without this wait the audit could still meet
    // the player at rest.
    await player.getByRole("button", { name: "Pause" }).waitFor();
    await audit(`${filename} as it plays`, player);
    const volume = player.getByRole("button", { name: "Volume" });
    // `count` answers at once and doesn't wait, so a player without a volume button is passed over
    // instead of running into a timeout.
    if (!(await volume.count())) continue;
    await volume.click();
    await audit("its volume", player.getByRole("slider", { name: "Volume" }));
  }
});

test("acting on a message", async () => {
  const own = message(mara, "It is at 24", { isOwn: true, canEdit: true, canDelete: true });
  // The reader's own message is pinned and the other isn't, so one menu offers to unpin and the
  // other to pin. The empty search and the refused edit lead to the last two audits.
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
  // Shift is let go before the menu is used, because with Shift held a deletion goes ahead without
  // the question that is audited next.
  await page.keyboard.up("Shift");
  await item.click({ button: "right" });
  await audit("a message's menu", menu);
  await choose("Delete Message");
  await audit("deleting a message?", dialog);
  // Escape leaves the question without an answer, so the message is still there for the steps that
  // follow.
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
  // This Escape closes the skin tones but not the picker: the word typed next still lands in the
  // emoji search. The Escape after that audit closes the picker itself.
  await key("Escape");
  await type("nothing");
  await until("No emoji match your search.");
  await audit("no emoji found", dialog);
  await key("Escape");
  await item.hover();
  await press("Edit");
  await page.getByRole("textbox", { name: "Edit message" }).waitFor();
  // The text has to change, since an edit saved as it was closes without calling the core, and
  // then there would be no refusal to show.
  await type("!");
  await key("Enter");
  await until("The edit could not be saved.");
  await audit("an edit that was refused", item);
});

test("the message box, and a thread's", async () => {
  const core = livelyAccount()
    .answers("settingFlag", (flag) => flag !== "SyncContrast")
    .keeps("lookSettings", { ...defaultLookSettings(), messageDisplay: "Compact" });
  const { page, audit, key, type, menu, dialog, press, until } = await open(core);
  const field = page.getByRole("textbox", { name: "Message #seedlings" });
  // Every group that contains the field is an ancestor of it, and ancestors come first in document
  // order, so the last match is the innermost group.
  const box = page.getByRole("group").filter({ has: field }).last();
  const card = page.getByRole("region", { name: "Completions" });
  await field.click();
  await audit("messages in the compact form", page.getByRole("list", { name: "Messages in seedlings" }));
  const { userId, displayName } = jonas;
  // The question about removing somebody comes from this scripted answer to the sent text, so it
  // has to be in place before Enter.
  core.answers("sendMarkdown", { kind: "Moderate", command: "Kick", userId, displayName });
  await type("/kick jonas");
  await key("Enter");
  await audit("removing somebody?", dialog);
  await key("Escape");
  // The command is cleared away, or the words typed later would be added to it.
  await key("Control+a");
  await key("Backspace");
  core.feeds("typing", [{ userId: kofi.userId, name: "Kofi" }]);
  await page
    .locator("input[type=file]")
    .setInputFiles([{ name: "plan.txt", mimeType: "text/plain", buffer: Buffer.from("a") }]);
  // Index 0 is the one file chosen above. The answer is set before Enter sends it, and the wait
  // for the file's name makes sure that there is something to send.
  core.answers("sendFiles", { kind: "Stopped", index: 0, error: { kind: "Failed", message: "no" } });
  await until("plan.txt");
  await key("Enter");
  await until("the file could not be sent");
  // Shift+Tab goes from the box to the newest message and "r" replies to it, which brings the
  // keyboard back to the box for the words typed next.
  await key("Shift+Tab");
  await key("r");
  await page.getByRole("group", { name: "Reply", exact: true }).waitFor();
  await type("some words");
  await audit("a box with a reply and a file", box);
  await key("Control+a");
  await page.getByRole("toolbar", { name: "Formatting" }).waitFor();
  await audit("the formatting bar", page.getByRole("toolbar", { name: "Formatting" }));
  // The words are still selected from the Control+a above, so one Backspace removes them all.
  await key("Backspace");
  await press("Upload a File");
  await audit("what can be added", menu);
  await key("Escape");
  await field.click();
  // One completion of each of four kinds, given whatever is typed, so a single "@" is enough to
  // show them together.
  core.answers("completions", [
    { kind: "Member", ...jonas },
    { kind: "RoomMention" },
    { kind: "Room", roomId: rooms.choir.roomId, displayName: "Town choir" },
    { kind: "Emoji", emoji: "👍", shortcode: "thumbsup" },
  ]);
  await type("@");
  await audit("people to mention", card);
  await key("Escape");
  // Takes out the "@" so that the "/" typed next is the first character in the box.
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
