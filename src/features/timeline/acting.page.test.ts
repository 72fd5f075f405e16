/*
 * Drives the built app in a browser against a scripted core, and checks what keyboard and pointer
 * do to messages: moving among them, reacting, replying, editing, deleting and sending again. A
 * test takes a fresh `account()`, changes some of its answers, opens the page, acts, and then
 * compares the calls that reached the core and where the keyboard is. `sent` lists the calls so
 * far, while `asked` waits for one. Where timing matters, `holds` keeps a call unanswered until
 * the test answers or refuses it, and `feeds` changes the timeline under an open page; both have
 * to be set in step with the key presses around them.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../testing/built-page.ts";
import { textBlock, textRun } from "../../testing/messages.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { message, reaction, row } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";
import { settled } from "../../testing/test-browser.ts";

const open = builtPages();
const { priya, jonas, mara } = people;
/**
 * The first argument expected in calls that edit, delete, retry or cancel a message. Pinning
 * differs: there the bare room id is expected.
 */
const KEY = { roomId: rooms.seedlings.roomId };

const mine = { isOwn: true, canEdit: true, canDelete: true };
/**
 * The order of the keys is the order in the timeline, because `Object.values` keeps it: first is
 * 0, liked 1, own 2, last 3. The updates that name an index, and the Truncate to length 2, count
 * on this.
 */
const rows = {
  first: message(priya, "The peppers are sulking"),
  liked: message(jonas, "Heating mat is on", { reactions: [reaction("👍", [mara], true), reaction("🌶️", [priya])] }),
  own: message(mara, "It is at 24", mine),
  last: message(priya, "Good night"),
};

/**
 * Builds a new core on each call, so answers changed in one test don't reach another. Tests set
 * the same names again to replace what is given here, such as the timeline.
 */
const account = (): ScriptedCore =>
  livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: Object.values(rows) }])
    .starts("roomPins", { pinned: [rows.last.eventId as string], unseen: false })
    .answers("emojiSections", [])
    .answers("editTextOf", "It is at 24")
    .answers("editMessage", undefined)
    .answers("deleteMessage", undefined)
    .answers("pinMessage", undefined)
    .answers("react", true);

/**
 * The text is used as a pattern and may match anywhere in the row's name, so part of a message is
 * enough, but characters with a meaning in patterns would need escaping.
 */
const rowOf = (page: Page, text: string) => page.getByRole("listitem", { name: new RegExp(text) });
/**
 * Reads the label of whatever has the focus, be it a row or a button, so it also tells when a
 * control such as "Upload a File" is reached. Without a label it gives an empty string.
 */
const focusedRow = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? "");
/**
 * The same reading as `focusedRow`, used where the question is whether a message box has the
 * keyboard; for the room's box it gives "Message #seedlings".
 */
const writes = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? "");
/** Opens the edit of a message and gives its box, which has the keyboard. */
async function openEdit(page: Page, text: string): Promise<Locator> {
  // The Edit button is looked up in the whole page, so the hover is what decides whose button it
  // is. `exact` keeps out names that merely contain the word.
  await rowOf(page, text).hover();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  const box = page.getByRole("textbox", { name: "Edit message" });
  // `and` needs one element to match both, so this waits until the box is there and focused; keys
  // pressed sooner could go elsewhere.
  await box.and(page.locator(":focus")).waitFor();
  return box;
}
/** Puts the keyboard on the newest message, as from an empty box. */
async function focusNewest(page: Page): Promise<void> {
  // Works for lists that end with `rows.last`, as the check below names its text. A test with
  // another newest message has to press the keys itself.
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  expect(await focusedRow(page)).toContain("Good night");
}

