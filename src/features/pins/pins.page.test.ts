/*
 * Drives the pinned messages in a browser page against a scripted core. The tests press keys and
 * buttons, read which requests reached the core, and feed its streams by hand. A request therefore
 * changes nothing in the followed data by itself: the new state appears only once the test feeds
 * it. All but the last test start from the same story, a room with two pins that are still unseen.
 */
import { expect, test } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { textBlock, textRun } from "../../testing/messages.ts";
import { message } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { conversations, everyRight, livelyAccount, people, rooms } from "../../testing/stories.ts";
import { focusedName, leadsTo, settled } from "../../testing/test-browser.ts";

const open = auditedPages();

/**
 * Half of the text is a spoiler, which the unpin question later has to reveal.
 */
const rota = message(people.jonas, "The watering rota", {
  rich: [textBlock(["The watering rota ", textRun("is on the shed", { spoiler: true })])],
});
const rules = message(people.priya, "The house rules", {
  media: { kind: "File", filename: "rules.pdf" },
});
/**
 * The empty array drops a message that has no event id, which also narrows the type to ids that
 * exist.
 */
const pinnedIds = [rota, rules].flatMap(({ eventId }) => eventId ?? []);

/**
 * Built anew for each test, since the tests go on to feed it and to change its answers.
 */
const pinned = (): ScriptedCore =>
  livelyAccount()
    .starts("roomPins", { pinned: pinnedIds, unseen: true })
    .starts("pinned", { messages: [rota, rules], loading: 0, failed: 0 })
    .starts("timeline", [{ kind: "Reset", values: [rota, rules] }])
    .answers("seePins", undefined)
    .answers("unpinMessage", undefined);

test("the dot tells of unseen pins until the card is opened, also of those that come while it is open", async () => {
  const core = pinned();
  const { page, button, dialog, key, audit } = await open(core);
  const dot = button("Pinned Messages").locator("[data-unseen-dot]");
  await dot.waitFor();
  await settled(page);
  // Checked only after the page has settled, so that a request sent by the mere drawing of the dot
  // would be caught.
  expect(core.sent("seePins")).toEqual([]);
  await key("Control+p");
  await dialog.getByText("The watering rota").waitFor();
  await dialog.getByText("rules.pdf").waitFor();
  await audit("the pinned messages", dialog);
  await core.asked("seePins");
  // The dot goes with the record that comes from the core, not with the request that the card has
  // sent.
  core.feeds("roomPins", { pinned: pinnedIds, unseen: false });
  await dot.waitFor({ state: "detached" });
  // The new id has to come first: the open card reports again when the first pinned id changes,
  // and the unseen flag alone would not make it do so.
  core.feeds("roomPins", { pinned: ["$newer", ...pinnedIds], unseen: true });
  await core.asked("seePins", 2);
  expect(core.sent("seePins")).toEqual(Array(2).fill([rooms.seedlings.roomId]));

  await key("Control+p");
  expect(await dialog.count()).toBe(0);
  await key("Control+p");
  await dialog.waitFor();
  await key("Escape");
  expect(await dialog.count()).toBe(0);
  // The list is followed only while the card is mounted. Polling allows for a cleanup that runs a
  // little after the card has gone.
  await expect.poll(() => core.follows("pinned")).toEqual([]);
  await page.getByRole("list", { name: "Messages in seedlings" }).waitFor();
});

test("Tab leads out of the card to where its button stands", async () => {
  const { page, dialog, key } = await open(pinned());
  await page.getByRole("list", { name: "Messages in seedlings" }).waitFor();
  await key("Control+p");
  await dialog.getByText("The watering rota").waitFor();
  await key("Tab");
  // How many stops the card has is left open; Tab is repeated until the focus is no longer inside.
  while (await dialog.locator(":focus").count()) await key("Tab");
  expect(await focusedName(page)).toBe("Files");
  // Leaving by Tab does not close the card, so the first press closes it and the second opens it
  // afresh.
  await key("Control+p");
  await key("Control+p");
  await dialog.getByText("The watering rota").waitFor();
  await key("Shift+Tab");
  expect(await focusedName(page)).toBe("Pinned Messages");
});

test("a pinned message leads to its place in the room, also from under a panel", async () => {
  const core = pinned().answers("openRoomFiles", undefined).answers("closeRoomFiles", undefined);
  const { page, press, dialog } = await open(core, LEAST_SIZE);
  await press("Files");
  // At the least window size the Files panel hides the timeline, which is the situation this test
  // needs before it jumps.
  await page.getByText("The watering rota").waitFor({ state: "hidden" });
  await press("Pinned Messages");
  const jump = dialog.getByRole("listitem").filter({ hasText: "house rules" }).getByRole("button", { name: "Jump" });
  await leadsTo(page, "The house rules", () => jump.click());
  expect(await dialog.count()).toBe(0);
  // The panel has to go along with the card, or the message would be reached but stay covered.
  expect(await page.getByRole("region", { name: "Files" }).count()).toBe(0);
});

