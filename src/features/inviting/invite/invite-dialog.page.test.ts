/*
 * Drives the invite dialogue in a real page against a played core: each test prepares the core's
 * answers, opens the dialogue from a space, and then checks both what the page shows and what the
 * core was asked. The helpers find everything by role and accessible name, so labels are part of
 * what is tested. Where a test needs a state between question and answer, it holds the call before
 * the press that causes it and settles it later. Answers given to the core after the page is open
 * apply to the searches that follow.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../../testing/built-page.ts";
import { person } from "../../../testing/records.ts";
import { conversations, livelyAccount, people, rooms } from "../../../testing/stories.ts";

const openPage = builtPages();

/**
 * The kind decides the call that a press makes: a person is invited by user ID, a group
 * conversation gets the room's link as a message. Two people and one group therefore cover both
 * ways in one list.
 */
const { roomId, displayName, avatarIndex, initials } = conversations.hike;
const hike = { kind: "GroupDirectMessage" as const, roomId, displayName, avatarIndex, initials };
const candidates = [...[people.jonas, people.lea].map((one) => ({ kind: "Person" as const, ...one })), hike];
const link = "https://matrix.to/#/%23garden%3Atalvero.test";
/**
 * Each test gets a fresh core in which every call succeeds. Tests override single answers by
 * chaining, as with an empty candidate list or a refused invitation.
 */
const account = () =>
  livelyAccount()
    .answers("inviteCandidates", candidates)
    .answers("inviteLink", { address: link, isOpen: true })
    .answers("searchPeople", [people.lea, person("Leander Holm")])
    .answers("invite", undefined)
    .answers("sendRoomLink", undefined);

const dialog = (page: Page) => page.getByRole("dialog");
/**
 * The exact name keeps one row from matching another whose name merely contains it.
 */
const row = (page: Page, name: string) => dialog(page).getByRole("listitem", { name, exact: true });
const words = (page: Page) => dialog(page).getByRole("textbox", { name: "Search for friends" });
const inviteToSpace = (page: Page) => page.getByRole("button", { name: "Invite People" }).first().click();

test("people are invited and groups get the link, each row on its own, and what was sent stays sent", async () => {
  const core = account();
  // The holds are taken in the order of the presses below: the first catches Jonas's invitation,
  // the second Léa's. Both rows are thus in flight together and can be settled in the opposite
  // order.
  const [toJonas, toLea] = [core.holds("invite"), core.holds("invite")];
  const page = await openPage(core);
  await inviteToSpace(page);
  await dialog(page).getByText("Recipients will land in #welcome").waitFor();
  for (const name of ["Jonas Weber", "Léa Fontaine", "Weekend hike"]) {
    await row(page, name).getByRole("button", { name: "Invite" }).click();
  }
  // The pressed button must still have the focus after its label changed, or keyboard users would
  // lose their place in the list.
  await row(page, "Weekend hike").getByRole("button", { name: "Sent" }).and(page.locator(":focus")).waitFor();
  expect(core.sent("sendRoomLink")).toEqual([[hike.roomId, rooms.welcome.roomId]]);
  // Léa is refused while Jonas is still waiting, which shows that one row's outcome leaves the
  // other's status alone.
  (await toLea).refuse("Forbidden");
  await page
    .getByText("Léa Fontaine could not be invited. The homeserver refused the invitation: refused by the test.")
    .waitFor();
  expect(await row(page, "Léa Fontaine").getByRole("button", { name: "Invite" }).isEnabled()).toBe(true);
  // The button carries aria-disabled instead of the native attribute; Playwright counts that as
  // disabled too.
  expect(await row(page, "Jonas Weber").getByRole("button", { name: "Sending…" }).isDisabled()).toBe(true);
  (await toJonas).answer(undefined);
  await row(page, "Jonas Weber").getByRole("button", { name: "Sent" }).waitFor();

  await words(page).fill("lea");
  await row(page, "Leander Holm").waitFor();
  // Léa is both an offered candidate and in the search's answer but takes one row; with Leander
  // Holm that makes two.
  expect(await dialog(page).getByRole("listitem").count()).toBe(2);
  // Emptying the words brings the offered rows back, and the status kept by the dialogue must come
  // back with them.
  await words(page).fill("");
  expect(await row(page, "Jonas Weber").getByRole("button", { name: "Sent" }).isDisabled()).toBe(true);
  // One call for each person, in the order pressed. The group is missing here because it went
  // through sendRoomLink, and the refused invitation was not repeated by itself.
  expect(core.sent("invite")).toEqual([
    [rooms.welcome.roomId, people.jonas.userId],
    [rooms.welcome.roomId, people.lea.userId],
  ]);
});

