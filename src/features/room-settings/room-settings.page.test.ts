/*
 * Drives the settings of a channel or a space in a browser against a scripted core, and checks
 * what is shown as well as which requests went out. Tests build a core with account(), open a page
 * on it, and mostly reach the settings by the channel's context menu. Requests are steered by
 * name: answers and refuses set the reply, holds keeps a request pending until the test replies
 * itself, and sent and asked give back the arguments of the calls. A reply has to be scripted
 * before the action that sets off its request, or the page gets the earlier one. Many tests depend
 * on that order, because a save is followed by a fresh read.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { auditedPages } from "../../testing/audited-page.ts";
import { gardenTree, livelyAccount, people, reconnect, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { settled } from "../../testing/test-browser.ts";

const open = auditedPages();
const { roomId } = rooms.committee;
/**
 * The order of the categories in the tree matters: the first is the one the channel moves to, the
 * second is the one it starts in.
 */
const [growing, together] = gardenTree.categories.map((category) => category.spaceId);
/**
 * What a fresh read gives once the name alone has changed. The topic is still empty here, so a
 * draft with a topic in it counts as unsaved against this answer.
 */
const CHANGED = { displayName: "board", name: "board", topic: "", isSpace: false, avatarIndex: 0, initials: "B" };

/**
 * Both writes succeed from the start. A test that needs a failure sets the reply again under the
 * same name, and the later reply counts.
 */
const account = () => livelyAccount().answers("updateRoomSettings", undefined).answers("moveChannel", undefined);

