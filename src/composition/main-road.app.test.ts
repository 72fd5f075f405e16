/*
 * Takes two new people down the main road with mouse and keyboard: signing in, a private talk, a
 * space with an open room, reply, reaction, edit, picture and thread, then a lost network and a
 * closed app. What one person does is mostly checked on the other's page, which shows that it has
 * travelled. The test is one chain, since later steps look for the messages of earlier ones, and
 * the last part starts Nora's app again and expects the whole talk to be there.
 */
import type { Page } from "playwright-core";
import sharp from "sharp";
import { afterEach, beforeEach, expect, inject, it } from "vitest";
import { signIn } from "../testing/sign-in.ts";
import { choose, messageBox, say, shows } from "../testing/talking.ts";
import { openTwoPeople, type TwoPeople, untilListed } from "../testing/two-people.ts";

let two: TwoPeople;
beforeEach(async () => {
  two = await openTwoPeople(inject("homeserver"), ["Nora Lund", "Emil Brandt"]);
});
afterEach(() => two.close());

/**
 * The name alone isn't enough: the element also has to be marked as loaded, so a picture that is
 * still on its way doesn't end the wait.
 */
const drawn = (page: Page, name: string) => page.getByRole("img", { name }).and(page.locator("[data-picture=Loaded]"));
/**
 * The name picks the row, because several invitations can wait at once: Emil has the one to the
 * space open while he accepts Nora's.
 */
const accept = (page: Page, name: string) =>
  page.getByRole("listitem", { name }).getByRole("button", { name: "Accept" }).click();

it("brings two new people from signing in to a talk that outlives a closed app and a lost network", async () => {
  const { people, runs, network, driver } = two;
  const [nora, emil] = people;
  const space = await driver.createRoom({ name: "Paper Boats", space: true, invite: [nora, emil] });
  await driver.createRoom({ name: "folding", open: true, within: space });
  const norasApp = runs[0].start();
  const [noras, emils] = await Promise.all([norasApp.page(), runs[1].start().page()]);
  await Promise.all([signIn(noras, nora), signIn(emils, emil)]);

  await untilListed(driver, "Emil Brandt");
  await noras.getByRole("button", { name: "Create Message" }).click();
  const dialog = noras.getByRole("dialog");
  await dialog.getByRole("textbox", { name: "Search" }).fill("emil br");
  await noras.getByRole("checkbox", { name: "Emil Brandt" }).click();
  await dialog.getByRole("button", { name: "Create Message" }).click();
  await say(noras, "Nobody else can read this.");
  await accept(emils, "Nora Lund");
  await shows(emils, "Nobody else can read this.");

  await Promise.all([accept(noras, "Paper Boats"), accept(emils, "Paper Boats")]);
  for (const page of [noras, emils]) {
    // Nobody was invited to this room. Both have to find it through the space that they have just
    // joined.
    await page.getByRole("navigation", { name: "Paper Boats" }).getByRole("button", { name: "folding" }).click();
    await page.getByRole("textbox", { name: "Message #folding" }).waitFor();
  }
  await say(noras, "Which paper floats longest?");
  await shows(emils, "Which paper floats longest?");
  await choose(emils, "Which paper floats longest?", "Reply");
  await say(emils, "Baking paper.");
  await shows(noras, "Baking paper.");
  // The pointer goes onto the message before the button for the reaction is clicked.
  await noras.getByText("Baking paper.", { exact: true }).last().hover();
  await noras.getByRole("button", { name: "React with 👍" }).click();
  await emils.getByRole("button", { name: /^👍.*1/ }).waitFor();
  await choose(noras, "Which paper floats longest?", "Edit Message");
  await noras.getByRole("textbox", { name: "Edit message" }).fill("Which paper floats best?");
  await noras.keyboard.press("Enter");
  await emils.getByText("Which paper floats best?").first().waitFor();

  // The picture is made on the spot, 640 by 400 in one colour, so the test needs no file on disk.
  const buffer = await sharp({ create: { width: 640, height: 400, channels: 3, background: "#2a9d8f" } })
    .png()
    .toBuffer();
  await emils.locator("input[type=file]").first().setInputFiles({ name: "boat.png", mimeType: "image/png", buffer });
  await emils.getByText("boat.png").waitFor();
  // Choosing the file doesn't send it yet: its name shows first, and Enter in the message box
  // sends it.
  await messageBox(emils).press("Enter");
  await drawn(noras, "boat.png").waitFor();

  await choose(emils, "Baking paper.", "Create Thread");
  await emils.getByRole("textbox", { name: "Message Baking paper." }).waitFor();
  await say(emils, "It is coated.");
  await noras.getByText("1 reply").click();
  await shows(noras, "It is coated.");

  for (const page of [noras, emils])
    await page.getByRole("complementary", { name: "Thread" }).getByRole("button", { name: "Close" }).click();
  network.disconnect();
  // Both write while the network is cut, and each text is looked for on the other's page only
  // after it is back.
  await say(noras, "Said in a tunnel.");
  await say(emils, "Said meanwhile.");
  await noras
    .getByRole("region", { name: "Notices" })
    .getByText("Offline. Talvero reconnects when the network is back.")
    .waitFor();
  network.connect();
  await shows(emils, "Said in a tunnel.");
  await shows(noras, "Said meanwhile.");

  // Without exact, any button whose name merely contains the word would match too.
  await noras.getByRole("button", { name: "Close", exact: true }).click();
  // The app has to be gone before Emil writes, so that his next message can come only with the new
  // start.
  expect(await norasApp.exitCode).toBe(0);
  await say(emils, "Said to an empty room.");
  const back = await runs[0].start().page();
  for (const text of [
    "Which paper floats best?",
    "Baking paper.",
    "Said in a tunnel.",
    "Said meanwhile.",
    "Said to an empty room.",
  ])
    await shows(back, text);
  await drawn(back, "boat.png").waitFor();
  await back.getByText("1 reply").waitFor();
  await back.getByRole("button", { name: "Direct Messages" }).click();
  await back.getByRole("navigation", { name: "Home" }).getByRole("button", { name: "Emil Brandt" }).click();
  await shows(back, "Nobody else can read this.");
});
