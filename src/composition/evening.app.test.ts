/*
 * Plays one long evening on a homeserver of its own: two people use app windows, while two further
 * accounts act through plain calls. The steps build on one another, and later ones look for the
 * texts, votes and replies that earlier ones left, so moving or rewording one can break another
 * far below. At the end the first person signs in from a fresh app run, which has to find it all
 * again. The small locators above the test take the page as an argument, so they serve each window
 * alike.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { startHomeserver } from "../../scripts/homeserver/homeserver.ts";
import { openAppRun } from "../testing/app-run.ts";
import { newAccount, type TestAccount } from "../testing/homeserver.ts";
import { colourPicture } from "../testing/pictures.ts";
import { enterPassword, signIn } from "../testing/sign-in.ts";
import { choose, messageBox, say, shows } from "../testing/talking.ts";
import { openTwoPeople } from "../testing/two-people.ts";

const DAY_MS = 86_400_000;
const daysAgo = (days: number): Date => new Date(Date.now() - days * DAY_MS);

const messages = (page: Page) => page.getByRole("list", { name: /^Messages in/ });
const channels = (page: Page) => page.getByRole("navigation", { name: "Night Kitchen" });
/**
 * An exact name is needed because Playwright otherwise accepts any button whose name contains the
 * text.
 */
const channel = (page: Page, name: string) => channels(page).getByRole("button", { name, exact: true });
/**
 * The image is looked for inside the button, so waiting for this locator means waiting until the
 * space has a picture.
 */
const spacePicture = (page: Page) => page.getByRole("button", { name: "Night Kitchen" }).first().locator("img");
const film = (page: Page) => page.getByRole("group", { name: "boats.webm", exact: true });
const inbox = (page: Page) => page.getByRole("dialog", { name: "Inbox" });
const poll = (page: Page) => page.getByRole("group", { name: "Poll: What do we cook?" });

/**
 * Looks a room up by asking for the names of all joined rooms at once. The answers keep the order
 * of `ids`, so the position of the name is also that of the id. With no match the index is -1 and
 * the result is an empty string.
 */
async function roomNamed(person: TestAccount, name: string): Promise<string> {
  const { joined_rooms: ids } = await person.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  const nameOf = (id: string) =>
    person.call<{ name: string }>("GET", `/rooms/${encodeURIComponent(id)}/state/m.room.name`);
  const names = await Promise.all(ids.map(nameOf));
  return ids[names.findIndex((one) => one.name === name)] ?? "";
}