async function openSettings(page: Page, channel = "committee"): Promise<void> {
  // Without exact, Playwright takes any button whose name contains the word, and a second match
  // would make the click fail.
  await page.getByRole("button", { name: channel, exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit Channel" }).click();
}

const category = (page: Page) => page.getByRole("combobox", { name: "Category" });
/**
 * The bar is in the page only while the draft differs from what is saved, so tests wait for it to
 * be detached to know that nothing is left to save.
 */
const bar = (page: Page) => page.getByRole("region", { name: "Unsaved changes" });

async function chooseCategory(page: Page, name: string): Promise<void> {
  await category(page).click();
  await page.getByRole("option", { name }).click();
}

// Two saves follow each other here. The first sends name and topic and then the move, while the
// topic is edited once more; the second has only that later topic left to send.
test("a channel gets another name, topic and category, and keeps what is typed while it is saved", async () => {
  const core = account();
  const { page, press, button, key, audit, dialog } = await open(core);
  await openSettings(page);
  // Playwright compares such a name without regard to case and as a part of the whole, so this
  // checks the words and their order, not the capitals.
  await page.getByRole("navigation", { name: "# COMMITTEE TOGETHER" }).waitFor();
  await audit("a channel's settings", dialog);
  // The blanks are typed on purpose: the request further down has to carry "board" without them.
  await page.getByLabel("Channel Name").fill(" board ");
  await page.getByLabel("Channel Topic").fill("Minutes");
  await chooseCategory(page, "Growing");

  // With changes in the draft none of these three may lead anywhere: the heading is still that of
  // the first page afterwards, and the bar carries its nudge.
  for (const name of ["Permissions", "Overview", "Delete Channel"]) await press(name);
  expect(await bar(page).getAttribute("data-nudge")).toBe("A");
  expect(await page.getByRole("heading", { level: 1, name: "Overview" }).count()).toBe(1);
  await audit("unsaved changes", bar(page));

  // The hold has to be in place before the press, or the request would be answered at once and the
  // state in between could not be looked at.
  const saving = core.holds("updateRoomSettings");
  await press("Save Changes");
  const { args, answer } = await saving;
  // The category is no part of this request. It goes out by moveChannel, and an untouched picture
  // is sent as Keep.
  expect(args).toEqual([roomId, { name: "board", topic: "Minutes", picture: { kind: "Keep" } }]);
  expect(await page.getByRole("button", { name: "Save Changes" }).isDisabled()).toBe(true);
  // Typed while the request is under way, so it differs from the "Minutes" that was sent and has
  // to survive the answer.
  await page.getByLabel("Channel Topic").fill("Minutes and dates");
  // The move waits for the answer to the first request, so nothing has been sent for it yet.
  expect(core.sent("moveChannel")).toEqual([]);
  // Set before the answer is let go, because the read that follows the save has to be the one that
  // fails.
  core.refuses("roomSettings", "Network", "no answer");
  answer(undefined);
  // The arguments are the channel, the category it leaves and the one it goes to.
  expect(await core.asked("moveChannel")).toEqual([roomId, together, growing]);

  // What was saved stays on show, though it can't be read again and the space's tree still has the old place.
  await page.getByText("The settings could not be read: no answer.").waitFor();
  await page.getByRole("navigation", { name: "# BOARD GROWING" }).waitFor();
  expect(await category(page).textContent()).toBe("Growing");
  expect(await page.getByLabel("Channel Topic").inputValue()).toBe("Minutes and dates");
  // The save is set off from the keyboard so that the focus check below means something: the
  // focused button goes away together with the bar.
  await button("Save Changes").focus();
  await key("Enter");
  // The name is missing from the second request because the first one saved it. Only the topic
  // still differs.
  expect(await core.asked("updateRoomSettings", 2)).toEqual([
    roomId,
    { topic: "Minutes and dates", picture: { kind: "Keep" } },
  ]);
  await bar(page).waitFor({ state: "detached" });
  // The locator matches only if the name field is also the focused element, so a count of 1 means
  // that the focus went there and was not lost with the button.
  expect(await page.getByLabel("Channel Name").and(page.locator(":focus")).count(), "the keyboard goes on").toBe(1);
  // Still the one move from the first save: a category that was accepted is not sent again with
  // the next change.
  expect(core.sent("moveChannel")).toHaveLength(1);
});

test("the settings give way to the room of a clicked notification, but not with changes in them", async () => {
  const bridge = new StubBridge();
  const core = account();
  const { page, dialog, press } = await open(core, { bridge });
  await openSettings(page);
  await page.getByLabel("Channel Topic").fill("Minutes");
  // The draft must count as changed before the notification comes in, or the settings would be
  // free to close.
  await bar(page).waitFor();
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  // Following the other room's timeline shows that the click was acted on. Without this wait the
  // count below could be read too early and prove nothing.
  await core.followed("timeline", { roomId: rooms.harvest.roomId });
  expect(await dialog.count()).toBe(1);
  await press("Reset");
  await bar(page).waitFor({ state: "detached" });
  // The same event with nothing left unsaved closes the dialog. It names a third room, so that it
  // is a change of place again.
  await bridge.tells("onOpenRoom", { roomId: rooms.seedlings.roomId });
  await dialog.waitFor({ state: "detached" });
});

test("the settings give way to where the quick switcher leads", async () => {
  const core = account().answers("previousChannels", [{ kind: "Room", room: rooms.harvest }]);
  const { page, dialog, key } = await open(core);
  await openSettings(page);
  await dialog.waitFor();
  await key("Control+k");
  // Enter takes what is listed, so the entry has to be there before the key is pressed.
  await page.getByRole("listitem", { name: rooms.harvest.displayName }).waitFor();
  await key("Enter");
  await dialog.waitFor({ state: "detached" });
  await page.getByRole("heading", { level: 1, name: rooms.harvest.displayName }).waitFor();
});

test("the window can be moved by its top while the settings fill it", async () => {
  const { page, dialog } = await open(account());
  await openSettings(page);
  await dialog.waitFor();
  // Asks for the topmost element at a point of the viewport, so an area of the settings that lies
  // over the window's drag strip is what gets measured, not the strip beneath it.
  const regionAt = (x: number, y: number) =>
    page.evaluate(
      ([left, top]) => {
        const element = document.elementFromPoint(left, top);
        // The property app-region decides whether the desktop shell lets a spot drag the window.
        // When no element is at the point, null comes back and the comparison fails.
        return element && getComputedStyle(element).getPropertyValue("app-region");
      },
      [x, y] as const,
    );
  // At 600 across, the spot 16 pixels down drags and the one 40 down does not, so the strip has to
  // end between them and leave the controls below it clickable.
  expect([await regionAt(40, 16), await regionAt(600, 16), await regionAt(600, 40)]).toEqual(["drag", "drag", "none"]);
});

test("the least window has room for the words about unsaved changes", async () => {
  const { page } = await open(account(), { width: 752, height: 400 });
  await openSettings(page);
  await page.getByLabel("Channel Name").fill("board");
  const words = bar(page).getByText("Careful, you have unsaved changes!");
  // Gives the larger overflow of the two directions in pixels. Words 300 wide in a box of 297 give
  // 3 and pass; a line cut off by 20 fails.
  const hidden = (text: Element) =>
    Math.max(text.scrollWidth - text.clientWidth, text.scrollHeight - text.clientHeight);
  // A letter may reach a little beyond its line.
  expect(await words.evaluate(hidden)).toBeLessThan(5);
});

test("settings that are read late come up under nobody's hands", async () => {
  const core = account();
  // Only the read of the settings is kept waiting, which leaves time to click into the message box
  // and type before the dialog could open.
  const reading = core.holds("roomSettings");
  const { page, dialog } = await open(core);
  await openSettings(page);
  const { answer } = await reading;
  await page.getByRole("textbox", { name: /^Message/ }).pressSequentially("half a sen");
  answer({ ...CHANGED, displayName: "committee", name: "committee" });
  // Nothing is expected to happen, so there is no event to wait for; the pause gives a late dialog
  // the time to show up.
  await page.waitForTimeout(200);
  // These keys go to whatever has the focus, unlike the typing above, which is bound to the
  // message box. "half a sen" becomes "half a sentence" only if the focus was left alone.
  await page.keyboard.type("tence");
  expect(await page.getByRole("textbox", { name: /^Message/ }).innerText()).toBe("half a sentence");
  expect(await dialog.count()).toBe(0);
});

// Three saves are needed: the first is refused in part, the second saves the topic but not the
// category, and the third has only the category left.
test("what a refused save left out is named, and a refused change moves nothing", async () => {
  const core = account().refuses("updateRoomSettings", "Forbidden", "not allowed");
  const { page, press } = await open(core);
  await openSettings(page);
  await page.getByLabel("Channel Name").fill("board");
  await page.getByLabel("Channel Topic").fill("Minutes");
  await chooseCategory(page, "Growing");
  // Set after the settings were opened with the old name and before the save, so the read that
  // follows the refusal finds the name changed and the topic still empty. That is why the message
  // names the topic and not the name.
  core.answers("roomSettings", CHANGED);
  await press("Save Changes");
  const problem = (words: string) => page.getByRole("region", { name: "Overview" }).getByText(words);
  await problem("The topic could not be saved: not allowed.").waitFor();
  // The category was chosen too, but the move comes second and is not tried after a refused
  // update.
  expect(core.sent("moveChannel")).toEqual([]);

  // Now the update goes through and the move fails, so the message has to change from the topic to
  // the category.
  core.answers("updateRoomSettings", undefined).refuses("moveChannel", "Forbidden", "not yours");
  await press("Save Changes");
  await problem("The category could not be saved: not yours.").waitFor();
  core.answers("moveChannel", undefined);
  await press("Save Changes");
  await bar(page).waitFor({ state: "detached" });
  // The first update was refused and the second accepted. The third press sends none, because name
  // and topic have left the draft.
  expect(core.sent("updateRoomSettings")).toHaveLength(2);
  // One move was refused and one accepted; the first save never got as far as moving.
  expect(core.sent("moveChannel")).toHaveLength(2);
});

test("a name that is saved after the settings were closed shows in those opened since", async () => {
  const core = account();
  const { page, press, key } = await open(core);
  await openSettings(page);
  const name = page.getByLabel("Channel Name");
  await name.fill("board");
  const saving = core.holds("updateRoomSettings");
  await press("Save Changes");
  const { answer } = await saving;
  // Closes the settings while their save is still pending, so the answer arrives when the dialog
  // that sent it is gone.
  await key("Escape");
  await openSettings(page);
  // The core still reads the old name at this point, which makes the later change to "board" the
  // work of the save's answer.
  expect(await name.inputValue()).toBe("committee");
  // Has to come before the answer, since the settings that are open by then show what is read
  // after it.
  core.answers("roomSettings", CHANGED);
  answer(undefined);
  await expect.poll(() => name.inputValue()).toBe("board");
});

test("all is read at once, shown together, and closed without a question", async () => {
  const core = account();
  const { page, key } = await open(core);
  await core.followed("spaceTree");
  // Rights may have been read before the settings were opened, so the count that is waited for
  // below starts from here.
  const before = core.sent("roomCapabilities").length;
  // One read is held back while the others are counted. If they waited for it, the expected number
  // would never be reached.
  const last = core.holds("mayDeleteChannel");
  await openSettings(page);
  const { answer } = await last;
  // The room, its space and each category; one answer's time for all of them.
  await core.asked("roomCapabilities", before + 2 + gardenTree.categories.length);
  // All other answers are in, yet nothing is shown until the last one has come, so no half-filled
  // dialog appears.
  expect(await page.getByRole("dialog").count()).toBe(0);
  answer(false);
  await page.getByLabel("Channel Name").fill("board");
  // The answer that was held back is the right to delete, and with false the button is left out
  // instead of being disabled.
  expect(await page.getByRole("button", { name: "Delete Channel" }).count()).toBe(0);
  // Closes in spite of the typed name. The draft goes with the dialog, so the saved name is back
  // when the settings are opened again.
  await key("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await openSettings(page);
  expect(await page.getByLabel("Channel Name").inputValue()).toBe("committee");
  await key("Escape");

  // When the settings can't be read at all, the words appear in the page and no dialog opens.
  core.refuses("roomSettings", "Network", "no answer");
  await openSettings(page);
  await page.getByText("The settings could not be read: no answer.").waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("without rights that can be read, all is there to read only", async () => {
  const core = account();
  const { page, press } = await open(core);
  // openSettings is not used here because the rights have to fail between the two clicks: the menu
  // is already open when the reply changes.
  await page.getByRole("button", { name: "committee", exact: true }).click({ button: "right" });
  await page.getByRole("menu").waitFor();
  core.refuses("roomCapabilities", "Network");
  await page.getByRole("menuitem", { name: "Edit Channel" }).click();
  await page.getByRole("dialog").waitFor();
  const isEditable = (name: string) => page.getByLabel(name).isEditable();
  expect([await isEditable("Channel Name"), await isEditable("Channel Topic")]).toEqual([false, false]);
  expect(await page.getByRole("button", { name: "Change Picture" }).isDisabled()).toBe(true);
  // Disabled, the box still tells the category, so a reader without rights can see where the
  // channel is.
  expect([await category(page).isDisabled(), await category(page).textContent()]).toEqual([true, "Together"]);
  await press("Invites");
  await page.getByRole("listitem", { name: "Yuki Tanaka" }).waitFor();
  // The pattern covers both ways to change the list, inviting and revoking, while the list itself
  // stays readable.
  expect(await page.getByRole("button", { name: /invite someone|Revoke/ }).count()).toBe(0);
});

test("a picture is shown before it is saved, and one beyond the homeserver's limit is refused unread", async () => {
  const core = account();
  const { page, press, until, dialog } = await open(core);
  // The settings of a space are reached from its heading. They share the dialog and the picture
  // controls, but have no category and no button to delete a channel, as the checks below show.
  await page.getByRole("heading", { name: "Rooftop Garden" }).getByRole("button").click();
  await page.getByRole("menuitem", { name: "Space Settings" }).click();
  await dialog.getByRole("navigation", { name: "ROOFTOP GARDEN" }).waitFor();
  expect(await page.getByRole("button", { name: "Delete Channel" }).count()).toBe(0);
  expect(await category(page).count()).toBe(0);
  const pick = async (name: string, buffer: Buffer) => {
    await press("Change Picture");
    // The wait for the file chooser has to begin before the press. Awaited one after the other,
    // the event could fire before anyone listens.
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), press("Upload Image")]);
    await chooser.setFiles({ name, mimeType: "image/png", buffer });
  };
  // With a limit of 10 bytes the file of 2048 is refused; both sizes are put in words, 2048 bytes
  // as 2.0 KB.
  core.answers("uploadLimit", 10);
  await pick("large.png", Buffer.alloc(2048));
  await until("large.png: the file is 2.0 KB and the server takes at most 10 B.");
  // The refused file must not get into the draft, so there is nothing to save.
  expect(await bar(page).count()).toBe(0);
  core.answers("uploadLimit", undefined);
  await pick("roof.png", Buffer.from("picture"));
  await until("New picture: roof.png");
  const remove = page.getByRole("button", { name: "Remove", exact: true });
  // Takes back the picture just chosen. As none was saved before, the draft is empty again and the
  // bar goes.
  await remove.press("Enter");
  await bar(page).waitFor({ state: "detached" });
  // Lets the page come to rest first, because the focus could still be lost by a later render.
  await settled(page);
  expect(await remove.evaluate((button) => button === document.activeElement), "the keyboard stays").toBe(true);
  await pick("roof.png", Buffer.from("picture"));
  core.answers("roomSettings", { ...CHANGED, isSpace: true, avatarUrl: "mxc://talvero.test/roof" });
  await press("Save Changes");
  // A change of the picture alone carries neither name nor topic, so the save can't overwrite
  // them.
  expect(await core.asked("updateRoomSettings")).toEqual([
    spaces.garden.spaceId,
    { picture: { kind: "Set", bytes: new Uint8Array(Buffer.from("picture")), mimeType: "image/png" } },
  ]);
  await bar(page).waitFor({ state: "detached" });
  // There is a saved picture now, so the button has something to take away although the draft is
  // empty.
  expect(await remove.isEnabled()).toBe(true);
});

test("a channel is deleted after a question, and a failure names its step", async () => {
  // The core's words contain the step that failed, JoinRule here, which the page turns into
  // "closing it failed" before the reason.
  const core = account().refuses("deleteChannel", "Forbidden", "DeleteChannelFailed: JoinRule: not allowed");
  const { page, press, until, dialog, audit } = await open(core, { dark: true });
  // The channel is opened as well as its settings, so that its list of messages can be seen to go
  // once it is deleted.
  await page.getByRole("button", { name: "committee", exact: true }).click();
  await page.getByRole("list", { name: "Messages in committee" }).waitFor();
  await openSettings(page);
  await press("Delete Channel");
  // A locator is looked up anew at each use, so this one serves for every time the question is
  // asked.
  const question = page.getByRole("dialog", { name: "Delete Channel" });
  await audit("the question", question);
  await question.getByRole("button", { name: "Cancel" }).click();
  await settled(page);
  expect(core.sent("deleteChannel")).toEqual([]);
  await press("Delete Channel");
  await question.getByRole("button", { name: "Delete Channel" }).click();
  await until("The channel was not deleted: closing it failed: not allowed.");
  // The question has closed and the settings have stayed, which leaves one dialog and a chance to
  // try again.
  expect(await dialog.count()).toBe(1);

  const deleting = core.holds("deleteChannel");
  await press("Delete Channel");
  await question.getByRole("button", { name: "Delete Channel" }).click();
  const { args, answer } = await deleting;
  expect(args).toEqual([roomId]);
  await until("Deleting the channel…");
  // While the deletion is under way a further press asks nothing, so it can't be requested twice.
  await press("Delete Channel");
  expect(await question.count()).toBe(0);
  // Whoever has gone on to another channel's settings keeps them.
  await page.keyboard.press("Escape");
  await openSettings(page, "welcome");
  await dialog.waitFor();
  answer(undefined);
  // The answer belongs to the channel whose settings were left: its messages go, but the settings
  // of the other one stay open.
  await page.getByRole("list", { name: "Messages in committee" }).waitFor({ state: "detached" });
  await page.getByRole("navigation", { name: "# WELCOME" }).waitFor();
});

test("the settings of a deleted channel close with it", async () => {
  const { page, press, dialog } = await open(account().answers("deleteChannel", undefined));
  await openSettings(page);
  await press("Delete Channel");
  const question = page.getByRole("dialog", { name: "Delete Channel" });
  await question.getByRole("button", { name: "Delete Channel" }).click();
  await dialog.waitFor({ state: "detached" });
});

test("a role is written and read once; what was accepted stays, whatever can't be read again", async () => {
  const core = account().answers("setActionRole", undefined);
  const { page, press, audit, dialog, until } = await open(core);
  await openSettings(page);
  await press("Permissions");
  await press("Advanced permissions");
  const role = (name: string) => page.getByRole("radiogroup", { name: "Pin Messages" }).getByRole("radio", { name });
  await role("Members").waitFor();
  await audit("permissions", dialog);
  // Only the reads that come after the change are to be counted, so those made so far are
  // subtracted further down.
  const reads = core.sent("roomPermissions").length;
  // Keeps the read that follows the write pending. The write itself is answered at once.
  const reading = core.holds("roomPermissions");
  await role("Moderators").focus();
  await page.keyboard.press("Enter");
  const { refuse } = await reading;
  // Until the fresh read is over the old role stays checked and the choices are locked, so no
  // second change can cross the first.
  expect([await role("Members").isChecked(), await role("Admins").isDisabled()]).toEqual([true, true]);
  // Polled because a style can take a moment to reach its final value.
  await expect.poll(() => role("Admins").evaluate((segment) => getComputedStyle(segment).opacity)).toBe("0.5");
  refuse("Network", "no answer");
  await until("The permissions could not be read again: no answer.");
  // The write was accepted, so the new role is shown even though the read that should confirm it
  // failed.
  expect([await role("Moderators").isChecked(), await role("Admins").isEnabled()]).toEqual([true, true]);
  // The choices were disabled in between, yet whoever changed the role by keyboard can go on from
  // the same segment.
  expect(await role("Moderators").evaluate((segment) => segment === document.activeElement)).toBe(true);
  // One write and one read after it: a failed read is not tried again by itself.
  expect([core.sent("setActionRole"), core.sent("roomPermissions").length - reads]).toEqual([
    [[roomId, "PinMessages", "Moderator"]],
    1,
  ]);
  // A refused write, unlike a failed read, leaves the role that was there before.
  core.refuses("setActionRole", "Forbidden", "not allowed");
  await role("Admins").click();
  await until("The permission was not changed: not allowed.");
  expect(await role("Moderators").isChecked()).toBe(true);
});

test("a role that is written after its page was left shows on the page opened since", async () => {
  const core = account();
  const { page, press } = await open(core);
  await openSettings(page);
  // Walks to the page each time it is called, so the second call gives the choices of a newly
  // opened page.
  const pins = async () => {
    await press("Permissions");
    await press("Advanced permissions");
    return page.getByRole("radiogroup", { name: "Pin Messages" }).getByRole("radio", { name: "Admins" });
  };
  const writing = core.holds("setActionRole");
  await (await pins()).click();
  const { answer } = await writing;
  await press("Overview");
  const admins = await pins();
  // The write has not been answered yet, and the new page shows what the core reads now, not what
  // was asked for on the page that was left.
  expect(await admins.isChecked()).toBe(false);
  // The new rights must be readable before the write is answered, because the open page learns of
  // them by reading again.
  core.answers("roomPermissions", [{ action: "PinMessages", needed: { role: "Admin" }, choices: [] }]);
  answer(undefined);
  await expect.poll(() => admins.isChecked()).toBe(true);
});

test("only a channel that anyone could join then is made public after a question", async () => {
  // The question depends on openTo: with "Anyone" the channel would be open to all as soon as it
  // is no longer private.
  const core = account().answers("roomPrivacy", {
    isPrivate: true,
    openTo: "Anyone",
    isListed: false,
    canChange: true,
  });
  const { page, press, audit } = await open(core);
  await openSettings(page);
  await press("Permissions");
  const toggle = page.getByRole("switch", { name: "Private Channel" });
  await toggle.click();
  const question = page.getByRole("dialog", { name: "Make Channel Public" });
  await audit("a public channel?", question);
  await question.getByRole("button", { name: "Cancel" }).click();
  // Cancelling leaves the switch as it was, so the next click starts from a private channel again.
  expect(await toggle.isChecked()).toBe(true);
  await toggle.click();
  const writing = core.holds("setRoomPrivate");
  await question.getByRole("button", { name: "Make Public" }).click();
  const { args, refuse } = await writing;
  // While the request is pending the switch already shows the wanted state and is locked. The
  // false in the arguments stands for "not private".
  expect([args, await toggle.isChecked(), await toggle.isDisabled()]).toEqual([[roomId, false], false, true]);
  refuse("Forbidden");
  await page.getByText("The channel's privacy was not changed: refused by the test.").waitFor();
  // The refusal takes the switch back to what holds in the room.
  expect(await toggle.isChecked()).toBe(true);
});

test("an older answer brings back no invitation that was revoked", async () => {
  const core = account()
    .answers("revokeInvitation", undefined)
    .answers("invitedMembers", [{ person: people.yuki }, { person: people.lea }]);
  const { page, press, key, audit, dialog } = await open(core);
  await openSettings(page);
  await press("Invites");
  const person = (name: string) => page.getByRole("listitem", { name });
  await audit("invited people", dialog);
  await press("invite someone");
  // The dialog for inviting lies over the settings, so there are two; Escape then closes the upper
  // one only.
  await expect.poll(() => dialog.count()).toBe(2);
  await key("Escape");
  await expect.poll(() => dialog.count()).toBe(1);
  /** The list is read as the request goes out, and again after its answer. */
  const revoke = async (name: string) => {
    // Two holds under one name catch two requests in turn. The first read is never answered; the
    // second is the one that tells the list after the revocation.
    const readings = [core.holds("invitedMembers"), core.holds("invitedMembers")] as const;
    await person(name).getByRole("button", { name: "Revoke" }).click();
    await page.getByRole("dialog", { name: "Revoke Invite" }).getByRole("button", { name: "Revoke" }).click();
    // Returned from an async function, this promise is waited for, so revoke ends only when the
    // second read has been asked for.
    return readings[1];
  };
  const first = await revoke("Yuki Tanaka");
  const second = await revoke("Léa Fontaine");
  // The answers come in the wrong order on purpose: the later revocation hears first that nobody
  // is left.
  second.answer([]);
  await page.getByText("No one is invited and waiting to join.").waitFor();
  // This list was asked for before the second person was revoked and is out of date when it
  // arrives.
  first.answer([{ person: people.lea }]);
  const reading = core.holds("bannedMembers");
  await press("Bans");
  await page.getByText("Loading the list…").waitFor();
  (await reading).refuse("Network", "no answer");
  await page.getByText("The list could not be read: no answer.").waitFor();
  // Leaving the page and coming back reads the banned people afresh. The hold was good for one
  // request, so the usual answer comes this time.
  await press("Invites");
  await press("Bans");
  await person("Rolf Adler").getByText("Banned by Tomasz Zieliński: Sold our tomatoes").waitFor();
  // The unban is accepted and the read after it fails, so the page says that the list could not be
  // read.
  core.refuses("bannedMembers", "Network", "no answer").answers("unban", undefined);
  await press("Unban");
  await page.getByRole("dialog", { name: "Unban 'Rolf Adler'" }).getByRole("button", { name: "Unban" }).click();
  await page.getByText("The list could not be read: no answer.").waitFor();
  core.answers("bannedMembers", []);
  // A connection that comes back makes the page read the list again, which is what removes the
  // message without a click.
  reconnect(core);
  await page.getByText("The list could not be read").waitFor({ state: "detached" });
});

test("an invitation that is revoked after its page was left is gone from the page opened since", async () => {
  const core = account().answers("invitedMembers", [{ person: people.yuki }]);
  const { page, press } = await open(core);
  await openSettings(page);
  await press("Invites");
  // Works without naming a person only because the list has a single invitation and so a single
  // button.
  await press("Revoke");
  // This press opened the question; the request goes out when the question is confirmed, so the
  // hold is still in time.
  const revoking = core.holds("revokeInvitation");
  await page.getByRole("dialog", { name: "Revoke Invite" }).getByRole("button", { name: "Revoke" }).click();
  const { answer } = await revoking;
  await press("Bans");
  await press("Invites");
  // The revocation is pending and the list still holds the person, so the entry has to be there
  // before it can be seen to go.
  await page.getByRole("listitem", { name: "Yuki Tanaka" }).waitFor();
  core.answers("invitedMembers", []);
  answer(undefined);
  await page.getByText("No one is invited and waiting to join.").waitFor();
});

test("whoever is invited from the page of invited people is on it", async () => {
  const core = account()
    .answers("invitedMembers", [])
    .answers("inviteCandidates", [{ kind: "Person", ...people.lea }])
    .answers("invite", undefined);
  const { page, press, dialog, key } = await open(core);
  await openSettings(page);
  await press("Invites");
  await page.getByText("No one is invited and waiting to join.").waitFor();
  await press("invite someone");
  await dialog.getByRole("listitem", { name: "Léa Fontaine" }).waitFor();
  // Set before the invitation is sent, so the read that follows it finds the new person.
  core.answers("invitedMembers", [{ person: people.lea }]);
  await press("Invite");
  await page.getByRole("button", { name: "Sent" }).waitFor();
  await key("Escape");
  await page.getByRole("listitem", { name: "Léa Fontaine" }).getByRole("button", { name: "Revoke" }).waitFor();
});

test("the settings of a channel close once the reader is not in it any more", async () => {
  const core = account();
  const { page } = await open(core);
  await openSettings(page);
  // An unsaved topic keeps the settings open when a notification is clicked, but not when the
  // channel itself is gone for the reader.
  await page.getByLabel("Channel Topic").fill("half a sen");
  // The rights are refused before the new tree is fed in, so whatever the tree sets off already
  // finds the channel out of reach.
  core
    .refuses("roomCapabilities", "NotFound")
    .feeds("spaceTree", { ...gardenTree, categories: [] }, spaces.garden.spaceId);
  await page.getByRole("dialog", { name: "Channel Settings" }).waitFor({ state: "detached" });
});
