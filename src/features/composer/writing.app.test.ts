/*
 * Drives two running clients that share one room, sends messages from one and compares the newest
 * message on both screens with the expected text. Typed texts come as pairs, since smileys, marks
 * and a command change what is read, while pasted texts must arrive unchanged and stay so through
 * an edit. The cases run one after another in the same box, so each waits for its message on both
 * pages before the next begins.
 */
import type { Page } from "playwright-core";
import { expect, inject, it, onTestFinished } from "vitest";
import { signIn } from "../../testing/sign-in.ts";
import { openTwoPeople } from "../../testing/two-people.ts";

/** What somebody types, and what another person reads of it. */
const TYPED: readonly (readonly [string, string])[] = [
  ["Windows XP on D: in seat 8D :-)", "Windows XP on D: in seat 8D 🙂"],
  [":-D", "😄"],
  ['(**bold**) ***both*** "*it*" `a*b*c` ```npm install```', '(bold) both "it" a*b*c npm install'],
  ["x=5*6*7; _first_name; src/a_b_c; https://a.org/_b_/c_d", "x=5*6*7; _first_name; src/a_b_c; https://a.org/_b_/c_d"],
  ["/Me waves", "waves"],
];

/** What comes from other programs, and is to be read just so. */
const PASTED = [
  "if (a || b || c) { x = a*b*c; }",
  "\\\\server\\share\\* and ls *.txt *.md",
  '--- a\n+++ b\n-x = a * b\n+x = a*b\n\n1;"a";*\n\tind  ent',
  "مرحبا, שלום and hello 👩‍👩‍👧 ¯\\_(ツ)_/¯",
];

it("has another person read just what was typed and pasted, also once it was edited", async () => {
  const { people, runs, driver, close } = await openTwoPeople(inject("homeserver"), ["Solveig Dahl", "Matteo Rossi"]);
  onTestFinished(close);
  const [solveig, matteo] = people;
  const room = await driver.createRoom({ name: "signs", open: true });
  await Promise.all([solveig.join(room), matteo.join(room)]);
  const [hers, his] = await Promise.all([runs[0].start().page(), runs[1].start().page()]);
  await Promise.all([signIn(hers, solveig), signIn(his, matteo)]);
  for (const page of [hers, his]) {
    await page.getByRole("button", { name: "Rooms" }).click();
    await page.getByRole("button", { name: "signs" }).click();
  }
  const newestOn = (page: Page) =>
    page
      .getByRole("list", { name: /^Messages/ })
      .locator("[data-jumbo]")
      .last();
  // Polls the other person's page first, then the sender's own, because a message needs time to
  // arrive and to be drawn.
  const enter = async (read: string): Promise<void> => {
    await hers.keyboard.press("Enter");
    for (const page of [his, hers]) await expect.poll(() => newestOn(page).innerText()).toBe(read);
  };

  await hers.getByRole("textbox", { name: "Message #signs" }).click();
  await hers.locator(".ProseMirror").waitFor();
  for (const [typed, read] of TYPED) {
    await hers.keyboard.type(typed);
    await enter(read);
  }
  for (const text of PASTED) {
    await hers.evaluate((words) => navigator.clipboard.writeText(words), text);
    await runs[0].desktop.run("xdotool", "key", "ctrl+v");
    // The key press goes through the desktop and not through the page, so nothing tells when the
    // paste is done. Waiting for the last five characters keeps Enter from sending a box that is
    // still empty.
    await expect.poll(() => hers.locator(".ProseMirror").innerText()).toContain(text.slice(-5));
    await enter(text);
    // Arrow up in the emptied box opens the message just sent. The next key goes to whatever has
    // the focus, hence the wait for a focused edit field.
    await hers.keyboard.press("ArrowUp");
    await hers.getByRole("textbox", { name: "Edit message" }).and(hers.locator(":focus")).waitFor();
    await hers.keyboard.type("!");
    await enter(`${text}! (edited)`);
  }
});
