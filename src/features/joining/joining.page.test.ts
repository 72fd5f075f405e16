/*
 * Tests the dialogues that create or join rooms, spaces, channels and categories, in a browser
 * against a scripted core. The tests share one account in which any address checks out and
 * previews as the same choir, and each overrides the calls it is about. Much of the file concerns
 * timing: holds keeps a call open while the test edits, changes tabs or closes, and the late
 * result must then neither disturb the reader nor get lost. The arguments recorded by sent show
 * what was trimmed and what went out as typed.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RoomPreview } from "../../shared/core-port/rooms.ts";
import { builtPages } from "../../testing/built-page.ts";
import { gardenTree, livelyAccount, rooms, spaces } from "../../testing/stories.ts";

const openPage = builtPages();

/**
 * Has no member count, so its card reads just "Room". With the 1234 added below it reads "Room ·
 * 1234 members", and the tests tell the two previews apart by that.
 */
const uncounted: RoomPreview = {
  ...{ roomId: rooms.choir.roomId, displayName: "Town choir", topic: "Altos wanted", isSpace: false },
  ...{ avatarIndex: 1, initials: "TC" },
};
const choir = { ...uncounted, memberCount: 1234 };
/**
 * A function, so that each test gets an account of its own and its overrides and recorded calls
 * don't reach the next.
 */
const account = () => livelyAccount().answers("checkRoomAddress", undefined).answers("previewRoom", choir);

const dialog = (page: Page) => page.getByRole("dialog");
const button = (page: Page, name: string) => dialog(page).getByRole("button", { name, exact: true });
const isOpen = (page: Page, name: string) => page.getByRole("heading", { level: 1, name }).waitFor();

/**
 * Opened without an address the dialogue starts on Create, so only Join needs a click.
 */
async function openTab(page: Page, name: "Create" | "Join"): Promise<void> {
  await page.getByRole("button", { name: "Join or create a space" }).click();
  if (name === "Join") await dialog(page).getByRole("tab", { name }).click();
}

test("a room is made with what was typed, and opens once its dialogue has closed", async () => {
  const core = account()
    .answers("emojiSections", [])
    .refuses("createRoom", "Forbidden")
    .answers("createSpace", spaces.books.spaceId);
  const page = await openPage(core);
  await openTab(page, "Create");
  // A name of blanks alone counts as empty: Enter creates nothing, and the button stays disabled.
  await page.keyboard.type("  ");
  await page.keyboard.press("Enter");
  expect(await button(page, "Create").isDisabled()).toBe(true);
  await page.keyboard.type("Town Choir ");
  await dialog(page).getByLabel("Topic").fill(" Altos wanted ");
  await dialog(page).getByText("A room", { exact: true }).click();
  await button(page, "Create").click();
  await dialog(page).getByText("The homeserver refused to create it: refused by the test.").waitFor();
  // The refusal leaves the form as it was, with the blanks from the first typing still in front.
  // Only what is sent gets trimmed.
  expect(await dialog(page).getByLabel("Name").inputValue()).toBe("  Town Choir ");
  await dialog(page).getByRole("button", { name: "Select emoji" }).click();
  // This goes into the emoji picker's search, and Escape closes the picker alone. The dialogue has
  // to stay, since its Create button is pressed next.
  await page.keyboard.type("singer");
  await page.keyboard.press("Escape");

  core.answers("createRoom", rooms.choir.roomId);
  await button(page, "Create").click();
  await isOpen(page, "Town choir");
  expect(await dialog(page).count()).toBe(0);
  // Index 1 is the second attempt, as the refused one was recorded first. The name "  Town Choir "
  // and the topic " Altos wanted " both arrive without their outer blanks.
  expect(core.sent("createRoom")[1]).toEqual(["Town Choir", "Altos wanted"]);

  await openTab(page, "Create");
  await page.keyboard.type("Slow Readers");
  await page.keyboard.press("Enter");
  await page.getByRole("navigation", { name: "Slow Readers" }).waitFor();
  // No kind was chosen this time, so a space is what the form makes by default. A topic left blank
  // is sent as an empty string.
  expect(core.sent("createSpace")).toEqual([["Slow Readers", ""]]);
});

