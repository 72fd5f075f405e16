/*
 * Takes two people, each signed in on a page of their own, through one long story in an encrypted
 * room on a homeserver. A poll is created, voted on and ended, a picture is sent, a message is
 * pinned, and that message then gets a thread. The steps build on one another, so their order
 * matters. Where one person acts, the test often waits on the other's page, which shows that the
 * change has travelled between the devices.
 */
import { expect, inject, it, onTestFinished } from "vitest";
import { colourPicture } from "../../../testing/pictures.ts";
import { signIn } from "../../../testing/sign-in.ts";
import { openTwoPeople } from "../../../testing/two-people.ts";

it("leads two people from a poll to its outcome, and from there to what was pinned, shared and answered", async () => {
  const { people, runs, driver, close } = await openTwoPeople(inject("homeserver"), ["Sunniva Berg", "Anselm Roth"]);
  onTestFinished(close);
  const [sunniva, anselm] = people;
  const club = await driver.createRoom({ name: "club", open: true, encrypted: true });
  // The event replaces the levels as a whole, so the driver lists itself to keep its 100. Pinning
  // writes room state, for which Matrix asks level 50 unless the event says otherwise. He isn't
  // listed and stays at the default.
  await driver.putState(club, "m.room.power_levels", "", { users: { [driver.userId]: 100, [sunniva.userId]: 50 } });
  await Promise.all([sunniva.join(club), anselm.join(club)]);
  const [hers, his] = await Promise.all([runs[0].start().page(), runs[1].start().page()]);
  // One after the other: what she writes before her device has heard of his stays closed to him.
  await signIn(his, anselm);
  await anselm.untilReachable();
  await signIn(hers, sunniva);
  for (const page of [hers, his]) {
    await page.getByRole("button", { name: "Rooms" }).click();
    await page.getByRole("button", { name: "club" }).click();
  }

  await hers.getByRole("button", { name: "Upload a File" }).click();
  await hers.getByRole("menuitem", { name: "Create Poll" }).click();
  await hers.getByRole("textbox", { name: "Question" }).fill("Which day?");
  await hers.getByRole("textbox", { name: "Answer 1" }).fill("Monday");
  await hers.getByRole("textbox", { name: "Answer 2" }).fill("Friday");
  await hers.getByRole("button", { name: "Post" }).click();
  const cardOn = (page: typeof hers) => page.getByRole("group", { name: "Poll: Which day?" });
  for (const page of [his, hers]) {
    await cardOn(page).getByRole("button", { name: "Friday" }).click();
    // Names match by substring unless exact is set, and "Remove Vote" takes this button's place
    // afterwards.
    await cardOn(page).getByRole("button", { name: "Vote", exact: true }).click();
    await cardOn(page).getByRole("button", { name: "Remove Vote" }).waitFor();
  }
  // He sees both votes before she ends the poll, so the outcome rests on 2 of 2 votes for Friday,
  // which gives the 100% below.
  await cardOn(his).getByText("2 votes").first().waitFor();
  await cardOn(hers).click({ button: "right" });
  await hers.getByRole("menuitem", { name: "End Poll" }).click();
  // The menu item and the confirming button share a name, so the button is looked for inside the
  // dialog.
  await hers.getByRole("dialog").getByRole("button", { name: "End Poll" }).click();
  await his.getByText("Winning answer • 100%").waitFor();

  await hers
    .locator("input[type=file]")
    .first()
    .setInputFiles({
      ...{ name: "roof.png", mimeType: "image/png" },
      buffer: Buffer.from(await colourPicture(600, 300, "#287")),
    });
  // Kept to the message list, because the same words also turn up in the dialog of pinned
  // messages.
  const plan = (page: typeof hers) => page.getByRole("list", { name: /^Messages/ }).getByText("We meet here on Friday");
  await hers.getByRole("textbox", { name: "Message #club" }).click();
  await hers.keyboard.type("We meet here on Friday");
  await hers.keyboard.press("Enter");
  await plan(hers).click({ button: "right" });
  await hers.getByRole("menuitem", { name: "Pin Message" }).click();
  await hers.getByRole("button", { name: "Oh yeah. Pin it" }).click();
  await his.locator("[data-unseen-dot]").waitFor();
  await his.keyboard.press("Control+p");
  await his.getByRole("dialog").getByText("We meet here on Friday").waitFor();
  await his.getByRole("dialog").getByRole("button", { name: "Jump" }).click();
  // The dot goes once he has looked at the pins. That may take a moment, hence the polling.
  await expect.poll(() => his.locator("[data-unseen-dot]").count()).toBe(0);

  await his.getByRole("button", { name: "Files" }).click();
  const files = his.getByRole("region", { name: "Files" });
  // Both conditions hold for one element: the picture of this name must itself have loaded.
  await files.getByRole("img", { name: "roof.png" }).and(his.locator("[data-picture=Loaded]")).waitFor();

  await his
    .getByRole("list", { name: /^Messages/ })
    .getByText("We meet here on Friday")
    .click({ button: "right" });
  await his.getByRole("menuitem", { name: "Create Thread" }).click();
  await his.getByRole("textbox", { name: /^Message We meet here/ }).click();
  await his.keyboard.type("I bring the keys");
  await his.keyboard.press("Enter");
  await hers.getByText("1 reply").waitFor();
  await hers.getByRole("button", { name: "Threads" }).click();
  // The s flag lets the dot run across line breaks between the first message and the reply.
  await hers
    .getByRole("dialog")
    .getByRole("button", { name: /We meet here.*I bring the keys/s })
    .click();
  await hers.getByRole("complementary", { name: "Thread" }).getByText("I bring the keys").waitFor();
});