it("runs a community for an evening, and finds all of it again on a second device", { timeout: 480_000 }, async () => {
  // It lets everybody do only so much in a time, as most homeservers do.
  const { address: homeserver, stop } = await startHomeserver("Own");
  // Each cleanup is registered right after its start, so a failure further down still closes what
  // is running. Vitest runs them in reverse order, so the homeserver stops last.
  onTestFinished(stop);
  const { people, runs, driver: viggo, close } = await openTwoPeople(homeserver, ["Hedda Voss", "Lorenz Aki"]);
  onTestFinished(close);
  const [hedda, lorenz] = people;
  await viggo.setDisplayName("Viggo Storm");
  const elder = await newAccount(homeserver, "elder");
  const cookbook = await elder.createRoom({ name: "cookbook", open: true });
  // Two messages with the same word, one eight days old and one from today, so that the search by
  // date further down has something to leave out.
  await elder.sayAt(daysAgo(8), cookbook, "The sourdough sleeps in the cellar.");
  await elder.say(cookbook, "Who has fed the sourdough today?");
  await hedda.join(cookbook);
  const [heddas, lorenzs] = await Promise.all([runs[0].start().page(), runs[1].start().page()]);
  // Hedda's recovery key is kept for the second device at the end.
  const [recoveryKey] = await Promise.all([signIn(heddas, hedda), signIn(lorenzs, lorenz)]);
  // Works on Hedda's window only and takes the first match, as a name can stand on several
  // buttons.
  const press = (name: string) => heddas.getByRole("button", { name, exact: true }).first().click();
  const fromSpaceMenu = async (entry: string): Promise<void> => {
    await channel(heddas, "Night Kitchen").click();
    await heddas.getByRole("menuitem", { name: entry }).click();
  };
  // Types into whatever has the focus, so the step before must have put it in the right field.
  const enter = async (text: string): Promise<void> => {
    await heddas.keyboard.type(text);
    await heddas.keyboard.press("Enter");
  };

  // A space with a channel for everybody, and one behind the scenes.
  await press("Join or create a space");
  await enter("Night Kitchen");
  await fromSpaceMenu("Create Channel");
  await enter("recipes");
  // The message box of the new channel shows that it was made and opened; the next menu is opened
  // only then.
  await heddas.getByRole("textbox", { name: "Message #recipes" }).waitFor();
  await fromSpaceMenu("Create Category");
  await enter("Behind the scenes");
  await channels(heddas).getByRole("button", { name: "Create Channel" }).click();
  await heddas.getByRole("switch", { name: "Private Channel" }).click();
  // The click on the switch took the focus away, so the name field needs a click of its own before
  // typing.
  await heddas.getByRole("textbox", { name: "Channel Name" }).click();
  await enter("crew");
  await heddas.getByRole("textbox", { name: "Message #crew" }).waitFor();

  // Its picture, and who may do what.
  await fromSpaceMenu("Space Settings");
  await press("Change Picture");
  // The wait for the file chooser begins before the click. Begun afterwards, it could miss the
  // event.
  const [chooser] = await Promise.all([heddas.waitForEvent("filechooser"), press("Upload Image")]);
  const pan = Buffer.from(await colourPicture(256, 256, "#fc5"));
  await chooser.setFiles({ name: "pan.png", mimeType: "image/png", buffer: pan });
  await press("Save Changes");
  // The bar goes once the picture is saved. Moving on to another section earlier would leave
  // unsaved changes behind.
  await heddas.getByRole("region", { name: "Unsaved changes" }).waitFor({ state: "detached" });
  await press("Permissions");
  await press("Advanced permissions");
  const inviting = heddas.getByRole("radiogroup", { name: "Create Invite" });
  await inviting.getByRole("radio", { name: "Moderators" }).click();
  // Polled because the choice need not show as checked at the moment of the click.
  await expect.poll(() => inviting.getByRole("radio", { name: "Moderators" }).isChecked()).toBe(true);
  await heddas.keyboard.press("Escape");
  await spacePicture(heddas).waitFor();

  // People come by its link, and land where everybody talks.
  await press("Invite People");
  const link = heddas.getByRole("textbox", { name: "Invite link" });
  // The field may be there before its link is, so its value is read for good only after this
  // check.
  await expect.poll(() => link.inputValue()).toContain("https://matrix.to/#/");
  const address = await link.inputValue();
  await heddas.keyboard.press("Escape");
  await lorenzs.getByRole("button", { name: "Join or create a space" }).click();
  await lorenzs.getByRole("tab", { name: "Join" }).click();
  // Typed without a click, so the Join tab must give its field the focus by itself.
  await lorenzs.keyboard.type(address);
  await lorenzs.keyboard.press("Enter");
  await lorenzs.getByRole("dialog").getByText("Night Kitchen").waitFor();
  await lorenzs.getByRole("dialog").getByRole("button", { name: "Join" }).click();
  await lorenzs.getByRole("textbox", { name: "Message #recipes" }).waitFor();
  // Hedda still has the crew channel open from creating it, and the talk takes place in recipes.
  await channel(heddas, "recipes").click();
  await say(lorenzs, "I brought an apron.");
  await say(heddas, "Wash your hands first.");

  await choose(heddas, "Wash your hands first.", "Pin Message");
  await press("Oh yeah. Pin it");
  // The dot in Lorenz's window shows that the pin has reached him.
  await lorenzs.locator("[data-unseen-dot]").waitFor();

  await press("Upload a File");
  await heddas.getByRole("menuitem", { name: "Create Poll" }).click();
  await heddas.getByRole("textbox", { name: "Question" }).fill("What do we cook?");
  await heddas.getByRole("textbox", { name: "Answer 1" }).fill("Dumplings");
  await heddas.getByRole("textbox", { name: "Answer 2" }).fill("Pancakes");
  await press("Post");
  // One votes after the other, and each waits for "Remove Vote", which appears once the vote is
  // in. Both choose Dumplings, so the count is 2 and the winner has 2 of 2, the 100% awaited
  // below.
  for (const page of [lorenzs, heddas]) {
    await poll(page).getByRole("button", { name: "Dumplings" }).click();
    await poll(page).getByRole("button", { name: "Vote", exact: true }).click();
    await poll(page).getByRole("button", { name: "Remove Vote" }).waitFor();
  }
  await poll(heddas).getByText("2 votes").first().waitFor();
  // Ending the poll is confirmed in a dialog, hence the second "End Poll".
  await poll(heddas).click({ button: "right" });
  await heddas.getByRole("menuitem", { name: "End Poll" }).click();
  await heddas.getByRole("dialog").getByRole("button", { name: "End Poll" }).click();
  await lorenzs.getByText("Winning answer • 100%").waitFor();

  const buffer = readFileSync("src/testing/boats.webm");
  // The file goes straight into the input element, so no file chooser opens here.
  await lorenzs
    .locator("input[type=file]")
    .first()
    .setInputFiles({ name: "boats.webm", mimeType: "video/webm", buffer });
  await lorenzs.getByText("boats.webm").waitFor();
  // Enter sends the file, so its name has to stand in the window first.
  await messageBox(lorenzs).press("Enter");
  await film(heddas).getByRole("button", { name: "Play", exact: true }).click();
  // The length is awaited after pressing Play, as a sign that the film itself was loaded and not
  // just its name.
  await film(heddas).getByText("/ 0:02").waitFor();

  await choose(lorenzs, "I brought an apron.", "Create Thread");
  // The thread takes its name from the message it hangs on, and so does its message box.
  await lorenzs.getByRole("textbox", { name: "Message I brought an apron." }).waitFor();
  await say(lorenzs, "Two, in fact.");
  // Lorenz's line is the first reply. Hedda's own makes it two, which is the count the second
  // device looks for.
  await messages(heddas).getByText("1 reply").click();
  await heddas.getByRole("textbox", { name: "Message I brought an apron." }).waitFor();
  await say(heddas, "I take the red one.");
  await shows(lorenzs, "I take the red one.");
  // Both close the thread, so that what follows happens in the room again.
  for (const page of [heddas, lorenzs])
    await page.getByRole("complementary", { name: "Thread" }).getByRole("button", { name: "Close" }).click();

  // What was said last week lies in another room.
  await press("Rooms");
  await press("cookbook");
  await heddas.getByRole("textbox", { name: "Search #cookbook" }).click();
  // The first ten characters of the ISO time are the date, here that of two days ago. The message
  // from eight days ago lies before it and today's does not, which gives exactly one result.
  await enter(`sourdough before:${daysAgo(2).toISOString().slice(0, 10)}`);
  const results = heddas.getByRole("region", { name: "Search results" });
  await results.getByRole("heading", { name: "1 Result" }).waitFor();
  await results.getByText("sleeps in the cellar").waitFor();

  // The troublemaker came by the same door.
  const space = decodeURIComponent(new URL(address).hash.replace(/^#\/|\?.*/g, ""));
  // The room id comes from the invite link: "#/" at the front and everything from "?" on are cut
  // off, and the rest is decoded. A hash of "#/!abc%3Ahome?via=home" would give "!abc:home".
  await viggo.join(space);
  // Lorenz is asked because he has joined the channel, and its id shows nowhere in the window.
  const recipes = await roomNamed(lorenz, "recipes");
  await viggo.join(recipes);
  // This message is also what puts Viggo's name among the messages, where Hedda right-clicks it.
  await viggo.say(recipes, "CHEAP PANS!!!");
  await press("Night Kitchen");
  await messages(heddas).getByRole("button", { name: "Viggo Storm" }).first().click({ button: "right" });
  await heddas.getByRole("menuitem", { name: "Kick Viggo Storm" }).click();
  await heddas.getByRole("dialog").getByRole("button", { name: "Kick" }).click();
  // Checked in Lorenz's window, so the removal has gone through the homeserver.
  await messages(lorenzs)
    .getByText(/removed\s+Viggo Storm/)
    .waitFor();

  await press("Settings");
  await press("Appearance");
  await press("Ember Violet");
  // The chosen theme is read from the root element's data attribute.
  await expect.poll(() => heddas.evaluate(() => document.documentElement.dataset.colourTheme)).toBe("EMBER_VIOLET");
  await heddas.keyboard.press("Escape");

  // Behind the scenes nobody else reads along.
  await channel(heddas, "crew").click();
  await heddas.getByRole("textbox", { name: "Message #crew" }).waitFor();
  await say(heddas, "The secret is nutmeg.");
  // Lorenz is still in recipes while Hedda looks at crew, so the mention reaches her in a room she
  // does not have open.
  await messageBox(lorenzs).click();
  await lorenzs.keyboard.type("@hed");
  // Choosing from the list completes the mention; the rest of the message is typed behind it.
  await lorenzs.getByRole("list", { name: "Members matching @hed" }).getByRole("button").click();
  await lorenzs.keyboard.type("it burns!");
  await lorenzs.keyboard.press("Enter");
  await press("Inbox");
  await inbox(heddas).getByRole("tab", { name: "Mentions" }).click();
  await inbox(heddas).getByText("it burns!").waitFor();
  // Jump takes Hedda from crew back to recipes. She has then seen the mention, so the inbox of the
  // second device should be empty.
  await inbox(heddas).getByRole("button", { name: "Jump" }).click();
  await messages(heddas).getByText("it burns!").waitFor();

  // A separate app run that shares nothing with the first window, so whatever it shows has to come
  // from the homeserver and the recovery key.
  const second = await openAppRun();
  onTestFinished(() => second.close());
  const back = await second.start().page();
  await enterPassword(back, hedda);
  await back.getByRole("button", { name: "Enter recovery key" }).click();
  await back.keyboard.type(recoveryKey);
  await back.keyboard.press("Enter");
  // The dialog goes once the key is accepted; until then it would lie over the steps that follow.
  await back.getByRole("dialog").waitFor({ state: "detached" });
  await spacePicture(back).waitFor();
  await back.keyboard.press("Control+i");
  await inbox(back).getByText("You're all caught up!").waitFor();
  // The same keys that opened the inbox close it again.
  await back.keyboard.press("Control+i");
  await back.getByRole("button", { name: "Night Kitchen" }).first().click();
  // A category is a button in the channel list too, so the same locator finds it.
  await channel(back, "Behind the scenes").waitFor();
  await channel(back, "crew").click();
  await shows(back, "The secret is nutmeg.");
  await channel(back, "recipes").click();
  await messages(back).getByText("it burns!").waitFor();
  await messages(back)
    .getByText(/removed\s+Viggo Storm/)
    .waitFor();
  await film(back).getByRole("button", { name: "Play", exact: true }).waitFor();
  await back.getByText("Winning answer • 100%").waitFor();
  await messages(back).getByText("2 replies").click();
  await shows(back, "I take the red one.");
  // `count` does not wait, so this comes after the steps that have loaded the room. The pin was
  // Hedda's own and must not show as unseen here.
  expect(await back.locator("[data-unseen-dot]").count()).toBe(0);
  await back.getByRole("button", { name: "Pinned Messages" }).click();
  await back.getByRole("dialog").getByText("Wash your hands first.").waitFor();
});