test("the keyboard goes from message to message and acts on the one that it holds", async () => {
  const core = account();
  const page = await open(core);
  await rowOf(page, "Good night").waitFor();
  await focusNewest(page);
  // There is nothing below the newest message, so the focus stays where it is and doesn't wrap
  // round to the first.
  await page.keyboard.press("ArrowDown");
  expect(await focusedRow(page)).toContain("Good night");
  await page.keyboard.press("Home");
  expect(await focusedRow(page)).toContain("sulking");
  // From the first message, at index 0, two steps down lead to index 2, the reader's own.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  expect(await focusedRow(page)).toContain("It is at 24");

  // The question takes the focus and gives it back to the same message, which never ceased to be the held one.
  await page.keyboard.press("Backspace");
  const question = page.getByRole("dialog", { name: "Delete Message" });
  await question.getByText("It is at 24").waitFor();
  expect(await rowOf(page, "It is at 24").getAttribute("data-focused")).toBe("true");
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  expect(await focusedRow(page)).toContain("It is at 24");
  expect(core.sent("deleteMessage")).toEqual([]);

  // The account has `rows.last` pinned and not this message, so "p" asks whether to pin it.
  await page.keyboard.press("p");
  await page
    .getByRole("dialog", { name: "Pin It. Pin It Good." })
    .getByRole("button", { name: "Oh yeah. Pin it" })
    .click();
  expect(await core.asked("pinMessage")).toEqual([KEY.roomId, rows.own.eventId]);

  // This is Playwright's way to write Shift held with the plus key.
  await page.keyboard.press("Shift++");
  const picker = page.getByRole("dialog", { name: "Add Reaction" });
  await picker.waitFor();
  await page.keyboard.press("Escape");
  await picker.waitFor({ state: "detached" });
  expect(await focusedRow(page)).toContain("It is at 24");

  await page.keyboard.press("r");
  await page.getByText("Replying to").waitFor();
  expect(await writes(page)).toBe("Message #seedlings");
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  expect(await box.getAttribute("aria-description")).toBe("Replying to Mara Lind");
  // Once the reply has moved the keyboard to the box, no message counts as held any longer. That
  // differs from a dialog, during which the message stays marked.
  expect(await page.locator("[data-focused=true]").count()).toBe(0);
  await page.keyboard.press("Escape");
  await page.getByText("Replying to").waitFor({ state: "detached" });
  expect(await box.getAttribute("aria-description")).toBeNull();
});

test("a message that the keyboard reaches says what it shows beside its first line", async () => {
  const reply = { kind: "Ready", senderName: "Jonas", firstLine: [] } as const;
  const long = message(priya, "Bring:\n- gloves\n- tea", {
    reply,
    isEdited: true,
    reactions: [reaction("👍", [mara, jonas])],
    thread: { replyCount: 2, hasUnread: false },
  });
  // The read marker stands right before the long message, which is what puts "New" at the head of
  // that message's description.
  const values = [rows.first, row("ReadMarker"), long, rows.last];
  const page = await open(account().starts("timeline", [{ kind: "Reset", values }]));
  await rowOf(page, "Good night").waitFor();
  // Each part comes from one field: the marker gives "New", the reply its sender's name, the body
  // what follows its first line "Bring:", then the edit, the reaction with two senders and the
  // thread with two replies.
  const words = "New, Reply to Jonas, - gloves\n- tea, edited, 👍 2, 2 replies";
  // What comes with the focus would be said twice.
  expect(await rowOf(page, "Bring:").getAttribute("aria-description")).toBe(words);
  await focusNewest(page);
  // A missing description reads as an empty string here, so the checks for "" hold for a message
  // that has nothing to add.
  const described = () => page.evaluate(() => document.activeElement?.getAttribute("aria-description") ?? "");
  expect(await described()).toBe("");
  await page.keyboard.press("ArrowUp");
  expect(await described()).toBe(words);
  await page.keyboard.press("ArrowUp");
  expect(await described()).toBe("");
});

test("Shift+Tab leaves the box of a room without messages too", async () => {
  const page = await open(account().starts("timeline", [{ kind: "Reset", values: [] }]));
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  // With no message to stop at, the focus goes on to the control beside the box.
  expect(await focusedRow(page)).toBe("Upload a File");
});

test("Tab reaches one message with its controls, and passes over the others", async () => {
  const page = await open(account());
  await rowOf(page, "Good night").waitFor();
  await focusNewest(page);
  // Presses the key the given number of times and reads the focus after the last press, so the
  // stops in between go unseen.
  const press = async (key: string, times = 1): Promise<string> => {
    for (let time = 0; time < times; time += 1) await page.keyboard.press(key);
    return focusedRow(page);
  };
  await press("Shift+Tab");
  expect(await page.evaluate(() => document.activeElement?.closest("header") !== null)).toBe(true);
  expect(await press("Tab")).toContain("Good night");
  // Two steps up from index 3 pass the reader's own message and hold the one at index 1.
  expect(await press("ArrowUp", 2)).toContain("Heating mat");

  const rowsPassed = new Set<string | null | undefined>();
  // Tabs on until the control beyond the list is reached and notes the message around each stop. A
  // stop outside any message would add undefined to the set, so the single entry expected below
  // shows that every stop lay in the held message.
  while ((await press("Tab")) !== "Upload a File") {
    rowsPassed.add(
      await page.evaluate(() => document.activeElement?.closest("[data-focused]")?.getAttribute("aria-label")),
    );
  }
  expect([...rowsPassed]).toEqual([expect.stringContaining("Heating mat")]);
  // Coming back from below, the focus lands on the newest message and not on the one that was held
  // before.
  expect(await press("Shift+Tab")).toContain("Good night");
  // From the first message Shift+Tab has to leave the list, so the focus may no longer be on that
  // message.
  await page.keyboard.press("Home");
  expect(await press("Shift+Tab")).not.toContain("sulking");
});