test("whoever was found and invited stays in their row as sent, and is found again though the core leaves them out", async () => {
  const core = account().answers("searchPeople", [person("Leander Holm"), person("Leandra Weiss")]);
  const page = await openPage(core);
  await inviteToSpace(page);
  await words(page).fill("lean");
  await row(page, "Leander Holm").getByRole("button", { name: "Invite" }).click();
  await row(page, "Leander Holm").getByRole("button", { name: "Sent" }).and(page.locator(":focus")).waitFor();
  const names = () =>
    dialog(page)
      .getByRole("listitem")
      .evaluateAll((rows) => rows.map((one) => one.ariaLabel));
  // The invited person is now known from two sources, the search and the dialogue's own memory,
  // yet stays first and is listed once.
  expect(await names()).toEqual(["Leander Holm", "Leandra Weiss"]);
  // From here the search finds nobody, so a row for "leander" can come only from what the dialogue
  // remembers.
  core.answers("searchPeople", []);
  await words(page).fill("leander");
  await expect.poll(names).toEqual(["Leander Holm"]);
  await row(page, "Leander Holm").getByRole("button", { name: "Sent" }).waitFor();
});

test("the link is copied once it is read, and the reader is told when it can't be", async () => {
  const core = account();
  const reading = core.holds("inviteLink");
  const page = await openPage(core);
  await inviteToSpace(page);
  const { answer } = await reading;
  const copy = dialog(page).getByRole("button", { name: "Copy", exact: true });
  // Pressed while the address is still unread: this must neither copy nor report anything, and the
  // same button has to work afterwards.
  await copy.click();
  answer({ address: link, isOpen: true });
  // The field is empty until the held read is answered and drawn, hence the polling.
  await expect.poll(() => dialog(page).getByRole("textbox", { name: "Invite link" }).inputValue()).toBe(link);
  await page.evaluate(() => {
    const taken: string[] = [];
    navigator.clipboard.writeText = async (text) => {
      // push returns the new length, so the first copy sees 1 and fails, while the second sees 2
      // and leaves its text in the page title, where the test can read it.
      if (taken.push(text) === 1) throw new Error("the clipboard is in use");
      document.title = text;
    };
  });
  await copy.click();
  await page.getByText("The link could not be copied.").waitFor();
  await copy.click();
  await dialog(page).getByRole("button", { name: "Copied" }).waitFor();
  expect(await page.title()).toBe(link);
});

test("a private channel is told of as such, also where its space is not open", async () => {
  // The space's landing channel is made a private one here, so the dialogue shows the channel's
  // notice and the closed link's notice together.
  const core = account()
    .answers("landingChannel", rooms.committee.roomId)
    .answers("inviteLink", { address: link, isOpen: false })
    .answers("roomPrivacy", { isPrivate: true, openTo: "SpaceMembers", isListed: false, canChange: true });
  const page = await openPage(core);
  await page.getByRole("button", { name: "Night Radio" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Invite" }).click();
  await dialog(page).getByText("Recipients will land in #committee").waitFor();
  await dialog(page).getByText("This channel is private").waitFor();
  await dialog(page).getByText("This link lets in only those who are invited.").waitFor();
});

test("the link of a closed space says that it lets nobody in by itself", async () => {
  const core = account().answers("inviteLink", { address: link, isOpen: false });
  // The low window makes the list share little height with the notice about the link, and a row's
  // button must still be visible.
  const page = await openPage(core, { width: 940, height: 500 });
  await inviteToSpace(page);
  await dialog(page).getByText("This link lets in only those who are invited.").waitFor();
  expect(await row(page, "Jonas Weber").getByRole("button", { name: "Invite" }).isVisible()).toBe(true);
});

test("whoever has nobody to invite yet is told how to find people", async () => {
  const core = account().answers("inviteCandidates", []).answers("searchPeople", []);
  const page = await openPage(core);
  await inviteToSpace(page);
  await dialog(page).getByText("by their whole ID").waitFor();
  await words(page).fill("nemo");
  // Joining the two locators demands one element that holds both texts, not two separate lines.
  await dialog(page).getByText("No results found. ").and(dialog(page).getByText("by their whole ID")).waitFor();
  await words(page).fill("@nemo:sea.test");
  await dialog(page).getByText("No results found. Whoever is here or invited already isn't listed.").waitFor();
});

test("a long name leaves room for what is said of it", async () => {
  // A name of a thousand letters without a space can't wrap between words, which is the hardest
  // case for both the row and the failure message.
  const core = account()
    .answers("inviteCandidates", [{ kind: "Person", ...person("W".repeat(1000)) }])
    .refuses("invite", "Forbidden");
  const page = await openPage(core);
  await inviteToSpace(page);
  await dialog(page).getByRole("button", { name: "Invite", exact: true }).click();
  const words = page.getByText("could not be invited. The homeserver refused the invitation: refused by the test.");
  // A difference of 0 between the content's height and the visible height means that no line of
  // the message is cut off.
  expect(await words.evaluate((text) => text.scrollHeight - text.clientHeight)).toBe(0);
});
