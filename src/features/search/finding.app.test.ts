/*
 * Drives the app in a browser as one user, while a friend makes the rooms and writes the messages.
 * The steps build on one another: the quick switcher opens the room whose search field is then
 * used, searches jump into the timeline and into a thread, and a mention is opened from the inbox.
 * Waiting for visible elements is what keeps the page and the friend's messages in step.
 */
import { expect, it } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";

it("finds a room by a few letters, a message by who said it, and what is said to the reader in the inbox", async () => {
  const { mara, friend: tilda, open } = await maraAndFriend("Tilda Holm");
  const garden = await tilda.createRoom({ name: "Rooftop Garden", space: true, open: true });
  const welcome = await tilda.createRoom({ name: "welcome", open: true, within: garden });
  const seedlings = await tilda.createRoom({ name: "seedlings", open: true, within: garden });
  for (const room of [garden, welcome, seedlings]) await mara.join(room);
  await tilda.say(seedlings, "The first peppers are up!");
  // Puts forty later messages between the one about peppers and the end of the room, so the jump
  // has to lead back to an older place.
  for (let day = 1; day <= 40; day += 1) await tilda.say(seedlings, `Day ${day}: watered`);

  const page = await open();
  await page.getByRole("button", { name: "Rooftop Garden" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("seedl");
  await page.keyboard.press("Enter");
  const field = page.getByRole("textbox", { name: "Search #seedlings" });
  await field.waitFor();
  // They have never written with one another: Enter would invite her.
  await page.keyboard.press("Control+k");
  const switcher = page.getByRole("dialog", { name: "Quick switcher" });
  await page.keyboard.type("til");
  await switcher.getByRole("listitem", { name: "Tilda Holm" }).waitFor();
  await page.keyboard.press("Enter");
  // The switcher is still used here, so the Enter before must have left it open. "tal" is one
  // letter away from "til" and must find nobody.
  await switcher.getByLabel("Where would you like to go?").fill("tal");
  await switcher.getByText("No results found").waitFor();
  await page.keyboard.press("Escape");

  // Gives the name in full without picking a suggestion, and differs from the message in case and
  // accent; one hit is still expected.
  await field.fill("from:tilda holm PÉPPERS");
  await page.keyboard.press("Enter");
  const results = page.getByRole("region", { name: "Search results" });
  await results.getByRole("heading", { name: "1 Result" }).waitFor();
  await page.keyboard.press("Escape");
  // The next search expects the same "1 Result" heading. Without this wait, the old panel could
  // satisfy that check.
  await results.waitFor({ state: "detached" });
  // Typed without clicking the field first, so the focus has to be there once the results are
  // closed.
  await page.keyboard.type("from:til");
  await page.getByRole("group", { name: "From" }).getByRole("button", { name: "Tilda Holm" }).click();
  await page.keyboard.type("peppers");
  await page.keyboard.press("Enter");
  await results.getByRole("heading", { name: "1 Result" }).waitFor();
  await results.getByRole("button", { name: "Jump" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("region", { name: "Timeline" }).getByText("The first peppers are up!").waitFor();

  const root = await tilda.say(seedlings, "Which beans?");
  // Relates a message to the root as a Matrix thread reply.
  const inThread = { "m.relates_to": { rel_type: "m.thread", event_id: root } };
  await tilda.say(seedlings, "The speckled ones", inThread);
  // Forty more replies follow the one that is searched for, so it is not among the thread's
  // latest.
  for (let at = 1; at <= 40; at += 1) await tilda.say(seedlings, `a vote for ${at}`, inThread);
  await field.fill("speckled");
  await page.keyboard.press("Enter");
  await results.getByText("speckled").waitFor();
  await results.getByRole("button", { name: "Jump" }).focus();
  await page.keyboard.press("Enter");
  await page.getByRole("complementary", { name: "Thread" }).getByText("The speckled ones").waitFor();

  // The mention is carried by the user id in m.mentions, not by the name in the text.
  await tilda.say(welcome, "Mara, come and see", { "m.mentions": { user_ids: [mara.userId] } });
  await page.getByRole("button", { name: "Inbox" }).click();
  const inbox = page.getByRole("dialog", { name: "Inbox" });
  await inbox.getByText("Mara, come and see").waitFor();
  await inbox.getByRole("tab", { name: "Mentions" }).click();
  await inbox.getByRole("button", { name: "Jump" }).click();
  await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
  // Polls because the description may go only some time after the message is opened; null means
  // that the attribute is absent.
  await expect
    .poll(() => page.getByRole("button", { name: "Rooftop Garden" }).first().getAttribute("aria-description"))
    .toBe(null);
});