test("Shift+Tab goes back through a message's controls", async () => {
  const page = await open(account());
  await rowOf(page, "Good night").waitFor();
  await focusNewest(page);
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  const walk = async (key: string): Promise<string[]> => {
    const passed: string[] = [];
    // Seven steps each way. If Tab passes controls 1 to 7, going back passes 6 down to 1 and then
    // the message itself. Cutting the last entry from both lists leaves 1 to 6 and 6 to 1, which
    // match once one is reversed.
    for (let step = 0; step < 7; step += 1) {
      await page.keyboard.press(key);
      passed.push(await focusedRow(page));
    }
    return passed;
  };
  const there = await walk("Tab");
  expect(there).toContain("Add Reaction");
  expect((await walk("Shift+Tab")).slice(0, -1)).toEqual(there.slice(0, -1).reverse());
  expect(await focusedRow(page)).toContain("Heating mat");
});

test("the focus of a control that goes with its press stays with the message, or returns to the box", async () => {
  const core = account();
  const page = await open(core);
  const row = rowOf(page, "Heating mat");
  await row.waitFor();
  await focusNewest(page);
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  // `press` on a locator focuses the chip first, so the keyboard is on it when the next update
  // takes it away.
  await row.getByRole("button", { name: "👍 1, reacted by Mara Lind" }).press("Enter");
  // Replaces the message at index 1 with one that has no reactions. The focused chip goes with
  // them, and the message itself has to take up the focus.
  core.feeds("timeline", [{ kind: "Set", index: 1, value: { ...rows.liked, reactions: [] } }]);
  await row.and(page.locator(":focus")).waitFor();

  await page.keyboard.press("r");
  await page.getByRole("button", { name: "Cancel Reply" }).press("Enter");
  // The Cancel button disappears with the reply it cancels. The focus moves some time after the
  // press, so it is polled for.
  await expect.poll(() => writes(page)).toBe("Message #seedlings");
});

test("Escape on a message or in its edit leads to the box, and marks nothing read", async () => {
  // Three unread messages give the page something to mark as read; without them, the absence of a
  // call would prove nothing.
  const core = account().starts("roomUnread", {
    start: { eventId: "$before", timestampMs: Date.now(), count: 3 },
  });
  const page = await open(core);
  await page.getByRole("region", { name: "New messages" }).waitFor();
  await focusNewest(page);
  await page.keyboard.press("Escape");
  expect(await writes(page)).toBe("Message #seedlings");
  const edit = await openEdit(page, "It is at 24");
  await page.keyboard.press("Escape");
  await edit.waitFor({ state: "detached" });
  // A check that nothing was sent means little while work is still under way, so the page is left
  // to settle first.
  await settled(page);
  expect(core.sent("markRead")).toEqual([]);
  // The same key in the message box itself, with no edit open, does mark the room read. The wait
  // for the call is the check.
  await page.keyboard.press("Escape");
  await core.asked("markRead");
});

test("a reaction that the reader has made is picked no second time, and its chip takes it away", async () => {
  // The first quick reaction carries a variation selector that the one on the message lacks. The
  // two still have to count as the same reaction, or the reader's own would be picked again.
  const core = account().answers("quickReactions", ["👍\uFE0F", "❤️", "🌶️"]);
  const page = await open(core);
  const row = rowOf(page, "Heating mat");
  await row.hover();
  const toolbar = row.getByRole("toolbar", { name: "Message actions" });
  await toolbar.getByRole("button", { name: "React with 👍" }).click();
  await toolbar.getByRole("button", { name: "React with ❤️" }).dblclick();
  await toolbar.getByRole("button", { name: "React with 🌶️" }).click();
  await row.getByRole("button", { name: "👍 1, reacted by Mara Lind" }).click();
  await core.asked("react", 3);
  // Five clicks lead to three calls. The thumb from the toolbar sends nothing, as the reader has
  // already made it; the double click on the heart sends one; the pepper is Priya's so far and
  // sends one; the reader's own chip sends the last.
  expect(core.sent("react").map(([, itemId, key]) => [itemId, key])).toEqual([
    [rows.liked.itemId, "❤️"],
    [rows.liked.itemId, "🌶️"],
    [rows.liked.itemId, "👍"],
  ]);

  core.refuses("react", "Network");
  await row.getByRole("button", { name: "🌶️ 1, reacted by Priya Nair" }).click();
  await page.getByText("The reaction could not be changed.").waitFor();
});

