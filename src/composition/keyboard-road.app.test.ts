/*
 * Leads two people through the app by keyboard and checks after each pressed key that something
 * still has the focus. Typist wraps one page: press is the base of its moves, goTo walks stop by
 * stop to a control, and isAt waits for a focus that the app has to set by itself. The one test
 * signs both in and then runs a long chain in which a step starts where the last one left the
 * focus, so steps can't be swapped or dropped on their own. The driver makes the rooms, and the
 * network is cut from outside the page.
 */
import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, it } from "vitest";
import type { TestAccount } from "../testing/homeserver.ts";
import { openTwoPeople, type TwoPeople, untilListed } from "../testing/two-people.ts";

let two: TwoPeople;
beforeEach(async () => {
  two = await openTwoPeople(inject("homeserver"), ["Tove Lind", "Aksel Moe"]);
});
afterEach(() => two.close());

/** More stops than any page has. */
const MOST_STOPS = 60;

/** Somebody with nothing but a keyboard. */
class Typist {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  /** Presses keys one after another. After each of them something must have the focus. */
  async press(...keys: readonly string[]): Promise<void> {
    for (const key of keys) {
      await this.page.keyboard.press(key);
      // The focus may move a moment after the key, so this polls. A key that lets the focus fall
      // back to the body fails here under its own name and not at some later step.
      await expect.poll(() => this.#hasFocus(), { message: `the focus after ${key}` }).toBe(true);
    }
  }

  /**
   * Writes into whatever has the focus and doesn't check it, so the focus has to be settled
   * before.
   */
  async type(text: string): Promise<void> {
    await this.page.keyboard.type(text);
  }

  async say(text: string): Promise<void> {
    await this.type(text);
    // Each round presses Enter once more and then reads the focused element, so the first Enter
    // that the room accepts sends the text.
    const sent = async (): Promise<boolean> => {
      await this.press("Enter");
      return (await this.page.locator(":focus").innerText()).trim() === "";
    };
    // A room that is still being opened leaves the text in its box.
    await expect.poll(sent).toBe(true);
    await this.sees(text);
  }

  /** Waits until the app has put the focus there by itself. */
  async isAt(control: Locator): Promise<void> {
    // Both locators have to match the same element. No key is pressed here, so a focus that stays
    // elsewhere ends in a timeout.
    await control.and(this.page.locator(":focus")).waitFor();
  }

  /** Goes to a control stop by stop. */
  async goTo(control: Locator, key = "Tab"): Promise<void> {
    // The control has to exist before the count starts, or a page that is still loading would use
    // up the presses.
    await control.first().waitFor();
    for (let stops = 0; stops < MOST_STOPS; stops += 1) {
      // Looks before it presses: a control that has the focus already costs no key, and one that
      // is three stops away takes three presses and is found at the fourth look.
      if ((await control.and(this.page.locator(":focus")).count()) > 0) return;
      await this.press(key);
    }
    throw new Error(`${key} leads nowhere to ${control}`);
  }

  async enter(control: Locator, key?: string): Promise<void> {
    await this.goTo(control, key);
    await this.press("Enter");
  }

  /** Moves through the open menu. */
  async choose(name: string): Promise<void> {
    const entry = this.page.getByRole("menuitem", { name });
    await entry.waitFor();
    while ((await entry.getAttribute("data-highlighted")) !== "true") await this.press("ArrowDown");
    await this.press("Enter");
  }

  async sees(text: string): Promise<void> {
    // A text can stand on the page more than once, and waitFor fails on a locator with several
    // matches, so the last one is taken.
    await this.page.getByText(text, { exact: true }).last().waitFor();
  }

  button = (name: string | RegExp): Locator => this.page.getByRole("button", { name });
  box = (name: string): Locator => this.page.getByRole("textbox", { name, exact: true });

  #hasFocus(): Promise<boolean> {
    return this.page.evaluate(() => document.activeElement !== null && document.activeElement !== document.body);
  }
}

/**
 * Types only after isAt has seen the app move the focus to the next field. Just the way from the
 * user name to the password takes a Tab. It ends on Friends, where the walks of the test begin.
 */
async function signInByKeys(typist: Typist, { homeserver, userName, password }: TestAccount): Promise<void> {
  await typist.isAt(typist.box("Homeserver"));
  await typist.type(homeserver);
  await typist.press("Enter");
  await typist.isAt(typist.box("User Name"));
  await typist.type(userName);
  await typist.press("Tab");
  await typist.type(password);
  await typist.press("Enter");
  await typist.isAt(typist.button("Set up recovery"));
  await typist.press("Enter");
  await typist.isAt(typist.box("Recovery key"));
  await typist.enter(typist.button("I have saved it"));
  await typist.isAt(typist.button("Friends"));
}

