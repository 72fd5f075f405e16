/*
 * Drives the dialogues in a real browser against a core whose answers each test sets. A test
 * prepares the core, opens the page, acts through roles and labels as a reader would, and then
 * checks what is shown and what the core was sent. Where the moment before an answer matters, the
 * call is held before the action that causes it, and is answered or refused later.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { builtPages } from "../../../testing/built-page.ts";
import { person } from "../../../testing/records.ts";
import { conversations, livelyAccount, people } from "../../../testing/stories.ts";
import { settled } from "../../../testing/test-browser.ts";

const openPage = builtPages();

const candidates = [people.jonas, people.priya, people.lea].map((one) => ({ kind: "Person" as const, ...one }));
/**
 * Léa is offered and also found by the directory, while Leander Holm is just found. A search for
 * "lea" therefore shows that both sources are joined and nobody is listed twice.
 */
const account = () =>
  livelyAccount({ shown: { kind: "Home" } })
    .answers("peopleToAdd", candidates)
    .answers("searchPeople", [people.lea, person("Leander Holm")]);

const dialog = (page: Page) => page.getByRole("dialog");
const words = (page: Page) => dialog(page).getByRole("textbox", { name: "Search" });
/**
 * Gives the names in the order shown, from the "People" list alone, so that the picked people are
 * not counted in. It reads the rows as they are and does not wait for them, which is why callers
 * mostly poll it.
 */
const listed = (page: Page) =>
  dialog(page)
    .getByRole("list", { name: "People" })
    .getByRole("checkbox")
    .evaluateAll((rows) => rows.map((one) => one.getAttribute("aria-label")));
const wordsHaveFocus = (page: Page) => words(page).evaluate((field) => field === document.activeElement);

test("whoever knows nobody yet is told how to find people, and of words without an owner once the directory has answered", async () => {
  const core = account().answers("peopleToAdd", []);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Message" }).click();
  await dialog(page).getByText("by their whole ID").waitFor();
  // Held before the words are typed, so that the search they start is the one that stays open.
  const searching = core.holds("searchPeople");
  await words(page).fill("nemo");
  const { answer } = await searching;
  const told = dialog(page).getByText("No results found");
  await dialog(page).getByText("Searching…").waitFor();
  // A count does not wait. It means something here because "Searching…" has been seen, so the
  // search is under way and has no answer yet.
  expect(await told.count()).toBe(0);
  answer([]);
  await told.waitFor();
  await dialog(page).getByText("Searching…").waitFor({ state: "detached" });
  await words(page).fill("");
  await told.waitFor({ state: "detached" });
});

test("people of the reader's rooms are found before the homeserver has answered, and stay where it doesn't", async () => {
  // Kofi is not among the people offered by default, and the search is held, so his row can come
  // from the known people alone.
  const core = account().answers("knownPeople", [people.kofi]);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Message" }).click();
  const searching = core.holds("searchPeople");
  await words(page).fill("kof");
  await vi.waitFor(async () => expect(await listed(page)).toEqual(["Kofi Mensah"]));
  (await searching).refuse("Network", "no connection");
  await page.getByText("The search failed: no connection.").waitFor();
  // The toast has told of the failure by now, so this shows that a failed search does not take the
  // known people away.
  expect(await listed(page)).toEqual(["Kofi Mensah"]);
});