test("an address is looked up as it was typed, and joined only by the button", async () => {
  const core = account().refuses("joinRoom", "Forbidden");
  const page = await openPage(core);
  await openTab(page, "Join");
  await page.keyboard.type(" #choir:talvero.test ");
  await page.keyboard.press("Enter");
  await dialog(page).getByText("Room · 1234 members").waitFor();
  // The second preview differs from the first, so the bare "Room" can appear only when the second
  // search is through.
  core.answers("previewRoom", uncounted);
  await dialog(page).getByLabel("Address").press("Enter");
  await dialog(page).getByText("Room", { exact: true }).waitFor();
  // Enter was pressed twice in the address field by now, and both times it searched and didn't
  // join.
  expect(core.sent("joinRoom")).toEqual([]);

  // A finished search moves the focus to Join. The test waits for that, or Enter would go to the
  // field and search again.
  await button(page, "Join").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  await dialog(page).getByText("You need an invitation to join this room, or you were banned from it.").waitFor();
  // The preview outlasts the refused join, which lets the next click try again at once.
  await dialog(page).getByText("Altos wanted").waitFor();
  core.answers("joinRoom", { roomId: rooms.choir.roomId, isSpace: false });
  await button(page, "Join").click();
  await isOpen(page, "Town choir");
  expect(await dialog(page).count()).toBe(0);
  // Two searches and two joins, one refused and one granted, all carry the address with its
  // blanks: the core gets it just as it was typed.
  const typed = [" #choir:talvero.test "];
  expect([core.sent("checkRoomAddress"), core.sent("previewRoom"), core.sent("joinRoom")]).toEqual([
    [typed, typed],
    [typed, typed],
    [typed, typed],
  ]);
});

test("what is found for an address that was edited meanwhile is never shown beside the new one", async () => {
  const core = account();
  // Holds are used up in order: the first search takes the one to be answered, the second the one
  // to be refused.
  const [preview, refusal] = [core.holds("previewRoom"), core.holds("previewRoom")];
  const page = await openPage(core);
  await openTab(page, "Join");
  await page.keyboard.type("#choir:talvero.test");
  await page.keyboard.press("Enter");
  const { answer } = await preview;
  await page.keyboard.type("s");
  // An edit doesn't end the running call, so Find stays disabled although the field holds a new
  // address.
  expect(await button(page, "Find").isDisabled()).toBe(true);
  answer(choir);
  // Find becoming enabled is the sign that the late answer was dealt with. Looking for leftovers
  // any sooner would prove nothing.
  await expect.poll(() => button(page, "Find").isEnabled()).toBe(true);
  await page.keyboard.press("Enter");
  const { refuse } = await refusal;
  await page.keyboard.type("x");
  // Refuses the address ending in "tests" while the field already ends in "testsx", so its alert
  // must not show either.
  refuse("NotFound");
  await expect.poll(() => button(page, "Find").isEnabled()).toBe(true);
  expect(await dialog(page).getByText("Town choir").count()).toBe(0);
  expect(await dialog(page).getByRole("alert").count()).toBe(0);
  expect(await button(page, "Join").isDisabled()).toBe(true);
});

test("a join or creation that fails once its reader has turned to something else is told in a toast", async () => {
  const core = account();
  const [join, again, creation] = [core.holds("joinRoom"), core.holds("joinRoom"), core.holds("createRoom")];
  const page = await openPage(core);
  await openTab(page, "Join");
  await page.keyboard.type("#choir:talvero.test");
  await page.keyboard.press("Enter");
  await button(page, "Join").click();
  // Resolves once the join has reached the core, so the edit that follows surely falls into the
  // running call.
  const edited = await join;
  await dialog(page).getByLabel("Address").press("End");
  await page.keyboard.type("s");
  // The field now ends in "tests", so the form has no place for this refusal. It must come as a
  // toast that names the room.
  edited.refuse("Forbidden");
  await page.getByText("Town choir: You need an invitation to join this room").waitFor();
  expect(await dialog(page).getByRole("alert").count()).toBe(0);

  // The old address is back, but the edit has cleared its preview. It has to be searched again
  // before Join can be pressed.
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Enter");
  await button(page, "Join").click();
  const closed = await again;
  // This time the whole dialogue goes while the join runs, the other way in which a failure loses
  // its place in the form.
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  closed.refuse("NotFound");
  await page.getByText("Town choir: No room was found at that address.").waitFor();

  await openTab(page, "Create");
  await dialog(page).getByText("A room", { exact: true }).click();
  await dialog(page).getByLabel("Name").fill("Altos");
  await page.keyboard.press("Enter");
  const left = await creation;
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  // Creating follows the same rule as joining: after the dialogue has closed, the toast carries
  // the typed name and the reason.
  left.refuse("Forbidden");
  await page.getByText("Altos: The homeserver refused to create it: refused by the test.").waitFor();
});

