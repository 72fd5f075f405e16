/*
 * Plays the life of one community from end to end against a homeserver of its own. Moira and
 * Lorenz act through two running apps, while ten guests act by direct calls to the homeserver. The
 * steps build on each other and can't be reordered: the space and its link come first, then people
 * arrive by invitation, by link and through a group, and then one is kicked, leaves and returns.
 * At the end the space is closed to the uninvited, and a revoked guest is refused.
 */
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { startHomeserver } from "../../scripts/homeserver/homeserver.ts";
import { inBulk, newAccount, type TestAccount } from "../testing/homeserver.ts";
import { signIn } from "../testing/sign-in.ts";
import { messageBox, say, shows } from "../testing/talking.ts";
import { openTwoPeople, untilListed } from "../testing/two-people.ts";

/**
 * The order matters: the first four are invited one by one, the next five join after the group is
 * told, and Jette, the last, stays outside the space until the end.
 */
const NAMES = ["Abel", "Bruna", "Cosmo", "Delia", "Emil", "Frida", "Gustav", "Hanne", "Ilja", "Jette"];
/**
 * For steps that the homeserver's limits on requests can hold up.
 */
const WAITS = { timeout: 120_000 };

const dialog = (page: Page) => page.getByRole("dialog");
const onRail = (page: Page) => page.getByRole("button", { name: "Allotment" }).first();
/**
 * The space's own name is a button in this navigation too, and opens its menu.
 */
const channel = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Allotment" }).getByRole("button", { name, exact: true });

async function joinByLink(page: Page, link: string): Promise<void> {
  await page.getByRole("button", { name: "Join or create a space" }).click();
  await page.getByRole("tab", { name: "Join" }).click();
  // Typed at the keyboard and not filled into a field, so this needs the Join tab to have put the
  // focus in its field.
  await page.keyboard.type(link);
  await page.keyboard.press("Enter");
  await dialog(page).getByRole("button", { name: "Join" }).click();
  await dialog(page).waitFor({ state: "detached" });
}

/** Invites somebody with the open dialogue. "Sent" says that they can come to the channel and to its space. */
async function invite(page: Page, name: string): Promise<void> {
  await page.getByRole("textbox", { name: "Search for friends" }).fill(name);
  const row = dialog(page).getByRole("listitem", { name });
  await row.getByRole("button", { name: "Invite" }).click();
  await row.getByRole("button", { name: "Sent" }).waitFor(WAITS);
}

/** The rooms that somebody is invited to; the homeserver gives the same answer for a while to whoever asks the same. */
async function invitationsOf(person: TestAccount): Promise<string[]> {
  // A random timeout below 1000 ms makes the request differ from the last one, so that a poll does
  // not keep getting the same stored answer.
  const path = `/sync?timeout=${Math.floor(Math.random() * 1000)}`;
  const { rooms } = await person.call<{ rooms?: { invite?: object } }>("GET", path);
  return Object.keys(rooms?.invite ?? {});
}