test("one person opens their conversation; more make a group, with a name and from the keyboard alone", async () => {
  // The group is refused and the single conversation is not, so one dialogue can go through a
  // failure and still end well.
  const core = account().refuses("createGroup", "Network").answers("openDirectMessage", conversations.lea.roomId);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Message" }).click();
  const create = dialog(page).getByRole("button", { name: "Create Message" });
  await vi.waitFor(async () => expect(await listed(page)).toHaveLength(3));
  expect(await create.isDisabled()).toBe(true);

  await words(page).fill("lea");
  // "lea" finds "Léa" without the accent. The offered match stands before the one from the
  // directory.
  await vi.waitFor(async () => expect(await listed(page)).toEqual(["Léa Fontaine", "Leander Holm"]));
  await dialog(page).getByRole("checkbox", { name: "Léa Fontaine" }).click();
  // A tick empties the words and gives them the focus back, so the next name can be typed at once,
  // as happens below.
  expect([await words(page).inputValue(), await wordsHaveFocus(page)]).toEqual(["", true]);
  expect(await listed(page)).toHaveLength(3);
  expect(await create.isEnabled()).toBe(true);

  await page.keyboard.type("pri");
  await page.keyboard.press("Enter");
  await dialog(page).getByLabel("Group Name (optional)").fill("Hike");
  await dialog(page).getByRole("button", { name: "Create Group Message" }).click();
  await page.getByText("The group could not be created.").waitFor();
  // The button is disabled while the group is being created. Once that has failed it must have the
  // focus again, or the keyboard would have lost its place.
  await dialog(page).getByRole("button", { name: "Create Group Message" }).and(page.locator(":focus")).waitFor();
  // The IDs go out in the order of picking. No picture was chosen, so the last argument is
  // undefined.
  expect(core.sent("createGroup")).toEqual([[[people.lea.userId, people.priya.userId], "Hike", undefined]]);

  // With one person left the button is called "Create Message" again. The locator looks the button
  // up anew at each use, so the one from the start still serves.
  await dialog(page).getByRole("button", { name: "Remove Priya Nair" }).click();
  await create.click();
  expect(await core.asked("openDirectMessage")).toEqual([people.lea.userId]);
  await dialog(page).waitFor({ state: "detached" });
});

test("a group opens without those who can't be invited, and says who they are", async () => {
  const { roomId } = conversations.hike;
  const refused = [{ userId: people.lea.userId, message: "Léa left the server." }];
  const core = account();
  // Held so that "Creating…" can be seen before the answer comes.
  const creating = core.holds("createGroup");
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Message" }).click();
  for (const name of ["Jonas Weber", "Léa Fontaine"]) await dialog(page).getByRole("checkbox", { name }).click();
  await dialog(page).getByRole("button", { name: "Create Group Message" }).click();
  await dialog(page).getByText("Creating…").waitFor();
  // The answer names a room and a refusal together: the group exists, so it opens, and the refusal
  // is told in a toast.
  (await creating).answer({ roomId, refused });
  await page.getByText("Léa Fontaine could not be added: Léa left the server.").waitFor();
  await page.getByRole("textbox", { name: "Message Weekend hike" }).waitFor();
});

test("whoever adds somebody to a conversation of two makes a group of all three", async () => {
  const { jonas, hike } = conversations;
  const core = livelyAccount({ shown: { kind: "Home" }, room: jonas })
    .answers("peopleToAdd", [{ kind: "Person", ...people.lea }])
    .answers("createGroup", { roomId: hike.roomId, refused: [] });
  const page = await openPage(core);
  await page.getByRole("button", { name: "Add to DM" }).click();
  const create = dialog(page).getByRole("button", { name: "Create Group Message" });
  // The partner is picked from the start, but this kind needs two people, so the button waits for
  // one more.
  expect(await create.isDisabled()).toBe(true);
  await dialog(page).getByRole("checkbox", { name: "Léa Fontaine" }).click();
  await create.click();
  await page.getByRole("textbox", { name: "Message Weekend hike" }).waitFor();
  expect(core.sent("peopleToAdd")).toEqual([[jonas.roomId]]);
  // The partner comes first. The name is sent empty, since the joined names in the field are just
  // a placeholder.
  expect(core.sent("createGroup")).toEqual([[[people.jonas.userId, people.lea.userId], "", undefined]]);
});

