import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RequestAnswer, RequestName } from "../../../shared/core-port/requests.ts";
import type { RoomSummary } from "../../../shared/core-port/rooms.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { room } from "../../../testing/records.ts";
import { conversations, livelyAccount, people } from "../../../testing/stories.ts";

const openPage = builtPages();
const invitation = room("Chess night", { inviter: "Yuki Tanaka" });
const { priya, jonas } = conversations;

const account = (open?: RoomSummary) =>
  livelyAccount({ shown: { kind: "Home" }, ...(open && { room: open }) })
    .starts("invitations", [{ kind: "Reset", values: [invitation] }])
    .answers("peopleToAdd", [{ kind: "Person", ...people.priya }]);

const messageBox = (page: Page) => page.getByRole("textbox", { name: /^Message/ });
const row = (page: Page, name: string) =>
  page.getByRole("list", { name: "Direct Messages" }).getByRole("button", { name }).first();
const isOpen = (page: Page, name: string) => page.getByRole("heading", { level: 1, name }).waitFor();

async function newMessage(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Create Message" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("checkbox", { name: people.priya.displayName }).click();
  await dialog.getByRole("button", { name: "Create Message" }).click();
}

async function messageFriend(page: Page): Promise<void> {
  const friends = page.getByRole("region", { name: "Friends" });
  await friends.getByRole("button", { name: "All", exact: true }).click();
  const friend = friends.getByRole("listitem").filter({ hasText: people.priya.displayName });
  await friend.getByRole("button", { name: "Message", exact: true }).click();
}

async function command(page: Page): Promise<void> {
  await row(page, "Weekend hike").click();
  await messageBox(page).pressSequentially("/msg @priya hello");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Enter");
}

const accept = (page: Page) => page.getByRole("button", { name: "Accept" }).click();

const LATE: readonly [string, (page: Page) => Promise<void>, RequestName, RequestAnswer<RequestName>][] = [
  ["accepting an invitation", accept, "acceptInvitation", undefined],
  ["a message to a friend", messageFriend, "openDirectMessage", priya.roomId],
  ["a new message", newMessage, "openDirectMessage", priya.roomId],
  ["a command", command, "sendMarkdown", { kind: "Messaged", roomId: priya.roomId }],
];

test.each(LATE)("%s that ends late leads nobody away who writes elsewhere by then", async (_, ask, request, answer) => {
  const core = account();
  const waiting = core.holds(request);
  const page = await openPage(core);
  await ask(page);
  const { answer: end } = await waiting;
  await page.keyboard.press("Escape");
  await row(page, people.jonas.displayName).click();
  await isOpen(page, people.jonas.displayName);
  await messageBox(page).pressSequentially("half a sen");
  const [places, opened] = [core.sent("roomPlace").length, core.sent("rememberRoom").length];
  end(answer);
  await page.waitForTimeout(200);
  await page.keyboard.type("tence");
  expect(await messageBox(page).innerText()).toBe("half a sentence");
  expect([core.sent("roomPlace").length, core.sent("rememberRoom").length]).toEqual([places, opened]);
});

test("whoever waits for a join is taken there, and whoever writes on where they are is not", async () => {
  const core = account(jonas);
  const [first, second] = [core.holds("acceptInvitation"), core.holds("acceptInvitation")];
  const page = await openPage(core);
  await isOpen(page, people.jonas.displayName);
  await accept(page);
  await messageBox(page).pressSequentially("half a sen");
  (await first).answer(undefined);
  await page.waitForTimeout(200);
  await page.keyboard.type("tence");
  expect(await messageBox(page).innerText()).toBe("half a sentence");
  expect(core.sent("rememberRoom")).toEqual([]);

  await accept(page);
  const { answer } = await second;
  // The second press of a double click.
  await page.getByRole("button", { name: "Accept" }).click({ force: true });
  answer(undefined);
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Rooms" }, invitation.roomId]);
});

test("a card that asks for words stays where it is, though a join ends before the first letter", async () => {
  const core = account(jonas).answers("emojiSections", []);
  const [first, second] = [core.holds("acceptInvitation"), core.holds("acceptInvitation")];
  const page = await openPage(core);
  await isOpen(page, people.jonas.displayName);
  await accept(page);
  const { answer } = await first;
  await page.getByRole("button", { name: /emoji/ }).last().click();
  const search = page.getByRole("combobox", { name: "Find the perfect emoji" });
  await search.waitFor();
  answer(undefined);
  await page.waitForTimeout(200);
  await page.keyboard.type("smi");
  expect(await search.inputValue()).toBe("smi");

  // The first letter comes into the box by way of the button that has the focus.
  await page.keyboard.press("Escape");
  await accept(page);
  await page.keyboard.type("n");
  (await second).answer(undefined);
  await page.waitForTimeout(200);
  await page.keyboard.type("o");
  expect(await messageBox(page).innerText()).toBe("no");
  expect(core.sent("rememberRoom")).toEqual([]);
});