test("whoever closes the dialogue or turns to its other tab stays there, and what it makes comes about", async () => {
  const core = account();
  const [first, second] = [core.holds("createRoom"), core.holds("createRoom")];
  const page = await openPage(core);
  await openTab(page, "Create");
  await dialog(page).getByText("A room", { exact: true }).click();
  await dialog(page).getByLabel("Name").fill("Town choir");
  await page.keyboard.press("Enter");
  await dialog(page).getByRole("tab", { name: "Join" }).click();
  await page.keyboard.type("#cho");
  // The room is made while the Join tab shows. Landing there would close the dialogue and cut off
  // the typing, so the result is let go.
  (await first).answer(rooms.choir.roomId);
  await page.waitForTimeout(200);
  await page.keyboard.type("ir");
  // "#cho" and "ir" make "#choir" only if field and focus outlived the late answer.
  expect(await dialog(page).getByLabel("Address").inputValue()).toBe("#choir");

  // Coming back begins the tab anew, so kind and name have to be entered again.
  await dialog(page).getByRole("tab", { name: "Create" }).click();
  await dialog(page).getByText("A room", { exact: true }).click();
  await dialog(page).getByLabel("Name").fill("Town choir");
  await page.keyboard.press("Enter");
  const { answer } = await second;
  await page.keyboard.press("Escape");
  await dialog(page).waitFor({ state: "detached" });
  answer(rooms.choir.roomId);
  await page.waitForTimeout(200);
  // With both rooms made and neither opened, no room was noted as the one to remember.
  expect(core.sent("rememberRoom")).toEqual([]);
});

test("a channel is made in its category, for the space's members or for invited people only", async () => {
  // The first attempt is refused, so that the same filled form can be sent again with another
  // setting.
  const core = account().refuses("createChannel", "InvalidSetting");
  const [growing] = gardenTree.categories;
  const page = await openPage(core);
  await page.getByRole("button", { name: "Create Channel" }).first().click();
  await dialog(page).getByText("in Growing").waitFor();
  await page.keyboard.type(" Night Shift ");
  await page.keyboard.press("Enter");
  await dialog(page).getByText("The category is no longer in the space.").waitFor();
  await dialog(page)
    .getByRole("switch", { name: "Private Channel", description: /^Only invited members/ })
    .click();
  core.answers("createChannel", rooms.welcome.roomId);
  await button(page, "Create Channel").click();
  await isOpen(page, "welcome");
  expect(await dialog(page).count()).toBe(0);
  // The part both attempts share. They differ only in who may enter: the space's members at first,
  // then invited people once the switch was pressed. The name is trimmed and the category stays
  // the same.
  const asked = [spaces.garden.spaceId, "Night Shift"];
  expect(core.sent("createChannel")).toEqual([
    [...asked, "SpaceMembers", growing?.spaceId],
    [...asked, "Invited", growing?.spaceId],
  ]);
});

test("a category has a name alone, and the reader stays where they are", async () => {
  const core = account().answers("createCategory", "!seeds:talvero.test");
  const page = await openPage(core);
  await page.getByRole("navigation").getByRole("button", { name: "Rooftop Garden" }).last().click();
  await page.getByRole("menuitem", { name: "Create Category" }).click();
  // A channel's form offers the Private Channel switch, and a category's has none.
  expect(await dialog(page).getByRole("switch").count()).toBe(0);
  await dialog(page).getByLabel("Category Name").fill("Seeds");
  await page.keyboard.press("Enter");
  await dialog(page).waitFor({ state: "detached" });
  expect(core.sent("createCategory")).toEqual([[spaces.garden.spaceId, "Seeds"]]);
  // Unlike a new channel, a new category isn't opened: the room from before is still on show.
  await isOpen(page, rooms.seedlings.displayName);
});
