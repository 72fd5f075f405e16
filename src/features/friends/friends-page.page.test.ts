/*
 * Checks the friends page in a browser: which friends the tabs and the search leave, what is read
 * out, how many rows are drawn and where the keyboard goes when its row or notice disappears. The
 * account starts at Home or is led there, and the scripted core then feeds presence to move
 * friends in and out of the Online tab. Headings with counts serve as the sign that a change has
 * reached the page.
 */
import { expect, test } from "vitest";
import { builtPages } from "../../testing/built-page.ts";
import { person, room } from "../../testing/records.ts";
import { livelyAccount, people } from "../../testing/stories.ts";
import { focusedName, spokenOn } from "../../testing/test-browser.ts";

const openPage = builtPages();

test("the friends who are there come first, and a friend's row opens the conversation", async () => {
  // The refusal carries its own words, which have to turn up in the message to the reader further
  // down.
  const core = livelyAccount({ shown: { kind: "Home" } }).refuses("openDirectMessage", "Network", "no connection");
  const page = await openPage(core);
  const friends = page.getByRole("region", { name: "Friends" });
  const nobody = friends.getByText("No one is online right now.");
  await core.followed("presence");
  await friends.getByRole("button", { name: "Online" }).click();
  expect(await nobody.count(), "before anything is known of them").toBe(0);
  // One known presence is enough for the page to say that nobody is online; before it, silence is
  // right.
  core.feeds("presence", { userId: people.jonas.userId, state: "Offline" });
  await nobody.waitFor();
  // Idle counts as being there, so the heading goes to 1.
  core.feeds("presence", { userId: people.priya.userId, state: "Idle" });
  await friends.getByRole("heading", { name: "Online – 1" }).waitFor();
  await friends.getByRole("button", { name: "All" }).click();
  await friends.getByRole("heading", { name: "All Friends – 4" }).waitFor();
  // The space in front and the capitals must not matter: one of four friends is left, and with
  // them a single Message button.
  await friends.getByRole("textbox", { name: "Search" }).fill(" KOFI");
  await friends.getByRole("heading", { name: "All Friends – 1" }).waitFor();
  await friends.getByRole("button", { name: "Message" }).click();
  await page.getByText("The conversation could not be opened: no connection.").waitFor();
  // The outer list holds the calls and the inner one the arguments, so this also proves that the
  // core was asked just once.
  expect(core.sent("openDirectMessage")).toEqual([[people.kofi.userId]]);
});

test("whoever searches the friends without seeing them hears how many are left, once they have typed", async () => {
  const page = await openPage(livelyAccount({ shown: { kind: "Home" } }));
  const friends = page.getByRole("region", { name: "Friends" });
  await friends.getByRole("button", { name: "All" }).click();
  await friends.getByRole("heading", { name: "All Friends – 4" }).waitFor();
  // Listening starts after the list has settled, so the lists below hold only what the searches
  // make the page say.
  const said = await spokenOn(page);
  await friends.getByRole("textbox", { name: "Search" }).fill("kofi");
  await expect.poll(said).toEqual(["1 result"]);
  await friends.getByRole("textbox", { name: "Search" }).fill("nobody");
  await expect.poll(said).toEqual(["1 result", "No results"]);
});

test("of a thousand friends those near the view are drawn, and the others as the reader comes to them", async () => {
  const friends = Array.from({ length: 1000 }, (_, index) => ({
    person: person(`Friend ${index}`),
    roomId: `!friend-${index}:talvero.test`,
  }));
  const page = await openPage(livelyAccount({ shown: { kind: "Home" } }).starts("friends", friends));
  await page.getByRole("region", { name: "Friends" }).getByRole("button", { name: "All", exact: true }).click();
  const rows = page.getByRole("list", { name: "Friends" }).getByRole("listitem");
  await rows.first().waitFor();
  const before = await rows.count();
  // A loose upper bound: far below a thousand, without fixing how many rows are drawn at first.
  expect(before).toBeLessThan(120);
  // The last row is the last one drawn so far, and coming to it has to bring more.
  await rows.last().scrollIntoViewIfNeeded();
  await expect.poll(() => rows.count()).toBeGreaterThan(before);
});

