import { expect, it } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";

it("leads from a name in a room to a role for that person, a first message to them, and their removal", async () => {
  const { mara, friend: ilse, open } = await maraAndFriend("Ilse Brandt");
  const seedlings = await mara.createRoom({ name: "seedlings", open: true });
  await ilse.join(seedlings);
  await ilse.say(seedlings, "The peppers are up!");
  const levels = `/rooms/${encodeURIComponent(seedlings)}/state/m.room.power_levels`;

  const page = await open();
  await page.getByRole("button", { name: "Rooms" }).click();
  await page.getByRole("button", { name: "seedlings" }).click();
  const messages = page.getByRole("list", { name: /^Messages in/ });
  const name = messages.getByRole("button", { name: "Ilse Brandt", exact: true });
  const card = page.getByRole("dialog", { name: "Ilse Brandt", exact: true });
  await name.click();
  await card.getByText("1 Shared Room").waitFor();
  await card.getByRole("button", { name: "Change Role" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Moderator" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Change Role" }).click();
  const levelOfIlse = async () =>
    (await mara.call<{ users: Record<string, number> }>("GET", levels)).users[ilse.userId];
  await expect.poll(levelOfIlse).toBe(50);

  await name.click();
  await card.getByRole("group", { name: "Role" }).getByText("Moderator").waitFor();
  await page.keyboard.type("Shall I water them?");
  await page.keyboard.press("Enter");
  await messages.getByText("Shall I water them?").waitFor();

  await page.getByRole("button", { name: "View Full Profile" }).click();
  await page.getByRole("tab", { name: "Shared Rooms" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "seedlings" }).click();
  await name.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Kick Ilse Brandt" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Kick" }).click();
  await messages.getByText(/removed\s+Ilse Brandt/).waitFor();
});
