/*
 * Drives the moderator's view in a real page against a core whose answers each test sets, holds
 * back or refuses. The tests open the view from a message's context menu, then check what it
 * shows, where the focus goes and which requests reach the core. Answers are often changed in the
 * middle of a test, just before the step that makes the view read again.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { PersonPermissions } from "../../shared/core-port/people.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";
import { focusedName } from "../../testing/test-browser.ts";

const open = auditedPages();
const { roomId } = rooms.seedlings;
const { lea, jonas } = people;

/**
 * Of these three permissions the view counts just KickMembers as beyond other members, so one chip
 * shows beside "All (3)".
 */
const moderator: PersonPermissions = {
  role: { role: "Moderator" },
  choices: [
    { role: "Member", lowers: true },
    { role: "Moderator", lowers: false },
  ],
  allowed: ["KickMembers", "SendMessages", "AddReactions"],
};

const view = (page: Page) => page.getByRole("complementary", { name: "Mod View" });
/**
 * Reads the text of the items in one named list inside the view, so lists elsewhere on the page
 * don't count.
 */
const chips = (page: Page, label: string) =>
  view(page).getByRole("list", { name: label }).getByRole("listitem").allTextContents();

/**
 * A person can have several messages in the list; the last one's button is taken, and a right
 * click on it opens the menu.
 */
async function chooseFor(page: Page, name: string, entry: string): Promise<void> {
  await page
    .getByRole("list", { name: /^Messages in/ })
    .getByRole("button", { name, exact: true })
    .last()
    .click({ button: "right" });
  await page.getByRole("menuitem", { name: entry }).click();
}

/**
 * The region named after the person is their card, so waiting for it also tells when the view has
 * moved on to somebody else.
 */
async function openModView(page: Page, name: string): Promise<void> {
  await chooseFor(page, name, "Open in Mod View");
  await view(page).getByRole("region", { name }).waitFor();
}

test("a moderator sees what a member may do beyond the others, and how they came to the room", async () => {
  const core = livelyAccount().answers("personPermissions", moderator);
  const { page, press, audit } = await open(core);
  await openModView(page, "Léa Fontaine");
  await view(page).getByText("Invited by").waitFor();
  expect(await chips(page, "Mod Permissions")).toEqual(["Kick Members"]);
  expect(await chips(page, "Account")).toEqual(["Join Date5 Mar 2025", "Join MethodInvited byTZTomasz Zieliński"]);
  await audit("a moderator's view", view(page));

  // Focus and Enter stand in for a click, because the next page must take over the focus of a
  // button that goes away.
  await page.getByRole("button", { name: "All (3)" }).focus();
  await page.keyboard.press("Enter");
  expect(await chips(page, "All Permissions")).toEqual(["Kick Members", "Send Messages", "Add Reactions"]);
  expect(await page.getByRole("button", { name: "Back" }).evaluate((one) => one === document.activeElement)).toBe(true);
  await audit("all that a member may do", view(page));
  // Holding the answer back leaves time to see that the three old chips stay during the reading,
  // and that the full page isn't left.
  const rereading = core.holds("personPermissions");
  await press("Refresh");
  const { answer } = await rereading;
  expect(await chips(page, "All Permissions")).toHaveLength(3);
  answer({ ...moderator, allowed: ["SendMessages"] });
  await expect.poll(() => chips(page, "All Permissions")).toEqual(["Send Messages"]);

  // The view was left on the full page. That the "All (3)" button is there again shows that a new
  // person starts on the first page.
  await openModView(page, "Jonas Weber");
  await page.getByRole("button", { name: "All (3)" }).waitFor();
  await press("Kofi Mensah");
  // Opened by key, the view must take the focus itself, and its first button is Close.
  await page.getByRole("dialog").getByRole("button", { name: "Mod View" }).press("Enter");
  await view(page).getByRole("region", { name: "Kofi Mensah" }).waitFor();
  expect(await focusedName(page), "the keyboard goes on in the view").toBe("Close");
});

test("a kick is asked for, and Escape closes first the question, then the view", async () => {
  const core = livelyAccount().answers("kick", undefined);
  const { page, press, key } = await open(core);
  await openModView(page, "Léa Fontaine");
  await press("Kick");
  const question = page.getByRole("dialog", { name: "Kick 'Léa Fontaine'" });
  await question.waitFor();
  await key("Escape");
  await question.waitFor({ state: "detached" });
  await press("Kick");
  // Set before the question is confirmed, so the rights read after the kick are already the new
  // ones.
  core.answers("personRights", { canKick: false, canBan: true, outranks: true, moderates: true });
  await question.getByRole("button", { name: "Kick" }).click();
  expect(await core.asked("kick")).toEqual([roomId, lea.userId, undefined]);

  const kick = page.getByRole("button", { name: "Kick" });
  await expect.poll(() => kick.getAttribute("aria-disabled")).toBe("true");
  await kick.press("Enter");
  await kick.hover();
  await page.getByRole("tooltip").getByText("They are not in this room.").waitFor();
  // Enter on the disabled button did nothing more: one kick was sent in all, and no question is
  // open.
  expect([core.sent("kick").length, await question.count()]).toEqual([1, 0]);
  await key("Escape");
  await view(page).waitFor({ state: "detached" });
  // The Escape that closes the view must not also mark anything as read.
  expect(core.sent("markRead")).toEqual([]);
});

test("whoever stands as high as the reader can be written to, but neither kicked nor banned", async () => {
  // The core would allow both actions here, yet outranks is false, and that alone has to disable
  // them.
  const core = livelyAccount()
    .answers("personRights", { canKick: true, canBan: true, outranks: false, moderates: true })
    .refuses("memberAccount", "Network")
    .refuses("openDirectMessage", "Network", "no answer");
  const { page, press, until } = await open(core);
  await openModView(page, "Jonas Weber");
  const isDisabled = (name: string) => page.getByRole("button", { name, exact: true }).getAttribute("aria-disabled");
  expect([await isDisabled("Kick"), await isDisabled("Ban"), await isDisabled("Message")]).toEqual([
    "true",
    "true",
    "false",
  ]);
  // The refused account leaves no rows, so its section with the list is missing instead of showing
  // an error.
  expect(await view(page).getByRole("list").count()).toBe(0);
  await press("Message");
  await until("The conversation could not be opened: no answer.");
  expect(await core.asked("openDirectMessage")).toEqual([jonas.userId]);
});

test("what is done about the member elsewhere shows in the view", async () => {
  const core = livelyAccount().answers("kick", undefined);
  const { page, button, dialog } = await open(core);
  await openModView(page, "Léa Fontaine");
  // Unread rights disable the button too, so the test waits for it to be enabled first; otherwise
  // the last check could pass before the kick had any effect.
  await expect.poll(() => button("Kick").getAttribute("aria-disabled")).toBe("false");
  await chooseFor(page, "Léa Fontaine", "Kick Léa Fontaine");
  core.answers("personRights", { canKick: false, canBan: true, outranks: true, moderates: true });
  await dialog.getByRole("button", { name: "Kick" }).click();
  await expect.poll(() => button("Kick").getAttribute("aria-disabled")).toBe("true");
});