it("gathers twelve people by invitation, by link and by group, and keeps out whoever was sent away", {
  timeout: 480_000,
}, async () => {
  // It lets everybody do only so much in a time, as most homeservers do.
  const { address: homeserver, stop } = await startHomeserver("Own");
  // Registered before the next step can fail, so that the homeserver is stopped in that case too.
  onTestFinished(stop);
  const { people, runs, driver, close } = await openTwoPeople(homeserver, ["Moira Finch", "Lorenz Aki"]);
  onTestFinished(close);
  const [moira, lorenz] = people;
  // Later steps take guests[index] to be the person called NAMES[index].
  const guests = await inBulk(NAMES.length, async (index) => {
    const guest = await newAccount(homeserver, "guest");
    await guest.setDisplayName(NAMES[index] ?? "");
    return guest;
  });
  const [moiras, lorenzs] = await Promise.all([runs[0].start().page(), runs[1].start().page()]);
  await Promise.all([signIn(moiras, moira), signIn(lorenzs, lorenz)]);
  const press = (name: string) => moiras.getByRole("button", { name, exact: true }).first().click();
  const enter = async (text: string): Promise<void> => {
    await moiras.keyboard.type(text);
    await moiras.keyboard.press("Enter");
  };
  const addChannel = async (name: string): Promise<void> => {
    await channel(moiras, "Allotment").click();
    await moiras.getByRole("menuitem", { name: "Create Channel" }).click();
    await enter(name);
    // The box appears once the channel is open, so the next one is not begun in the middle of
    // this.
    await moiras.getByRole("textbox", { name: `Message #${name}` }).waitFor();
  };
  await press("Join or create a space");
  await enter("Allotment");
  await addChannel("compost");
  await addChannel("seeds");

  // By invitation.
  await Promise.all(NAMES.map((name) => untilListed(driver, name)));
  await press("Invite People");
  const linkField = moiras.getByRole("textbox", { name: "Invite link" });
  // The field can be there before its link is, so its value is polled.
  await expect.poll(() => linkField.inputValue()).toContain("https://matrix.to/#/");
  const link = await linkField.inputValue();
  // The link is percent-encoded. Once decoded, what stands between "#/" and the question mark is
  // the space's id: "#/!abc:home?via=home" gives "!abc:home".
  const [, spaceId = ""] = /#\/([^?]+)/.exec(decodeURIComponent(link)) ?? [];
  for (const [index, guest] of guests.slice(0, 4).entries()) {
    await invite(moiras, NAMES[index] ?? "");
    const rooms = await invitationsOf(guest);
    // One invitation to the channel and one to its space. Each guest accepts both before the next
    // is invited, so none of these is pending when the group's invitations are counted below.
    expect(rooms).toHaveLength(2);
    for (const room of rooms) await guest.join(room);
  }
  await moiras.keyboard.press("Escape");

  // By link: the channels are open.
  await joinByLink(lorenzs, link);
  // Lorenz has had no invitation to this channel; the link to the space is enough while its
  // channels are open.
  await channel(lorenzs, "compost").click();
  await say(lorenzs, "Is this heap taken?");
  await channel(moiras, "compost").click();
  await shows(moiras, "Is this heap taken?");

  // By group, with more people than anybody may invite at once; it hears of the space by its link.
  await press("Direct Messages");
  await press("Create Message");
  for (const name of [...NAMES, "Lorenz Aki"]) {
    await dialog(moiras).getByRole("textbox", { name: "Search" }).fill(name);
    await dialog(moiras).getByRole("checkbox", { name }).click();
  }
  await dialog(moiras).getByRole("textbox", { name: "Group Name" }).fill("Neighbours");
  await press("Create Group Message");
  await moiras.getByRole("textbox", { name: "Message Neighbours" }).waitFor(WAITS);
  const invitedToGroup = async (): Promise<number> => (await Promise.all(guests.map(invitationsOf))).flat().length;
  // One pending invitation for each of the ten guests. Lorenz is in the group as well, but is not
  // among the guests counted.
  await expect.poll(invitedToGroup, WAITS).toBe(10);
  await onRail(moiras).click();
  await press("Invite People");
  await invite(moiras, "Neighbours");
  await moiras.keyboard.press("Escape");
  // Five guests join by the space's id, with no invitation of their own to it. Jette, at index 9,
  // is left out for the last part.
  for (const guest of guests.slice(4, 9)) await guest.join(spaceId);

  // Put out of a channel in the middle of a sentence, one keeps the words to oneself and finds the space open.
  await messageBox(lorenzs).click();
  // Not sent: the box must hold unfinished text at the moment of the kick.
  await lorenzs.keyboard.type("Between us, the");
  await moiras.getByRole("complementary", { name: "Members" }).getByText("Lorenz Aki").click({ button: "right" });
  await moiras.getByRole("menuitem", { name: /^Kick/ }).click();
  await dialog(moiras).getByRole("button", { name: "Kick" }).click();
  await lorenzs.getByText("Moira Finch removed you from compost.").waitFor();
  await lorenzs.getByRole("region", { name: "Friends" }).waitFor();
  await onRail(lorenzs).click();
  // The kick was from compost alone, so the space is still on the rail and opens at the other
  // channel.
  await lorenzs.getByRole("textbox", { name: "Message #seeds" }).waitFor();

  // Whoever leaves and comes back finds it as it was.
  await onRail(lorenzs).click({ button: "right" });
  await lorenzs.getByRole("menuitem", { name: "Leave Space" }).click();
  await dialog(lorenzs).getByRole("button", { name: "Leave Space" }).click();
  // Had the old entry still been there, it could be mistaken for the one that rejoining brings.
  await onRail(lorenzs).waitFor({ state: "detached" });
  await joinByLink(lorenzs, link);
  await lorenzs.getByRole("textbox", { name: "Message #seeds" }).waitFor();

  // Among themselves: whose invitation is revoked stays outside.
  await channel(moiras, "Allotment").click();
  await moiras.getByRole("menuitem", { name: "Space Settings" }).click();
  await press("Permissions");
  const isPrivate = moiras.getByRole("switch", { name: "Private Channel" });
  await isPrivate.click();
  // The click only starts the change; the settings are left once the switch can be used again.
  await expect.poll(() => isPrivate.isEnabled()).toBe(true);
  await moiras.keyboard.press("Escape");
  await press("Invite People");
  await invite(moiras, "Jette");
  await moiras.keyboard.press("Escape");
  await channel(moiras, "compost").click({ button: "right" });
  await moiras.getByRole("menuitem", { name: "Edit Channel" }).click();
  await press("Invites");
  await moiras.getByRole("listitem", { name: "Jette" }).getByRole("button", { name: "Revoke" }).click();
  // The confirming dialogue has a button of the same name as the row's, so it is looked up by its
  // title.
  await moiras.getByRole("dialog", { name: "Revoke Invite" }).getByRole("button", { name: "Revoke" }).click();
  await moiras.getByText("No one is invited and waiting to join.").waitFor();
  // Jette holds no invitation now and the space is no longer open, so knowing its id does not
  // help: the homeserver answers 403.
  await expect(guests.at(-1)?.join(spaceId)).rejects.toThrow("403");
});