test("unpinning asks once the card has closed, and with Shift goes through without either", async () => {
  const core = pinned();
  const { page, press, dialog } = await open(core);
  // A locator is resolved at each use, so this means whichever tile is first at that moment: the
  // rota now, the house rules once the rota has gone.
  const unpin = page.getByRole("dialog", { name: "Pinned Messages" }).getByRole("button", { name: "Unpin" }).first();
  await press("Pinned Messages");
  // Enter on a focused button makes a click that carries the Shift key, so this tests the
  // keyboard's way to the same handler.
  await unpin.press("Shift+Enter");
  expect(await core.asked("unpinMessage")).toEqual([rooms.seedlings.roomId, rota.eventId]);
  core.feeds("pinned", { messages: [rules], loading: 0, failed: 0 });
  await dialog.getByText("The watering rota").waitFor({ state: "detached" });
  // The button that had the focus went with its tile. The locator now finds the one of the house
  // rules, which must have taken the focus over.
  expect(await unpin.evaluate((one) => one === document.activeElement), "the keyboard goes on in the card").toBe(true);
  // Brings the rota back to the top, so that the plain click below asks about it.
  core.feeds("pinned", { messages: [rota, rules], loading: 0, failed: 0 });
  await dialog.getByText("The watering rota").waitFor();
  await unpin.click();
  const question = page.getByRole("dialog", { name: "Unpin Message" });
  await question.getByText("The watering rota").waitFor();
  await question.getByRole("button", { name: "Spoiler" }).click();
  await question.getByText("is on the shed").waitFor();
  // One dialog is left, the question, which shows that the pinned card has closed.
  expect(await dialog.count()).toBe(1);
  // Replaces the story's answer before the question is confirmed, so that the refusal's reason
  // turns up in the line below.
  core.refuses("unpinMessage", "Forbidden", "you may not");
  await question.getByRole("button", { name: "Remove it please!" }).click();
  await page.getByText("The message could not be unpinned: you may not.").waitFor();
});

test("a card that is as high as the window hangs from the header's line, and goes with a window that gets lower", async () => {
  // Enough messages to be higher than the window, so that the window and not the content limits
  // the card.
  const messages = Array.from({ length: 30 }, (_, index) => message(people.jonas, `Notice ${index}`));
  const { page, press, dialog } = await open(pinned().starts("pinned", { messages, loading: 0, failed: 0 }));
  await press("Pinned Messages");
  await dialog.getByText("Notice 1", { exact: true }).waitFor();
  const header = page.locator("header").filter({ has: page.getByRole("button", { name: "Pinned Messages" }) });
  const foot = await header.evaluate((bar) => bar.getBoundingClientRect().bottom);
  const ends = () => dialog.evaluate((card) => [card.getBoundingClientRect().top, card.getBoundingClientRect().bottom]);
  // The card overlaps the header's lower edge by one pixel and keeps 11 free below: it ends at 789
  // in a window 800 high, and at 489 after the change to 500.
  await expect.poll(ends).toEqual([foot - 1, 800 - 11]);
  await page.setViewportSize({ width: 1280, height: 500 });
  await expect.poll(ends).toEqual([foot - 1, 500 - 11]);
});

test("whoever may not change the pins can only read them", async () => {
  // Every other right stays, so a missing button can only be due to this one.
  const { press, dialog } = await open(pinned().answers("roomCapabilities", { ...everyRight, canPin: false }));
  await press("Pinned Messages");
  // Waits for a drawn tile first; a card that is still waiting would have no Unpin button either.
  await dialog.getByRole("button", { name: "Jump" }).first().waitFor();
  expect(await dialog.getByRole("button", { name: "Unpin" }).count()).toBe(0);
});

test("the card says what it waits for, what it could not load, and that there is nothing", async () => {
  // No pinned list is started here, which keeps the card waiting until the first feed.
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas }).answers("seePins", undefined);
  const { press, dialog, until, audit } = await open(core);
  // Statuses are read before alerts, so the loading line comes first in the result wherever it
  // stands in the card.
  const lines = async () => [
    ...(await dialog.getByRole("status").allTextContents()),
    ...(await dialog.getByRole("alert").allTextContents()),
  ];
  await press("Pinned Messages");
  await until("Loading pinned messages…");
  core.feeds("pinned", { messages: [rota], loading: 1, failed: 1 });
  await until("The watering rota");
  expect(await lines()).toEqual(["Loading pinned messages…", "A pinned message could not be loaded."]);
  core.feeds("pinned", { messages: [], loading: 0, failed: 2 });
  await expect.poll(lines).toEqual(["2 pinned messages could not be loaded."]);
  core.feeds("pinned", { messages: [], loading: 0, failed: 0 });
  await until("This direct message doesn't have any pinned messages... yet.");
  // The sentence about an empty room is plain text, neither a status nor an alert.
  expect(await lines()).toEqual([]);
  await audit("the card without pins", dialog);
  // An end with an error replaces even a list that has already come.
  core.ends("pinned", { kind: "Failed", message: "gone" });
  await until("The pinned messages could not be loaded.");
});
