/*
 * Follows one reader through the app while a friend acts beside her, from an invitation to an
 * unread mark. The steps build on each other: the channel she opens in the space is the one that
 * gets the message later, when she has moved on to a conversation.
 */
import { expect, it } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";

it("takes a new reader from an invitation into a space, its channels and a first conversation", async () => {
  const { mara, friend: jonas, open } = await maraAndFriend("Jonas Weber");
  const garden = await jonas.createRoom({ name: "Rooftop Garden", space: true });
  await jonas.createRoom({ name: "welcome", open: true, within: garden });
  const seedlings = await jonas.createRoom({ name: "seedlings", open: true, within: garden });
  await jonas.invite(garden, mara);

  const page = await open();
  await page.getByText("Invited by Jonas Weber").waitFor();
  await page.getByRole("button", { name: "Accept" }).click();
  const column = page.getByRole("navigation", { name: "Rooftop Garden" });
  await column.getByRole("button", { name: "seedlings" }).click();
  await page.getByRole("heading", { name: "seedlings", exact: true }).waitFor();
  await column.locator("[aria-current=page]", { hasText: "seedlings" }).waitFor();

  await page.getByRole("button", { name: "Direct Messages" }).click();
  await page.getByRole("button", { name: "Create Message" }).click();
  // The homeserver's directory may not know a new name yet.
  await page.getByRole("dialog").getByRole("textbox", { name: "Search" }).fill(jonas.userId);
  await page.getByRole("checkbox", { name: "Jonas Weber" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Create Message" }).click();
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();

  // Mara has the conversation open by now, so this message reaches a channel out of her sight, and
  // the space's button has to tell of it.
  await jonas.say(seedlings, "The peppers are up!");
  await page.getByRole("button", { name: "Rooftop Garden" }).waitFor();
  // The button is there before the message has arrived, so its description is asked for
  // repeatedly.
  await expect
    .poll(() => page.getByRole("button", { name: "Rooftop Garden" }).getAttribute("aria-description"))
    .toBe("Unread");
});