test("a reaction with a picture shows it, and its name until it has come", async () => {
  const party = { ...reaction("mxc://x/party", [priya]), name: ":party:" };
  const core = account();
  // Held before the page opens, so that the request for the picture is caught. Until it is
  // answered the chip has just its name to show.
  const picture = core.holds("avatar");
  core.starts("timeline", [{ kind: "Reset", values: [message(jonas, "We won", { reactions: [party] })] }]);
  const page = await open(core);
  const chip = rowOf(page, "We won").getByRole("button", { name: ":party: 1, reacted by Priya Nair" });
  await chip.getByText(":party:").waitFor();
  (await picture).answer(await colourPicture(32, 32, "red"));
  await chip.locator("img").waitFor();
});

test("the quick reactions keep their places under the pointer when they are ranked anew", async () => {
  const core = account();
  const page = await open(core);
  const quick = (text: string) => rowOf(page, text).getByRole("button", { name: /^React with/ });
  await rowOf(page, "Good night").hover();
  const before = await quick("Good night").allTextContents();
  // The new ranking is set before the click, because the page asks for the quick reactions a
  // second time after one has been used.
  core.answers("quickReactions", ["😂", "👍", "❤️"]);
  await quick("Good night").last().click();
  await core.asked("quickReactions", 2);
  await settled(page);
  // The message under the pointer keeps the old order, so a second click wouldn't hit a different
  // emoji. The next message hovered shows the new order.
  expect(await quick("Good night").allTextContents()).toEqual(before);
  await rowOf(page, "sulking").hover();
  expect(await quick("sulking").allTextContents()).toEqual(["😂", "👍", "❤️"]);
});

test("what is typed before the reaction has been found goes on in the message box", async () => {
  const core = account();
  // The search is kept open so that Enter and the words after it are typed while there is no
  // result yet.
  const searching = core.holds("searchEmoji");
  const page = await open(core);
  await rowOf(page, "Good night").hover();
  await rowOf(page, "Good night").getByRole("button", { name: "Add Reaction" }).click();
  await page.getByRole("combobox").fill("moon");
  await page.keyboard.press("Enter");
  await page.keyboard.type("sleep well");
  // The answer comes after Enter and must still lead to the reaction, while the words typed in
  // between end up in the message box and not in the search.
  (await searching).answer([{ emoji: "🌙", name: "moon" }]);
  expect((await core.asked("react")).at(-1)).toBe("🌙");
  await expect.poll(() => page.getByRole("textbox", { name: "Message #seedlings" }).innerText()).toBe("sleep well");
});

test("Add Reaction pressed by keyboard opens its picker beside the button", async () => {
  const page = await open(account());
  await rowOf(page, "Good night").hover();
  const add = rowOf(page, "Good night").getByRole("button", { name: "Add Reaction" });
  await add.focus();
  await page.keyboard.press("Enter");
  const picker = await page.getByRole("dialog", { name: "Add Reaction" }).boundingBox();
  const button = await add.boundingBox();
  // The distance from the picker's right edge to the button's left edge. With a button at 700 and
  // a picker at 300 that is 392 wide, 700 - 300 - 392 gives 8, so the picker stands to the left.
  expect(Math.round((button?.x ?? 0) - (picker?.x ?? 0) - (picker?.width ?? 0))).toBe(8);
});

test("Shift alone makes the toolbar another one: not with the key that opens the picker, but after a menu", async () => {
  const page = await open(account());
  await rowOf(page, "Good night").waitFor();
  await focusNewest(page);
  await page.keyboard.press("Shift++");
  const toolbar = rowOf(page, "Good night").getByRole("toolbar");
  const picker = await page.getByRole("dialog", { name: "Add Reaction" }).boundingBox();
  // If the toolbar has no button x is 0, and the comparison below then fails instead of passing
  // unnoticed.
  const { x = 0 } = (await toolbar.getByRole("button").first().boundingBox()) ?? {};
  expect((picker?.x ?? 0) + (picker?.width ?? 0)).toBeLessThan(x);

  await page.keyboard.press("Escape");
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await rowOf(page, "Good night").hover();
  // The menu is opened and closed with Escape before Shift is pressed, since the toolbar has to
  // respond to Shift after a menu too.
  await toolbar.getByRole("button", { name: "More" }).click();
  await page.getByRole("menu", { name: "Message" }).press("Escape");
  await page.keyboard.down("Shift");
  await toolbar.getByRole("button", { name: "Copy Message ID" }).waitFor();
});

