/*
 * Drives the menus of people and of a space in a built page, against a core whose answers the
 * tests hold back, refuse or give late. The pattern for late answers is the same throughout: hold
 * a read, open the menu, wait until the read is asked for, act as the reader, then answer. What
 * was sent to the core is checked as well as what the page shows.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../../testing/built-page.ts";
import { livelyAccount, people, rooms } from "../../../testing/stories.ts";
import { settled } from "../../../testing/test-browser.ts";

const openPage = builtPages();
const { jonas } = people;
const { roomId } = rooms.seedlings;

/**
 * Presses with the right button on the name in the message list. The name must match exactly, so a
 * longer name that contains it is not taken instead.
 */
async function openMenuOf(page: Page, name: string): Promise<void> {
  await page
    .getByRole("list", { name: /^Messages in/ })
    .getByRole("button", { name, exact: true })
    .click({ button: "right" });
}

test("a person's menu shows once everything in it is known, and a ban is asked about first, by the person's id", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // Held before the menu opens, or the read could be answered before the test gets hold of it.
  const rights = core.holds("personRights");
  await openMenuOf(page, jonas.displayName);
  const asked = await rights;
  // Once the spaces have been asked for too, the menu has begun its reads, so a count of zero
  // shows that it waits and not that it has yet to start.
  await core.asked("spacesToInviteTo");
  expect(await page.getByRole("menu").count()).toBe(0);
  asked.answer({ canKick: false, canBan: true, outranks: true, moderates: false });
  const menu = page.getByRole("menu", { name: jonas.displayName });
  // Kick needs `canKick` and Mod View needs `moderates`; both are false in the answer, which
  // leaves Ban alone.
  expect(await menu.getByRole("menuitem", { name: /Kick|Mod View/ }).count()).toBe(0);
  await menu.getByRole("menuitem", { name: "Ban Jonas Weber" }).click();
  const question = page.getByRole("dialog");
  await question.getByText(jonas.userId).waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  // Lets the page come to rest first, so that a ban sent by mistake after Cancel would be seen
  // below.
  await settled(page);
  expect(core.sent("ban")).toEqual([]);

  core.refuses("ban", "Forbidden", "not here");
  await openMenuOf(page, jonas.displayName);
  await menu.getByRole("menuitem", { name: "Ban Jonas Weber" }).click();
  await question.getByRole("button", { name: "Ban" }).click();
  await page.getByText("Jonas Weber could not be banned: not here.").waitFor();
  // The list has one ban although the menu was used twice: the cancelled one never reached the
  // core.
  expect(core.sent("ban")).toEqual([[roomId, jonas.userId, undefined]]);
});

test("a menu that is late does not come up under the hands of a reader who types by then", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  const shared = core.holds("spacesToInviteTo");
  await openMenuOf(page, jonas.displayName);
  const asked = await shared;
  const box = page.getByRole("textbox", { name: /^Message/ });
  // The reader moves to the message box while the menu still waits, and only then does the last
  // answer come.
  await box.click();
  asked.answer([]);
  await box.pressSequentially("Hello");
  // The whole word must arrive: a menu that took the focus would swallow some of the keys.
  expect(await box.textContent()).toBe("Hello");
  expect(await page.getByRole("menu").count()).toBe(0);
});

test("a late menu does not call the keyboard back to the button that it has left", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // Here it is the read of `landingChannel` that is held, which keeps the space's menu waiting.
  const rights = core.holds("landingChannel");
  const name = page.getByRole("button", { name: "Rooftop Garden", exact: true }).last();
  await name.press("Enter");
  const asked = await rights;
  // Moves the focus off the name before the answer is given; that is the leaving which calls the
  // menu off.
  await page.keyboard.press("Tab");
  asked.answer(undefined);
  // Nothing marks a menu that does not come, so the test gives it a fifth of a second to show up
  // wrongly.
  await page.waitForTimeout(200);
  expect(await page.getByRole("menu").count()).toBe(0);
  // The menu that was called off must not stop the next one from opening by the same button.
  await name.press("Enter");
  await page.getByRole("menu", { name: "Rooftop Garden" }).waitFor();
});

test("a friend's button opens the menu of their profile and closes it", async () => {
  // The link is refused from the start, so that Share Profile ends in a message which the page can
  // be checked for.
  const core = livelyAccount({ shown: { kind: "Home" } }).refuses("personLink", "Failed");
  const page = await openPage(core);
  await page.getByRole("button", { name: "All" }).click();
  const more = page.getByRole("list", { name: "Friends" }).getByRole("button", { name: "More" }).first();
  const menu = page.getByRole("menu", { name: jonas.displayName });
  await more.click();
  await menu.waitFor();
  // The second press on the same button must close the menu and not open it anew, hence the wait
  // until it is gone.
  await more.click();
  await menu.waitFor({ state: "detached" });
  await more.click();
  await menu.getByRole("menuitem", { name: "Share Profile" }).click();
  await page.getByText("The profile's link could not be copied.").waitFor();
});