it("leads two people down the main road by the keys alone, and never loses the focus", {
  timeout: 480_000,
}, async () => {
  const { people, runs, network, driver } = two;
  const tovesApp = runs[0].start();
  const tove = new Typist(await tovesApp.page());
  const aksel = new Typist(await runs[1].start().page());
  await Promise.all([signInByKeys(tove, people[0]), signInByKeys(aksel, people[1])]);

  await untilListed(driver, "Aksel Moe");
  await tove.enter(tove.button("Create Message"));
  await tove.type("aksel mo");
  await tove.page.getByRole("checkbox", { name: "Aksel Moe" }).waitFor();
  await tove.press("Enter");
  // Looked up inside the dialog, because the button that opened it has the same name.
  await tove.enter(tove.page.getByRole("dialog").getByRole("button", { name: "Create Message" }));
  await tove.isAt(tove.box("Message @Aksel Moe"));
  await tove.say("Nobody else can read this.");
  await aksel.enter(aksel.button("Accept"));
  await aksel.isAt(aksel.box("Message @Tove Lind"));
  await aksel.sees("Nobody else can read this.");

  const space = await driver.createRoom({ name: "Paper Kites", space: true, invite: people });
  const folding = await driver.createRoom({ name: "folding", open: true, within: space });
  await driver.chatter(folding, 80);
  for (const typist of [tove, aksel]) {
    await typist.enter(typist.button("Accept"));
    await typist.isAt(typist.button("folding"));
    await typist.press("Enter");
    await typist.box("Message #folding").waitFor();
  }

  await aksel.say("Which paper flies longest?");
  await tove.sees("Which paper flies longest?");
  await tove.goTo(tove.box("Message #folding"));
  // Shift+Tab counts from the box, which is why goTo leads there first. One stop back lies the
  // list of messages, where r is a command and not text.
  await tove.press("Shift+Tab", "r");
  await tove.say("Baking paper.");
  await aksel.sees("Baking paper.");
  // Tove's answer is newer, yet ArrowUp has to open Aksel's own last message. Control+a selects
  // the old text so that typing replaces it.
  await aksel.press("ArrowUp");
  await aksel.isAt(aksel.box("Edit message"));
  await aksel.press("Control+a");
  await aksel.type("Which paper flies best?");
  await aksel.press("Enter");
  await aksel.isAt(aksel.box("Message #folding"));
  await tove.sees("Which paper flies best?");
  await aksel.press("Shift+Tab", "Shift++");
  await aksel.type("rocket");
  await aksel.page.getByRole("option", { name: "rocket" }).waitFor();
  await aksel.press("Enter");
  await aksel.isAt(aksel.page.getByRole("listitem", { name: /Baking paper/ }));
  // The pattern wants the rocket first and a 1 after it: the reaction with its count, as Tove's
  // page shows it.
  await tove.button(/^🚀.*1/).waitFor();

  await aksel.enter(aksel.button("More"));
  await aksel.choose("Create Thread");
  await aksel.isAt(aksel.box("Message Baking paper."));
  await aksel.say("It is coated.");
  await tove.press("Shift+Tab");
  await tove.enter(tove.button(/1 reply/));
  await tove.isAt(tove.box("Message Baking paper."));
  await tove.sees("It is coated.");
  for (const typist of [tove, aksel]) {
    const thread = typist.page.getByRole("complementary", { name: "Thread" });
    await typist.enter(thread.getByRole("button", { name: "Close" }), "Shift+Tab");
    await typist.isAt(typist.box("Message #folding"));
  }

  // The wait starts before the keys, because the event comes during the choice and a later wait
  // would miss it.
  const chooser = tove.page.waitForEvent("filechooser");
  await tove.enter(tove.button("Upload a File"));
  await tove.choose("Upload a File");
  await (await chooser).setFiles({ name: "kite.txt", mimeType: "text/plain", buffer: Buffer.from("a kite") });
  await tove.isAt(tove.box("Message #folding"));
  await tove.sees("kite.txt");
  await tove.press("Enter");
  await aksel.sees("kite.txt");

  await tove.say("Said by mistake.");
  await tove.press("Shift+Tab", "Backspace");
  await tove.isAt(tove.page.getByRole("dialog").getByRole("button", { name: "Delete" }));
  await tove.press("Enter");
  await aksel.sees("Message deleted.");
  await tove.press("Escape");

  const first = tove.page.getByText("message 1", { exact: true });
  // isVisible answers at once, so it is asked again after each page. The climb ends after 60 pages
  // at the latest, and the waitFor below then fails if the message never came.
  for (let pages = 0; pages < MOST_STOPS && !(await first.isVisible()); pages += 1) await tove.press("PageUp");
  await first.waitFor();

  await tove.enter(tove.button("Direct Messages"));
  await tove.goTo(tove.button("Friends"));
  await tove.press("ArrowDown", "Enter");
  await tove.box("Message @Aksel Moe").waitFor();
  await tove.say("Back here.");
  await tove.goTo(tove.button("Direct Messages"));
  await tove.press("ArrowDown", "Enter");
  await tove.box("Message #folding").waitFor();

  network.disconnect();
  // This passes without a network, since say asks only for an emptied box and the text on Tove's
  // own page. Aksel is asked after the network is back.
  await tove.say("Said in a tunnel.");
  await tove.sees("Offline. Talvero reconnects when the network is back.");
  network.connect();
  await aksel.sees("Said in a tunnel.");
  await tove.isAt(tove.box("Message #folding"));

  await runs[0].desktop.run("xdotool", "key", "alt+F4");
  expect(await tovesApp.exitCode).toBe(0);
  // Nobody signs in again: the session, the open room and the focus in its box have to come back
  // by themselves.
  const back = new Typist(await runs[0].start().page());
  await back.isAt(back.box("Message #folding"));
  await back.say("Here again.");
  await aksel.sees("Here again.");
});