test("the keys alone lead from a name to its conversation, and an Enter too many begins none", async () => {
  const core = account().answers("openDirectMessage", conversations.lea.roomId);
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Message" }).click();
  await vi.waitFor(async () => expect(await listed(page)).toHaveLength(3));
  // Nothing has been typed, so this Enter must tick nobody. A tick here would show in whose
  // conversation is opened at the end.
  await page.keyboard.press("Enter");
  await page.keyboard.type("e");
  await vi.waitFor(async () => expect(await listed(page)).toEqual(["Jonas Weber", "Léa Fontaine", "Leander Holm"]));
  // The arrow moves on from Jonas to Léa, whom Enter then ticks.
  for (const key of ["ArrowDown", "Enter"]) await page.keyboard.press(key);
  // Priya has no "e" in her name, so her return shows that the tick has emptied the words.
  await vi.waitFor(async () => expect(await listed(page)).toContain("Priya Nair"));
  await page.keyboard.press("Enter");
  // That nothing was sent cannot be waited for, so the page is left to settle before the calls are
  // read.
  await settled(page);
  expect(core.sent("openDirectMessage")).toEqual([]);
  const create = dialog(page).getByRole("button", { name: "Create Message" });
  const isReached = () => create.evaluate((button) => button === document.activeElement);
  // Tab is pressed as often as it takes, so the test does not depend on how many controls lie
  // before the button.
  while (!(await isReached())) await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect(await core.asked("openDirectMessage")).toEqual([people.lea.userId]);
  await dialog(page).waitFor({ state: "detached" });
  const box = page.getByRole("textbox", { name: "Message @Léa Fontaine" });
  await box.waitFor();
  // Typed without a click: the message box must have the focus once the dialogue is gone.
  await page.keyboard.type("Hello!");
  await expect.poll(() => box.innerText()).toBe("Hello!");
});

test("however many are picked, the list stays in view, and its scroll bar leaves the keys to the words", async () => {
  // The directory finds nobody here, so every row comes from these sixty.
  const many = Array.from({ length: 60 }, (_, index) => ({ kind: "Person" as const, ...person(`Person ${index}`) }));
  const core = account().answers("peopleToAdd", many).answers("searchPeople", []);
  // The window is low, so that many picked people could push the list out of it.
  const page = await openPage(core, { width: 940, height: 500 });
  await page.getByRole("button", { name: "Create Message" }).click();
  await vi.waitFor(async () => expect(await listed(page)).toHaveLength(60));
  for (let picked = 0; picked < 30; picked += 1) {
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
  }
  const last = dialog(page).getByRole("checkbox", { name: "Person 29" });
  await last.scrollIntoViewIfNeeded();
  const { x = 0, y = 0, width = 0, height = 0 } = (await last.boundingBox()) ?? {};
  // The lower edge of the row has to lie within the window's height of 500.
  expect(y + height).toBeLessThan(500);
  // Eight pixels to the right of the row lies the scroll bar. A click there must leave the focus
  // with the words, which the typing below then proves.
  await page.mouse.click(x + width + 8, y + height / 2);
  await page.keyboard.type("59");
  await vi.waitFor(async () => expect(await listed(page)).toEqual(["Person 59"]));
});

test("adding to a group, wherever it is listed, keeps picked only whom the server refused", async () => {
  const core = account()
    .keeps("roomsPlacement", "DirectMessages")
    .answers("addToGroup", [{ userId: people.lea.userId, message: "Léa left the server." }]);
  const page = await openPage(core);
  await page.getByRole("list", { name: "Direct Messages" }).getByRole("button", { name: "Weekend hike" }).click({
    button: "right",
  });
  await page.getByRole("menuitem", { name: "Invites" }).click();
  for (const name of ["Jonas Weber", "Léa Fontaine"]) await dialog(page).getByRole("checkbox", { name }).click();
  // Names match in part by default, so without "exact" a longer name containing "add" would match
  // as well.
  const add = dialog(page).getByRole("button", { name: "Add", exact: true });
  await add.click();
  await page.getByText("Léa Fontaine could not be added: Léa left the server.").waitFor();
  const ticked = dialog(page).getByRole("list", { name: "Ticked" });
  // Jonas was added and is ticked no more; Léa was refused and stays.
  expect(await ticked.getByRole("listitem").count()).toBe(1);
  // This time the call fails as a whole. Nobody is unticked, so the third try sends Léa again.
  core.refuses("addToGroup", "Network");
  await add.click();
  await page.getByText("The people could not be added.").waitFor();
  core.answers("addToGroup", []);
  await add.click();
  await dialog(page).waitFor({ state: "detached" });
  expect(core.sent("addToGroup").map(([, userIds]) => userIds)).toEqual([
    [people.jonas.userId, people.lea.userId],
    [people.lea.userId],
    [people.lea.userId],
  ]);
});