test("the menu asks before it deletes; with Shift, the menu and the toolbar don't", async () => {
  const core = account();
  const page = await open(core);
  const row = rowOf(page, "It is at 24");
  // A locator is looked up anew each time it is used, so this one serves for both openings of the
  // menu.
  const menuEntry = page.getByRole("menuitem", { name: "Delete Message" });
  await row.click({ button: "right" });
  await menuEntry.click();
  await page.getByRole("dialog", { name: "Delete Message" }).getByRole("button", { name: "Delete" }).click();
  await core.asked("deleteMessage");

  await row.click({ button: "right" });
  // Shift is held for this click alone. No question is answered here, so the second call shows
  // that the deletion went straight through.
  await menuEntry.click({ modifiers: ["Shift"] });
  await core.asked("deleteMessage", 2);

  await row.hover();
  await page.keyboard.down("Shift");
  await row.getByRole("toolbar").getByRole("button", { name: "Delete" }).click();
  await page.keyboard.up("Shift");
  // The number asks for the third call, as the two deletions before it have already been counted.
  expect(await core.asked("deleteMessage", 3)).toEqual([KEY, rows.own.itemId]);
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a spoiler that is uncovered in the question about its message is uncovered in the list too", async () => {
  const rich = [textBlock(["It was ", textRun("the slugs", { spoiler: true })])];
  const page = await open(
    account().starts("timeline", [{ kind: "Reset", values: [message(mara, "It was", { ...mine, rich })] }]),
  );
  await rowOf(page, "It was").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete Message" }).click();
  const question = page.getByRole("dialog", { name: "Delete Message" });
  await question.getByRole("button", { name: "Spoiler" }).click();
  // Cancel leaves the message in place, so its row can be checked for the spoiler uncovered in the
  // question.
  await question.getByRole("button", { name: "Cancel" }).click();
  await rowOf(page, "It was").locator("[data-spoiler=Revealed]").getByText("the slugs").waitFor();
});

test("the question whether to delete a file without words names the file", async () => {
  // Body and rich text are both empty, which leaves the filename as the one thing the question can
  // show.
  const file = message(mara, "", { ...mine, rich: [], media: { kind: "File", filename: "plan.pdf", size: 6 } });
  const page = await open(account().starts("timeline", [{ kind: "Reset", values: [file] }]));
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Backspace");
  await page.getByRole("dialog", { name: "Delete Message" }).getByText("plan.pdf").waitFor();
});

test("an edit is saved as typed, closes without a change, and comes back with its text when it is refused", async () => {
  const core = account();
  const page = await open(core);
  await rowOf(page, "Good night").waitFor();
  const box = page.getByRole("textbox", { name: "Edit message" });
  // Waits for the box to appear but not for its focus, unlike `openEdit`. It is called again for
  // each round of this test.
  const edit = async (): Promise<void> => {
    await rowOf(page, "It is at 24").hover();
    await page.getByRole("button", { name: "Edit", exact: true }).click();
    await box.waitFor();
  };
  // When the text can't be read no box is waited for, just the notice. The working answer is put
  // back before the next try.
  core.refuses("editTextOf", "Store");
  await rowOf(page, "It is at 24").hover();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  await page.getByText("The message could not be edited.").waitFor();
  core.answers("editTextOf", "It is at 24");
  await edit();
  // Two spaces at the end don't count as a change: the box closes on Enter and `editMessage` isn't
  // called.
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  await box.waitFor({ state: "detached" });
  expect(await writes(page)).toBe("Message #seedlings");
  expect(core.sent("editMessage")).toEqual([]);

  await edit();
  // The Escape that ends a word being composed is none of the box.
  await box.dispatchEvent("keydown", { key: "Escape", bubbles: true, cancelable: true, isComposing: true });
  // Nor is the one that closes what the editor offers.
  core.answers("completions", [{ kind: "RoomMention" }]);
  await page.keyboard.type(" @");
  const offered = page.getByRole("region", { name: "Completions" });
  await offered.waitFor();
  await page.keyboard.press("Escape");
  await offered.waitFor({ state: "detached" });
  // Takes out the " @" again, one press for each character, which leaves "It is at 24" for the
  // next words.
  for (let times = 0; times < 2; times += 1) await page.keyboard.press("Backspace");
  await page.keyboard.type(" now ");
  await page.keyboard.press("Enter");
  // The space after "now" is kept as typed. The last argument is the text that the edit started
  // from.
  expect(await core.asked("editMessage")).toEqual([KEY, rows.own.itemId, "It is at 24 now ", rows.own.body]);

  core.refuses("editMessage", "TooLong");
  await edit();
  const refused = page.getByText("The edit could not be saved. Make it shorter.");
  // The notice must not be there yet, or the waits below would be met by something shown before
  // this refusal.
  expect(await refused.count()).toBe(0);
  await page.keyboard.type(", or 25");
  await page.getByRole("button", { name: "save" }).click();
  // The notice has to be the alert itself. The count after it makes sure that the same words don't
  // also stand elsewhere on the page.
  await page.getByRole("alert").and(refused).waitFor();
  expect(await refused.count(), "said once").toBe(1);
  expect((await box.innerText()).trim()).toBe("It is at 24, or 25");

  // Saving an emptied edit asks whether to delete the message. After the deletion the edit box
  // goes too, and the keyboard returns to the message box.
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog", { name: "Delete Message" }).getByRole("button", { name: "Delete" }).click();
  expect(await core.asked("deleteMessage")).toEqual([KEY, rows.own.itemId]);
  await box.waitFor({ state: "detached" });
  await expect.poll(() => writes(page)).toBe("Message #seedlings");
});

