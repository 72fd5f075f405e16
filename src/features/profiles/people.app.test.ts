/*
 * Two journeys through the whole app against a real homeserver, each starting from a person's name
 * in a room's messages. The first changes a role, writes a first message and removes the person;
 * the second verifies a person from two running apps at once. Other people act through their test
 * accounts, while the reader's steps go through the page. The steps build on each other, so their
 * order can't be changed.
 */
import { expect, inject, it, onTestFinished } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";
import { signIn } from "../../testing/sign-in.ts";
import { openTwoPeople } from "../../testing/two-people.ts";

it("leads from a name in a room to a role for that person, a first message to them, and their removal", async () => {
  const { mara, friend: ilse, open } = await maraAndFriend("Ilse Brandt");
  const seedlings = await mara.createRoom({ name: "seedlings", open: true });
  await ilse.join(seedlings);
  await ilse.say(seedlings, "The peppers are up!");
  // The room ID is encoded because it holds characters such as a colon, and has to stay one
  // segment of the path.
  const levels = `/rooms/${encodeURIComponent(seedlings)}/state/m.room.power_levels`;

  const page = await open();
  await page.getByRole("button", { name: "Rooms" }).click();
  await page.getByRole("button", { name: "seedlings" }).click();
  const messages = page.getByRole("list", { name: /^Messages in/ });
  const name = messages.getByRole("button", { name: "Ilse Brandt", exact: true });
  const card = page.getByRole("dialog", { name: "Ilse Brandt", exact: true });
  // The locators above are looked up anew at each use, so `name`, `card` and `messages` still work
  // after the app has moved to another room and back.
  await name.click();
  await card.getByText("1 Shared Room").waitFor();
  await card.getByRole("button", { name: "Change Role" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Moderator" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Change Role" }).click();
  // Asks the homeserver rather than the page, so the test sees the role that was really stored. It
  // is polled because the change arrives some time after the click.
  const levelOfIlse = async () =>
    (await mara.call<{ users: Record<string, number> }>("GET", levels)).users[ilse.userId];
  // 50 is the customary power level of a moderator in Matrix.
  await expect.poll(levelOfIlse).toBe(50);

  // The card is opened again to see that it shows the new role.
  await name.click();
  await card.getByRole("group", { name: "Role" }).getByText("Moderator").waitFor();
  // No field is clicked first: the open card has to have the keyboard already. The message is then
  // awaited in the list of the conversation to which sending it leads.
  await page.keyboard.type("Shall I water them?");
  await page.keyboard.press("Enter");
  await messages.getByText("Shall I water them?").waitFor();

  // Goes back to the room by way of the shared rooms in the full profile, since the kick must
  // happen where Ilse is a member with that name in the messages.
  await page.getByRole("button", { name: "View Full Profile" }).click();
  await page.getByRole("tab", { name: "Shared Rooms" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "seedlings" }).click();
  await name.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Kick Ilse Brandt" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Kick" }).click();
  // `\s+` accepts whatever white space stands between the word and the name, a line break
  // included.
  await messages.getByText(/removed\s+Ilse Brandt/).waitFor();
});

it("leads from a name in a room to that person's verification, which both of their profiles show", async () => {
  const { people, runs, driver, close } = await openTwoPeople(inject("homeserver"), ["Runa Vik", "Otto Hahn"]);
  // Registered right after opening, so both apps are closed even when a later step fails.
  onTestFinished(close);
  const [runa, otto] = people;
  const club = await driver.createRoom({ name: "club", open: true });
  // Both must be members before Otto speaks, or his message would be refused and there would be no
  // name to click.
  await Promise.all([runa.join(club), otto.join(club)]);
  await otto.say(club, "Here I am.");
  const [runas, ottos] = await Promise.all([runs[0].start().page(), runs[1].start().page()]);
  await Promise.all([signIn(runas, runa), signIn(ottos, otto)]);

  await runas.getByRole("button", { name: "Rooms" }).click();
  await runas.getByRole("button", { name: "club" }).click();
  const messages = runas.getByRole("list", { name: /^Messages in/ });
  const name = messages.getByRole("button", { name: "Otto Hahn", exact: true });
  await name.click({ button: "right" });
  await runas.getByRole("menuitem", { name: "Verify" }).click();
  // Otto accepts twice: first on the entry that bears Runa's name, then in the notice that she
  // wants to verify.
  await ottos.getByRole("listitem", { name: "Runa Vik" }).getByRole("button", { name: "Accept" }).click();
  await ottos.getByText("Runa Vik wants to verify.").waitFor();
  await ottos.getByRole("region", { name: "Notices" }).getByRole("button", { name: "Accept" }).click();
  // Each side has to confirm for itself, so the button is pressed in both apps.
  await Promise.all([runas, ottos].map((page) => page.getByRole("button", { name: "They match" }).click()));

  for (const page of [runas, ottos]) await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
  // Otto sees the mark in the profile beside the conversation, Runa on the card that she opens
  // from the name.
  await ottos.getByRole("complementary", { name: "User profile" }).getByRole("img", { name: "Verified" }).waitFor();
  await name.click();
  await runas.getByRole("dialog").getByRole("img", { name: "Verified" }).waitFor();
});
