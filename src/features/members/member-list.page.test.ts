/*
 * Drives the member list in a real page against a scripted core, whose feeds and answers stand in
 * for a homeserver. The tests cover what rows show, how the keyboard moves through them, whose
 * presence is followed, and that long lists are drawn in part. Several checks poll or wait,
 * because a fed change reaches the page a little later.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { auditedPages } from "../../testing/audited-page.ts";
import { member } from "../../testing/records.ts";
import { conversations, everyRight, livelyAccount, people } from "../../testing/stories.ts";

const open = auditedPages();
const { jonas, mara } = people;

const members = (page: Page) => page.getByRole("complementary", { name: "Members" });
/**
 * Rows carry the member's name as their label, so this tells which member has the focus.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));

test("the list says who is there and what they do, and leads to their cards and menus", async () => {
  const core = livelyAccount();
  const { page, key, menu, audit } = await open(core);
  const list = members(page);
  const row = list.getByRole("button", { name: "Jonas Weber" });
  await row.waitFor();
  expect(await list.getByRole("heading").allTextContents()).toEqual(["Admins – 1", "Moderators – 1", "Members – 4"]);
  // An emoji without text is still a status that the row has to show.
  core.feeds("presence", { userId: jonas.userId, state: "Idle", customStatus: { emoji: "🌱", text: "" } });
  core.feeds("presence", { userId: people.lea.userId, state: "Unknown" });
  await row.getByText("🌱").waitFor();
  const dots = list.locator("[data-presence]");
  const shown = () => dots.evaluateAll((all) => all.map((dot) => dot.getAttribute("data-presence")));
  // Just two of the six members have a dot; Lea, fed as "Unknown", has none.
  expect(await shown()).toEqual(["Online", "Idle"]);
  // The reader is Mara, whose dot follows her own status and not the presence feed. Being
  // invisible, she is drawn as "Offline" in her own list.
  core.feeds("ownStatus", {
    ...{ supported: true, choice: "Invisible", effective: "Invisible", panelDot: "Invisible" },
    ...{ panelLine: { kind: "UserId" }, canSetCustomStatus: true },
  });
  await expect.poll(shown).toEqual(["Offline", "Idle"]);
  await audit("the member list", list);

  // The keys cross the group borders: Tomasz, Mara and Jonas stand in three different groups. Down
  // on the last member stays there and does not wrap round.
  await list.getByRole("button", { name: "Tomasz Zieliński" }).focus();
  for (const [pressed, name] of [
    ["ArrowDown", "Mara Lind"],
    ["ArrowDown", "Jonas Weber"],
    ["End", "Priya Nair"],
    ["ArrowDown", "Priya Nair"],
    ["Home", "Tomasz Zieliński"],
  ] as const) {
    await key(pressed);
    expect(await focused(page)).toBe(name);
  }
  // Home left the focus on Tomasz, so two steps down lead back to Jonas.
  await key("ArrowDown");
  await key("ArrowDown");
  await key("Shift+F10");
  await menu.waitFor();
  const [menuBox, rowBox] = [await menu.boundingBox(), await row.boundingBox()];
  // Opened by keyboard, the menu has no pointer to stand at, so its top must meet the lower edge
  // of the row, give or take 2 pixels.
  expect(Math.abs((menuBox?.y ?? 0) - (rowBox?.y ?? 0) - (rowBox?.height ?? 0))).toBeLessThan(2);
  await key("Escape");
  expect(await focused(page)).toBe("Jonas Weber");
  await key("Enter");
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();
});

test("the list follows the presence of its members until it goes", async () => {
  const core = livelyAccount();
  const { page, button } = await open(core);
  // The inner brackets keep each call's list as one entry, since `flatMap` would otherwise melt
  // the ids of several calls together.
  const scopes = () => core.sent("watchPresence").flatMap(([scope, whom]) => (scope === "MemberList" ? [whom] : []));
  await members(page).getByRole("button", { name: "Jonas Weber" }).waitFor();
  // Six members less the reader, who is left out of the scope.
  await expect.poll(() => scopes().at(-1)?.length).toBe(5);
  expect(scopes().at(-1)).not.toContain(mara.userId);
  await button("Member list").click();
  // Closing the list names an empty scope, which ends the following, and the members are no longer
  // followed either.
  await expect.poll(() => scopes().at(-1)).toEqual([]);
  expect(core.follows("members")).toEqual([]);
});

test("whoever kicks somebody by keyboard goes on where they stood in the list", async () => {
  const many = Array.from({ length: 40 }, (_, index) => member(`Person ${index}`));
  const listOf = (members: typeof many) => ({ isDirect: false, groups: [{ role: "Member" as const, members }] });
  // The list must exceed what fits the view, so that focus and drawing are tested together.
  const core = livelyAccount().starts("members", listOf(many)).answers("kick", undefined);
  const { page, key, choose, dialog } = await open(core);
  await members(page).getByRole("button", { name: "Person 0", exact: true }).focus();
  for (const _ of Array(20)) await key("ArrowDown");
  await key("Shift+F10");
  await choose("Kick Person 20");
  // Holds back the answer to the kick, so that the list can lose the member while the dialogue is
  // still waiting.
  const kicking = core.holds("kick");
  await dialog.getByRole("button", { name: "Kick", exact: true }).press("Enter");
  // `toSpliced` copies, so `many` keeps its 40 people while the fed list goes from Person 19
  // straight to Person 21.
  core.feeds("members", listOf(many.toSpliced(20, 1)));
  (await kicking).answer(undefined);
  await members(page).getByRole("button", { name: "Person 20", exact: true }).waitFor({ state: "detached" });
  // Person 21 has moved up to place 20, where the kicked member stood. The next arrow key shows
  // that the list's own stop moved along with the focus.
  await expect.poll(() => focused(page)).toBe("Person 21");
  await key("ArrowDown");
  expect(await focused(page)).toBe("Person 22");
});

test("of thousands of members those near the view are drawn, and the keyboard reaches them all", async () => {
  const many = Array.from({ length: 5000 }, (_, index) => member(`Person ${index}`));
  const groups = [{ role: "Member", members: many }] as const;
  const { page, key } = await open(livelyAccount().starts("members", { isDirect: false, groups }));
  const rows = members(page).getByRole("listitem");
  const first = members(page).getByRole("button", { name: "Person 0", exact: true });
  await first.waitFor();
  // The bound leaves room for rows drawn beyond the view but is far below 5000.
  expect(await rows.count()).toBeLessThan(60);
  await first.focus();
  // The last row is not drawn yet when the key is pressed; it has to be drawn before it can take
  // the focus.
  await key("End");
  expect(await focused(page)).toBe("Person 4999");
  await key("ArrowUp");
  expect(await focused(page)).toBe("Person 4998");
  const scroller = members(page).locator("[data-bar]");
  // Heading and members make 5001 equal rows, so half the height lies close to Person 2500.
  await scroller.evaluate((area) => area.scrollTo(0, area.scrollHeight / 2));
  await members(page).getByRole("button", { name: "Person 2500", exact: true }).waitFor();
  // The focused row stays drawn although it is far out of view; removing it would drop the focus.
  expect(await focused(page)).toBe("Person 4998");
  expect(await rows.count()).toBeLessThan(60);
});

test("a group conversation's list ends with the way to invite, where the reader may", async () => {
  const { roomId } = conversations.hike;
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.hike })
    .starts("members", { isDirect: true, groups: [{ role: "Member", members: [member("Jonas Weber")] }] })
    .answers("roomCapabilities", (room) => ({ ...everyRight, canInvite: room === roomId }))
    .answers("peopleToAdd", []);
  const { page, button } = await open(core);
  await button("Invite to Group DM").click();
  await page.getByRole("dialog", { name: "Invite to Group DM" }).waitFor();
  await page.keyboard.press("Escape");
  core.answers("roomCapabilities", { ...everyRight, canInvite: false });
  // The first click closes the list and the second opens it again, now with the right withdrawn.
  await button("Member list").click();
  await button("Member list").click();
  // Waiting for a row makes sure that the list is back, as a closed list would have no button
  // either.
  await members(page).getByRole("button", { name: "Jonas Weber" }).waitFor();
  expect(await button("Invite to Group DM").count()).toBe(0);
});