/** Has the reader edit their last message from the message box; its text is still to come. */
async function startEdit() {
  // Tells the page which message ArrowUp opens from the empty message box.
  const core = account().answers("lastEditable", rows.own.itemId);
  const page = await open(core);
  const composer = page.getByRole("textbox", { name: "Message #seedlings" });
  await composer.click();
  // The hold is set before ArrowUp so that it catches the request. It resolves once the page has
  // asked, and the caller gets `answer` to decide when the text arrives.
  const reading = core.holds("editTextOf");
  await page.keyboard.press("ArrowUp");
  const { answer } = await reading;
  return { core, page, composer, answer };
}

test("what is typed before the box of an edit is there goes into it", async () => {
  const { core, page, composer, answer } = await startEdit();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("It is at 25");
  await page.keyboard.press("Enter");
  // Select all, the new text and Enter were all pressed before this. They have to take effect on
  // the text once it comes, and leave nothing in the message box.
  answer("It is at 24");
  expect(await core.asked("editMessage")).toEqual([KEY, rows.own.itemId, "It is at 25", rows.own.body]);
  expect((await composer.innerText()).trim()).toBe("");

  const again = core.holds("editTextOf");
  await page.keyboard.press("ArrowUp");
  const late = await again;
  await page.evaluate(() => navigator.clipboard.writeText(" now"));
  // Applied to "It is at 24": left and Delete take away the 4, "5" makes it 25, the paste adds "
  // now", Control+ArrowLeft goes back before "now", and "x" goes in there. That gives "It is at 25
  // xnow".
  for (const key of ["ArrowLeft", "Delete", "5", "Control+v", "Control+ArrowLeft", "x"]) {
    await page.keyboard.press(key);
  }
  await page.keyboard.press("Enter");
  late.answer("It is at 24");
  expect(await core.asked("editMessage", 2)).toEqual([KEY, rows.own.itemId, "It is at 25 xnow", rows.own.body]);
});

test("whoever turns from an edit that is still to come back to the message box writes there at once", async () => {
  const { page, composer, answer } = await startEdit();
  // The click comes while the edit still waits for its text, so the keys after it belong to the
  // message box and aren't kept for the edit.
  await composer.click();
  await page.keyboard.type("Good mor");
  await expect.poll(() => composer.innerText()).toBe("Good mor");
  answer("It is at 24");
  await page.getByRole("textbox", { name: "Edit message" }).waitFor();
  // The edit box has appeared by now but must not take the keyboard, so the rest of the word still
  // joins its beginning.
  await page.keyboard.type("ning");
  await expect.poll(() => composer.innerText()).toBe("Good morning");
});

test("an edit that is refused while the reader edits something else is told of, and leaves the open box alone", async () => {
  const second = message(mara, "It was 31 before", mine);
  const core = account().starts("timeline", [{ kind: "Reset", values: [...Object.values(rows), second] }]);
  // Two messages can be edited here, so the answer depends on the item asked for; one fixed text
  // would put the same words into both boxes.
  core.answers("editTextOf", (_, itemId) => (itemId === second.itemId ? second.body : rows.own.body));
  const page = await open(core);
  const edit = async (text: string): Promise<void> => {
    await rowOf(page, text).hover();
    await page.getByRole("button", { name: "Edit", exact: true }).click();
  };
  const box = page.getByRole("textbox", { name: "Edit message" });
  const saving = core.holds("editMessage");
  await edit("It is at 24");
  // The click waits until the box has its text. Where the caret lands doesn't matter, as any
  // change is enough to have the edit sent.
  await box.getByText("It is at 24").click();
  await page.keyboard.type("!");
  await page.keyboard.press("Enter");
  const { refuse } = await saving;
  await edit("It was 31 before");
  await box.getByText("It was 31 before").waitFor();
  // The refusal of the first edit comes when the second box is open. It is told as a status, and
  // the open box keeps its own text.
  refuse("Forbidden");
  await page.getByRole("status").getByText("The edit could not be saved.").waitFor();
  expect((await box.innerText()).trim()).toBe("It was 31 before");
});

