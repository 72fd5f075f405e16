/*
 * Drives the quick switcher and the keyboard combos in a built page, with a scripted core in place
 * of a real one. `answers` sets a standing reply, while `holds` catches a request, so that a test
 * decides when and in which order replies arrive. Most of what is checked depends on such timing:
 * late answers, an Enter pressed too early, keys typed while the core is busy. Where something
 * must not happen, the test lets the page settle or waits for another sign before it looks.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SwitchEntry, SwitchResults } from "../../shared/core-port/rooms.ts";
import { builtPages } from "../../testing/built-page.ts";
import { person } from "../../testing/records.ts";
import { conversations, livelyAccount, people, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { settled } from "../../testing/test-browser.ts";

const openPage = builtPages();

const roomEntry = (room: typeof rooms.welcome): SwitchEntry => ({ kind: "Room", room });
const personEntry = (who: typeof people.lea): SwitchEntry => ({ kind: "Person", person: who });
/**
 * The term says which question is being answered, so a test can give it apart from the entries.
 */
const everything = (term: string, ...entries: readonly SwitchEntry[]): SwitchResults => ({
  ...{ scope: "Everything", term, entries },
});

/**
 * The search for people finds nobody unless a test says otherwise, so only the entries that a test
 * names can show up.
 */
const accountWith = (...previous: readonly SwitchEntry[]) =>
  livelyAccount().answers("previousChannels", previous).answers("searchPeople", []);

const switcherOf = (page: Page) => page.getByRole("dialog", { name: "Quick switcher", exact: true });
const rowsOf = (page: Page) => switcherOf(page).getByRole("listitem");
/**
 * `evaluateAll` reads the rows as they are and doesn't wait, which is why the tests poll this.
 */
const namesOf = (page: Page) => rowsOf(page).evaluateAll((rows) => rows.map((row) => row.getAttribute("aria-label")));
const chosenRoom = (page: Page) => page.getByRole("navigation").last().locator("[aria-current=page]");

test("a few letters lead to a person, whatever comes late", async () => {
  const core = accountWith(roomEntry(rooms.seedlings), roomEntry(rooms.harvest));
  const page = await openPage(core);
  await chosenRoom(page).waitFor();
  // Puts the focus on a button first, so the check at the end shows that choosing a person moves
  // it to the message field and not back to where it was.
  await page.getByRole("button", { name: "Settings", exact: true }).focus();
  await page.keyboard.press("Control+k");
  await page.getByRole("heading", { name: "Previous Channels" }).waitFor();
  // The open room is left out.
  await expect.poll(() => namesOf(page)).toEqual(["harvest-party"]);

  // Both holds are set before the typing: the first catches the request for "l", the second the
  // one for "le".
  const [first, second] = [core.holds("switchResults"), core.holds("switchResults")];
  await page.keyboard.type("l");
  const forL = await first;
  expect(await rowsOf(page).count(), "blank until the first answer").toBe(0);
  await page.keyboard.type("e");
  const forLe = await second;
  // Set up before "le" is answered, so the search for people can't slip through to the empty
  // standing reply.
  const directory = core.holds("searchPeople");
  // The answers arrive in reverse order. The one for "l" comes last and must be dropped, or "Town
  // choir" would replace the two right rows.
  forLe.answer(everything("le", roomEntry(rooms.welcome), personEntry(people.lea)));
  forL.answer(everything("l", roomEntry(rooms.choir)));
  await expect.poll(() => namesOf(page)).toEqual(["welcome", "Léa Fontaine"]);
  // Moves from "welcome" to Léa before the people arrive. Their answer names Léa again, yet she is
  // listed once, only Lev is added below, and the Enter that follows still opens Léa.
  await page.keyboard.press("ArrowDown");
  (await directory).answer([people.lea, person("Lev Aronson")]);
  await expect.poll(() => namesOf(page)).toEqual(["welcome", "Léa Fontaine", "Lev Aronson"]);

  await page.keyboard.press("Enter");
  // The reader can write at once, wherever they came from.
  await page.getByRole("textbox", { name: "Message @Léa Fontaine" }).and(page.locator(":focus")).waitFor();
  expect(await switcherOf(page).count()).toBe(0);
  expect(core.sent("switchResults")).toEqual([["l"], ["le"]]);
  // Only "le" was sent to the directory; the single letter "l" never led to a search for people.
  expect(core.sent("searchPeople")).toEqual([["le"]]);
});