test("Tab passes the friends in one stop with its buttons, and a friend who goes offline leaves the keyboard on the page", async () => {
  const core = livelyAccount({ shown: { kind: "Home" } });
  const page = await openPage(core);
  const friends = page.getByRole("region", { name: "Friends" });
  for (const { userId } of [people.priya, people.kofi]) core.feeds("presence", { userId, state: "Online" });
  await friends.getByRole("heading", { name: "Online – 2" }).waitFor();
  // Starting in the search field makes the first Tab the one that enters the list.
  await friends.getByRole("textbox", { name: "Search" }).focus();
  const names: unknown[] = [];
  // Tab enters at Priya, ArrowDown moves to Kofi, two Tabs pass his buttons, and the last one
  // leaves the list. Priya's buttons are never met, as only the current row has Tab stops.
  for (const key of ["Tab", "ArrowDown", "Tab", "Tab", "Tab"]) {
    await page.keyboard.press(key);
    names.push(await focusedName(page));
  }
  // Only a part is compared, since a row's name may hold more than the person's name.
  expect(names.slice(0, 2)).toEqual([expect.stringContaining("Priya Nair"), expect.stringContaining("Kofi Mensah")]);
  expect(names.slice(2)).toEqual(["Message", "More", "Mara Lind"]);

  const list = friends.getByRole("list", { name: "Friends" });
  // Goes back to Kofi's More button, so the focus is inside a row when the rows vanish.
  await page.keyboard.press("Shift+Tab");
  core.feeds("presence", { userId: people.priya.userId, state: "Offline" });
  // This empties the tab. With no row left to take the focus, it has to land in the search field
  // and not get lost with the list.
  core.feeds("presence", { userId: people.kofi.userId, state: "Offline" });
  await list.waitFor({ state: "detached" });
  expect(await focusedName(page)).toBe("Search");
});

test("whoever accepts a verification above the friends stays at the notices", async () => {
  const request = { flowId: "flow", userId: people.mara.userId, isOwnDevice: true };
  const core = livelyAccount({ shown: { kind: "Home" } }).starts("encryptionNotice", {
    verification: { kind: "Request", request },
  });
  const page = await openPage(core);
  await page.getByRole("button", { name: "Accept" }).click();
  await core.followed("verification");
  // Takes the request away along with the pressed button. The focus must stay with the notices,
  // although the friends page has a search field to offer.
  core.starts("encryptionNotice", {});
  await page.getByText("Accepted. Waiting for the emoji.").waitFor();
  expect(await focusedName(page)).toBe("Notices");
});

test("whoever comes to Home finds friends and invitations there, and no list that they push down a moment later", async () => {
  const invitation = { ...room("Chess night"), inviterName: "Yuki Tanaka" };
  const core = livelyAccount().starts("invitations", [{ kind: "Reset", values: [invitation] }]);
  const page = await openPage(core);
  const streams = ["invitations", "friends", "presence"] as const;
  // The page must follow all three while a conversation is still open; otherwise Home would have
  // nothing ready.
  for (const stream of streams) await core.followed(stream);
  core.feeds("presence", { userId: people.priya.userId, state: "Idle" });
  // What is asked for only now is long in coming.
  for (const stream of streams) core.starts(stream, () => undefined);
  // Any stream opened from here on stays silent, so what Home shows must have been gathered
  // before.
  await page.getByRole("button", { name: "Direct Messages" }).click();
  await page.getByRole("heading", { name: "Online – 1" }).waitFor();
  await page.getByRole("list", { name: "Invitations" }).getByText("Chess night").waitFor();
});