test("an edit that is refused late comes back without the keyboard when the reader writes elsewhere by then", async () => {
  const core = account();
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  const saving = core.holds("editMessage");
  await page.keyboard.type("!");
  await page.keyboard.press("Enter");
  const { refuse } = await saving;
  // Once the edit is on its way the keyboard is back in the message box. The refusal falls in the
  // middle of a word, and the rest of that word must still go there.
  await page.keyboard.type("Good mor");
  refuse("Forbidden");
  await page.getByRole("status").getByText("The edit could not be saved.").waitFor();
  await page.keyboard.type("ning");
  expect((await page.getByRole("textbox", { name: "Message #seedlings" }).innerText()).trim()).toBe("Good morning");
  expect((await box.innerText()).trim()).toBe("It is at 24!");
});

test("an edit waits, as it was typed, for its message to come back into the list", async () => {
  const core = account();
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  await page.keyboard.type(", or 25");
  // Keeps the messages at 0 and 1 and drops the edited one with the last, so the edit box
  // disappears. The Append puts both back, and the typed text has to return with them.
  core.feeds("timeline", [{ kind: "Truncate", length: 2 }]);
  await box.waitFor({ state: "detached" });
  core.feeds("timeline", [{ kind: "Append", values: [rows.own, rows.last] }]);
  await box.getByText("It is at 24, or 25").click();
  await page.keyboard.press("Enter");
  expect(await core.asked("editMessage")).toEqual([KEY, rows.own.itemId, "It is at 24, or 25", rows.own.body]);
});

test("an edit that is asked for again goes on with what was typed in it", async () => {
  const core = account().answers("lastEditable", rows.own.itemId);
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  await page.keyboard.type(", or 25");
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  // ArrowUp in the empty message box asks for the same message that is already being edited. Its
  // box gets the keyboard back with ", or 25" still in it, and the typing goes on from there.
  await page.keyboard.press("ArrowUp");
  await box.and(page.locator(":focus")).waitFor();
  await page.keyboard.type(" by now");
  await page.keyboard.press("Enter");
  expect(await core.asked("editMessage")).toEqual([KEY, rows.own.itemId, "It is at 24, or 25 by now", rows.own.body]);
});

test("an edit that its writer turned away from goes on as it was typed, unless they cancelled it", async () => {
  const second = message(mara, "It was 31 before", mine);
  const core = account().starts("timeline", [{ kind: "Reset", values: [...Object.values(rows), second] }]);
  core.answers("editTextOf", (_, itemId) => (itemId === second.itemId ? second.body : rows.own.body));
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  const text = async (): Promise<string> => (await box.innerText()).trim();
  await page.keyboard.type(", or 25");
  // Opening a second edit puts the first aside. Going back to it brings its unsaved words, and
  // further down the same holds after a visit to another room.
  await openEdit(page, "It was 31 before");
  expect(await text()).toBe("It was 31 before");
  await openEdit(page, "It is at 24");
  expect(await text()).toBe("It is at 24, or 25");
  await page.keyboard.type(" by now");
  const room = (name: string) => page.getByRole("navigation").last().getByRole("button", { name }).first();
  await room("harvest-party").click();
  await box.waitFor({ state: "detached" });
  await room("seedlings").click();
  await openEdit(page, "It is at 24");
  expect(await text()).toBe("It is at 24, or 25 by now");
  // Escape cancels, which is the one way here that drops the words: opened again, the edit starts
  // from the message's own text.
  await page.keyboard.press("Escape");
  await openEdit(page, "It is at 24");
  expect(await text()).toBe("It is at 24");
});

test("an edit whose message was edited elsewhere meanwhile shows both texts, and replaces that only when it is saved again", async () => {
  const core = account();
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  await page.keyboard.type(", or 25");
  const saving = core.holds("editMessage");
  const newer = "Down to 19";
  // The message at index 2 changes under the open edit, as when it is edited elsewhere. What has
  // been typed in the box stays.
  core.feeds("timeline", [{ kind: "Set", index: 2, value: { ...rows.own, body: newer, rich: [textBlock([newer])] } }]);
  await page.keyboard.press("Enter");
  // From here on the core gives the newer text, so it has to be set before the refusal that leads
  // the page to show both.
  core.answers("editTextOf", newer);
  (await saving).refuse("EditedSince");
  await page.getByRole("alert").getByText("You edited this on another device meanwhile").waitFor();
  await rowOf(page, newer).getByText(newer, { exact: true }).waitFor();
  expect((await box.innerText()).trim()).toBe("It is at 24, or 25");
  await box.and(page.locator(":focus")).press("Enter");
  // The second save names the newer text as the one it replaces, where the edit had started from
  // `rows.own.body`.
  expect(await core.asked("editMessage", 2)).toEqual([KEY, rows.own.itemId, "It is at 24, or 25", newer]);
  await box.waitFor({ state: "detached" });
});