test("nothing is said to be found nowhere before the homeserver has been asked for people", async () => {
  const core = accountWith().answers("switchResults", everything("lev"));
  const page = await openPage(core);
  await chosenRoom(page).waitFor();
  const none = switcherOf(page).getByText("No results found");
  // One hold for "lev" and one for "levx", to be answered in different ways.
  const [first, second] = [core.holds("searchPeople"), core.holds("searchPeople")];
  await page.keyboard.press("Control+k");
  await page.keyboard.type("lev");
  const { answer } = await first;
  // The core has found nothing, but the request for people is still open, so the message must not
  // be there yet.
  expect(await none.count()).toBe(0);
  answer([person("Lev Aronson")]);
  await expect.poll(() => namesOf(page)).toEqual(["Lev Aronson"]);
  await page.keyboard.type("x");
  // A refused request ends the waiting just as an answer does: now nothing more can come, and the
  // message appears.
  (await second).refuse("Network");
  await none.waitFor();
});

test("the room of a clicked notification opens in front of the quick switcher, and takes what is typed", async () => {
  const bridge = new StubBridge();
  const page = await openPage(accountWith(), { bridge });
  await chosenRoom(page).waitFor();
  await page.keyboard.press("Control+k");
  await switcherOf(page).waitFor();
  // Stands for the click on a notification while the switcher has the keyboard. The switcher has
  // to close and the focus has to reach the new room's message field.
  await bridge.tells("onOpenRoom", { roomId: conversations.jonas.roomId });
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).and(page.locator(":focus")).waitFor();
  expect(await switcherOf(page).count()).toBe(0);
});

test("Enter opens what was typed last, also before its answer is there, and nothing for an input method", async () => {
  const core = accountWith().answers("switchResults", everything("w", roomEntry(rooms.watering)));
  const page = await openPage(core);
  await chosenRoom(page).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("w");
  await expect.poll(() => namesOf(page)).toEqual(["watering-plan"]);
  // While an input method is composing, Enter confirms the characters and must not choose a row.
  // The steps after this one need the switcher to be still open.
  await page.getByLabel("Where would you like to go?").dispatchEvent("keydown", { key: "Enter", isComposing: true });
  // "watering-plan" is still listed for "w" when "e" and Enter are pressed. The Enter has to wait
  // for the answer to "we" and open "welcome", not the row left over from before.
  const asking = core.holds("switchResults");
  await page.keyboard.type("e");
  await page.keyboard.press("Enter");
  (await asking).answer(everything("we", roomEntry(rooms.welcome)));
  await expect.poll(() => chosenRoom(page).getAttribute("aria-label")).toBe("welcome");
  expect(await switcherOf(page).count()).toBe(0);

  // The same early Enter works for a space too, which opens with its own navigation.
  core.answers("switchResults", everything("n", { kind: "Space", space: spaces.radio }));
  await page.keyboard.press("Control+k");
  await page.keyboard.type("n");
  await page.keyboard.press("Enter");
  await page.getByRole("navigation", { name: spaces.radio.displayName }).waitFor();
});

test("Enter invites no stranger for three letters, only one whom the reader has chosen", async () => {
  const tal = person("Tal Stranger");
  // `isStranger` marks the person as somebody whom the reader has no tie to; opening a
  // conversation would send an invitation.
  const core = accountWith()
    .answers("switchResults", everything("tal", { kind: "Person", person: tal, isStranger: true }))
    .answers("openDirectMessage", conversations.lea.roomId);
  const page = await openPage(core);
  await chosenRoom(page).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("tal");
  // This Enter comes right after the letters, and the next once the stranger is listed. Neither
  // may open anything, since the row is merely the first and nobody has picked it.
  await page.keyboard.press("Enter");
  await expect.poll(() => namesOf(page)).toEqual(["Tal Stranger"]);
  await page.keyboard.press("Enter");
  // Gives a mistaken request time to go out; without it the empty list of requests would prove
  // little.
  await settled(page);
  expect([await switcherOf(page).count(), core.sent("openDirectMessage")]).toEqual([1, []]);
  // The stranger is the only row, so the arrow key doesn't move to another one. It makes the row a
  // choice of the reader, and the Enter after it counts.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  expect((await core.asked("openDirectMessage"))[0]).toBe(tal.userId);
});

/**
 * A room together with the space it belongs to, so the switcher needn't ask the core for its
 * place.
 */
const placed = { ...roomEntry(rooms.harvest), place: { spaceId: spaces.garden.spaceId, spaceName: "Rooftop Garden" } };

test.each([
  ["a person", personEntry(people.lea), "Message @Léa Fontaine"],
  ["a channel of a space that was not open yet", placed, "Message #harvest-party"],
  ["a room in no space", roomEntry(rooms.choir), "Message #Town choir"],
])("whoever chooses %s writes there at once, however busy the core is", async (_, entry, name) => {
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas }).answers("previousChannels", [
    entry,
  ]);
  // These two requests are held and never answered. Were opening the room to wait for either,
  // "hello" would not reach the right field.
  void core.holds("roomPlace");
  void core.holds("openDirectMessage");
  const page = await openPage(core);
  // Starts with the focus in Jonas's conversation, where the typed word would land if the switch
  // came too late.
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).click();
  await page.keyboard.press("Control+k");
  // Enter needs a row to choose, so the first one is awaited. After it nothing waits any more, and
  // the word is typed at once.
  await rowsOf(page).first().waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("hello");
  await expect.poll(() => page.getByRole("textbox", { name }).innerText()).toBe("hello");
});

test("its key opens and closes it from inside the field, where the pointer leaves the keyboard", async () => {
  const core = accountWith(roomEntry(rooms.harvest), roomEntry(rooms.committee));
  const page = await openPage(core);
  await chosenRoom(page).waitFor();
  await page.keyboard.press("Control+k");
  const field = page.getByLabel("Where would you like to go?");
  // Hovering lights the last row, while the field keeps the focus and merely names that row. The
  // id has a prefix, so the check looks for the room ID within it.
  await rowsOf(page).last().hover();
  await expect.poll(() => field.getAttribute("aria-activedescendant")).toContain(rooms.committee.roomId);
  await page.getByRole("button", { name: "Learn more" }).click();
  await page.getByText("Moves the selection.").waitFor();
  // Closes only the help. The switcher stays, with the focus back in its field, which the same
  // shortcut then closes from there.
  await page.keyboard.press("Escape");
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.press("Control+k");
  await switcherOf(page).waitFor({ state: "detached" });

  await page.keyboard.press("Control+,");
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.press("Control+/");
  expect(await page.getByRole("dialog").count(), "both sleep while the settings are open").toBe(1);
});

test("the keyboard combos show the keys of the reader's keyboard, and nothing until these are known", async () => {
  const page = await openPage(livelyAccount(), {
    // The script runs before the page's own code, so the page finds the replaced keyboard from the
    // start.
    prepare: (opening) =>
      opening.addInitScript(() => {
        // Maps physical keys to the characters they type on a QWERTZ keyboard: the key at `Slash`
        // gives "-", and "/" is typed with Shift and 7. That is why the caps read CTRL, SHIFT, 7
        // further down.
        const keys = { KeyY: "z", KeyZ: "y", Slash: "-", BracketRight: "+", Backslash: "#", Digit7: "7" };
        // The layout is held back until the test sends the "known" event.
        const known = new Promise((resolve) => window.addEventListener("known", resolve));
        const getLayoutMap = () => known.then(() => new Map(Object.entries(keys)));
        // `navigator.keyboard` is a getter without a setter, so a plain assignment would not
        // replace it.
        Object.defineProperty(navigator, "keyboard", { value: { getLayoutMap } });
      }),
  });
  await chosenRoom(page).waitFor();
  await page.keyboard.press("Control+/");
  const combos = page.getByRole("dialog", { name: "Keyboard Combos" });
  // The shortcut was pressed, but the layout isn't known yet, so no dialog may stand.
  expect(await page.getByRole("dialog").count()).toBe(0);
  await page.evaluate(() => window.dispatchEvent(new Event("known")));
  await combos.waitFor();
  expect(await combos.locator("header kbd").allTextContents()).toEqual(["CTRL", "SHIFT", "7"]);
  expect(await combos.getByRole("heading").allTextContents()).toEqual([
    ...["Keyboard Combos", "Messages", "Navigation", "Chat"],
  ]);
  await combos.getByText("These shortcuts work when focused on a message.").waitFor();
  // The shortcut that opened the dialog closes it too.
  await page.keyboard.press("Control+/");
  await combos.waitFor({ state: "detached" });
});

// Two presses of "k" leave one switcher open, not one opened and closed again. With "j" last there
// is none, since the "k" before it no longer counts.
test.each([
  [["k"], 1],
  [["k", "k"], 1],
  [["k", "j"], 0],
])("of the keys %j with Ctrl, pressed before the page stands, the last one counts", async (keys, switchers) => {
  // Playwright sends this function to the page as text, so it can use only its argument and what
  // the page itself offers.
  const press = (pressed: readonly string[]): void => {
    document.addEventListener("DOMContentLoaded", () => {
      for (const key of pressed)
        document.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true }));
    });
  };
  const page = await openPage(accountWith(), { prepare: (opened) => opened.addInitScript(press, keys) });
  await chosenRoom(page).waitFor();
  // The switcher could still open late, so the page must have settled before a count of 0 means
  // anything.
  await settled(page);
  expect(await switcherOf(page).count()).toBe(switchers);
});