test("an edit ends when its message is deleted by somebody else, and its words go on in the message box", async () => {
  const core = account();
  const page = await open(core);
  const box = await openEdit(page, "It is at 24");
  await page.keyboard.type(" and it ri");
  // The same row is now deleted and can't be edited, so the box closes. Its words move to the
  // message box with the keyboard, and "ri" and "ses" still make one word.
  core.feeds("timeline", [{ kind: "Set", index: 2, value: { ...rows.own, kind: "Redacted", canEdit: false } }]);
  await page.getByText("Message deleted.").waitFor();
  await box.waitFor({ state: "detached" });
  await page.keyboard.type("ses");
  expect(await page.getByRole("textbox", { name: "Message #seedlings" }).innerText()).toBe("It is at 24 and it rises");
});

test("a message heads a thread, which opens beside the room under its text", async () => {
  const core = account().answers("threadRoot", {
    senderId: jonas.userId,
    senderName: "Jonas Weber",
    senderAvatarIndex: 0,
    senderInitials: "JW",
    timestampMs: 0,
    preview: "Heating mat is on",
    isEmote: false,
  });
  const page = await open(core);
  await rowOf(page, "Heating mat").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Create Thread" }).click();
  const panel = page.getByRole("complementary", { name: "Thread" });
  await panel.getByRole("heading", { name: "Heating mat is on" }).waitFor();
  await panel.getByRole("list", { name: "Messages in the thread" }).waitFor();
  // The room's own list must still be there, which shows that the thread opened beside it and not
  // in its place.
  await page.getByRole("list", { name: "Messages in seedlings" }).waitFor();
});

test("a message that waits for long says why, and can be tried at once or taken away", async () => {
  const sendFailure = { kind: "Busy", message: "too many requests" } as const;
  // Both messages are still sending, but just this one carries a failure, so it alone has a reason
  // to show.
  const waiting = message(mara, "Soon", { ...mine, sendState: "Sending", sendFailure });
  const next = message(mara, "Later", { ...mine, sendState: "Sending" });
  const core = account()
    .starts("timeline", [{ kind: "Reset", values: [rows.first, waiting, next] }])
    .answers("retrySend", undefined)
    .answers("cancelSend", undefined);
  const page = await open(core);
  await rowOf(page, "Soon").getByText("Not sent yet. Your homeserver asks to wait.").waitFor();
  // Looked up in the whole page: a click fails when more than one button matches, so this also
  // shows that the message behind it offers no Retry of its own.
  await page.getByRole("button", { name: "Retry" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect([await core.asked("retrySend"), await core.asked("cancelSend")]).toEqual([
    [KEY, waiting.itemId],
    [KEY, waiting.itemId],
  ]);
});

test("a message that was not sent says why, and can be tried again, written anew or taken away", async () => {
  const sendFailure = { kind: "TooLong", message: "event too large" } as const;
  const kept = message(mara, "A long story", { ...mine, sendState: "Failed", sendFailure });
  const core = account()
    .starts("timeline", [{ kind: "Reset", values: [rows.first, kept] }])
    .answers("retrySend", undefined)
    .answers("cancelSend", undefined)
    .answers("editTextOf", "A long story");
  const page = await open(core);
  const row = rowOf(page, "A long story");
  await row.getByText("Not sent. It is too long.").waitFor();
  // Double clicks on both buttons, though the last check expects a single call of each: the second
  // click must not send the request again.
  await row.getByRole("button", { name: "Retry" }).dblclick();
  await row.getByRole("button", { name: "Cancel" }).dblclick();
  await row.hover();
  await row.getByRole("button", { name: "Edit", exact: true }).click();
  // `fill` replaces the whole text. The edit of a message that was not sent goes through the same
  // `editMessage` call, with its old body as the last argument.
  await page.getByRole("textbox", { name: "Edit message" }).fill("A story");
  await page.keyboard.press("Enter");
  expect(await core.asked("editMessage")).toEqual([KEY, kept.itemId, "A story", kept.body]);
  expect([core.sent("retrySend"), core.sent("cancelSend")]).toEqual([[[KEY, kept.itemId]], [[KEY, kept.itemId]]]);
});
