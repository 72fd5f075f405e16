/*
 * Drives the profile editor in a browser page against a scripted core, from the user panel to the
 * saved profile. Each test first scripts what the core answers or refuses, then opens the page
 * through `editor`, which adds helpers for the dialog to those of the opened page. `edit` has to
 * come before the other helpers, since they look for things inside the dialog. The picture test
 * also compares the count of blob addresses from before and after, which the page keeps on its own
 * window.
 */
import type { Page } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import { auditedPages } from "../../../testing/audited-page.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount, people, rooms, spaces } from "../../../testing/stories.ts";

const open = auditedPages();
const { mara } = people;

/** Counts the addresses that the page makes for pictures and lets go of again. */
const countAddresses = (page: Page) =>
  page.addInitScript(() => {
    // The browser's own functions are taken before they are replaced, so that the replacements can
    // still call them, with `URL` as their `this`.
    const [create, revoke] = [URL.createObjectURL, URL.revokeObjectURL];
    // The replacements and `window.addresses` share this one set, so a later read from the test
    // sees its current content. An address leaves it when it is revoked, while `made` only grows.
    const held = new Set<string>();
    Object.assign(window, { addresses: { made: 0, held } });
    URL.createObjectURL = (blob: Blob) => {
      const url = create.call(URL, blob);
      (window as unknown as { addresses: { made: number } }).addresses.made += 1;
      held.add(url);
      return url;
    };
    URL.revokeObjectURL = (url: string) => {
      held.delete(url);
      revoke.call(URL, url);
    };
  });
const addresses = (page: Page) =>
  page.evaluate(() => {
    const { made, held } = (window as unknown as { addresses: { made: number; held: Set<string> } }).addresses;
    // The set stays in the page and its size is handed out, so the result is two plain numbers
    // that `toEqual` can compare.
    return { made, held: held.size };
  });

async function editor(core: ScriptedCore) {
  // An init script takes effect in documents that load after it is added, so the counting is
  // handed over as preparation instead of being added to the opened page.
  const app = await open(core, { prepare: countAddresses });
  const { page, button } = app;
  const profile = page.getByRole("dialog", { name: "Full profile" });
  const bar = profile.getByRole("region", { name: "Unsaved changes" });
  return {
    ...app,
    profile,
    bar,
    // Null while nobody has tried to leave with unsaved changes. Reading it waits for the bar, so
    // it fails where there is nothing unsaved.
    nudge: () => bar.getAttribute("data-nudge"),
    field: profile.getByRole("textbox", { name: "Display Name" }),
    edit: async () => {
      await page.getByRole("region", { name: "User panel" }).getByRole("button", { name: "Mara Lind" }).click();
      await app.choose("Edit Profile");
    },
    // The name goes to whatever has the focus. So this also relies on the field taking the focus
    // with its old text selected: otherwise " Mara L. " would be added to the old name instead of
    // replacing it.
    rename: async (name: string) => {
      await profile.getByRole("heading", { level: 2 }).getByRole("button").click();
      await page.keyboard.type(name);
      await page.keyboard.press("Enter");
    },
    pickPicture: async (colour: string) => {
      await button("Change Avatar").click();
      const upload = button("Upload Image");
      // The wait has to begin before the click, or the event could pass unseen.
      const [chooser] = await Promise.all([page.waitForEvent("filechooser"), upload.click()]);
      const picture = sharp({ create: { width: 40, height: 40, channels: 3, background: colour } }).png();
      // Read before the file is handed over. Read afterwards, the count might already include the
      // new picture, and the poll below would wait for one more that never comes.
      const { made } = await addresses(page);
      await chooser.setFiles({ name: "me.png", mimeType: "image/png", buffer: await picture.toBuffer() });
      // Until then a save is of the picture before.
      await expect.poll(async () => (await addresses(page)).made).toBeGreaterThan(made);
    },
  };
}

test("changes are kept from being lost, and what is typed while they are saved stays", async () => {
  const core = livelyAccount().answers("setAvatar", undefined);
  const { page, profile, bar, nudge, field, edit, rename, press, button, key, audit } = await editor(core);
  await edit();
  // The blanks at both ends are there to be trimmed: the core is expected to get "Mara L." below.
  await rename(" Mara L. ");
  await audit("the profile editor", profile);
  const marks = [await nudge()];
  // Three ways out: the key, the close button and a click near the left edge of the page. None of
  // them may close the editor now.
  for (const leave of [() => key("Escape"), () => press("Close (Escape)"), () => page.mouse.click(5, 400)]) {
    await leave();
    marks.push(await nudge());
  }
  // The mark alternates, so that a second attempt in a row changes the attribute too: the first
  // gives A, the second B, the third A.
  expect(marks).toEqual([null, "A", "B", "A"]);
  await profile.getByRole("button", { name: "Main Profile" }).click();
  await page.getByRole("menuitemcheckbox", { name: spaces.garden.displayName }).click();
  // Choosing another profile would lose the changes as well, so it is the fourth attempt and gives
  // B. The picker still says "Main Profile" afterwards.
  expect(await nudge()).toBe("B");
  await profile.getByRole("button", { name: "Main Profile" }).waitFor();

  // Set up before the press, so that the save hangs until `answer` is called and the state in
  // between can be looked at.
  const saving = core.holds("setDisplayName");
  const place = await button("Save Changes").boundingBox();
  await press("Save Changes");
  const { args, answer } = await saving;
  expect(args).toEqual(["Mara L."]);
  await bar.getByText("Saving your changes...").waitFor();
  expect(await bar.getByRole("button", { name: "Reset" }).count()).toBe(0);
  expect(await button("Save Changes").boundingBox(), "stays under the pointer").toEqual(place);
  // What is on its way is not lost.
  await key("Escape");
  await profile.waitFor({ state: "detached" });
  // The save ends after its editor has closed, which must not disturb the one that is opened next.
  answer(undefined);
  await edit();
  // The same name counts as a change again, since `ownProfile` gets its new name only further
  // below.
  await rename(" Mara L. ");
  const again = core.holds("setDisplayName");
  await press("Save Changes");
  const { answer: end } = await again;
  // Typed while "Mara L." is on its way. The draft's name then differs from the one sent, so the
  // end of the save must leave it in place.
  await rename("Mara Lindqvist");
  // The new profile arrives before the save is answered. From here on "Mara L." is the saved name,
  // and "Mara Lindqvist" is compared with that.
  core.starts("ownProfile", { ...mara, displayName: "Mara L." });
  end(undefined);
  // The button stays disabled until the running save has ended, even though there is something new
  // to save.
  await expect.poll(() => bar.getByRole("button", { name: "Save Changes" }).isEnabled()).toBe(true);
  await profile.getByRole("heading", { name: "Mara Lindqvist" }).click();
  await key("Escape");
  // No name field is open after this Escape, yet the editor is, as Reset can still be pressed.
  expect(await field.count()).toBe(0);
  await press("Reset");
  await profile.getByRole("heading", { name: "Mara L." }).waitFor();
  await key("Escape");
  await profile.waitFor({ state: "detached" });
});

test("a picture shows before it is saved and after, and its address goes with the editor at the latest", async () => {
  const core = livelyAccount().refuses("setAvatar", "TooLarge", "it is too large");
  const { page, profile, bar, edit, pickPicture, press, until, key } = await editor(core);
  // Taken before the editor opens, so that addresses the page has made for other things don't
  // count.
  const before = await addresses(page);
  await edit();
  const picture = profile.locator("img[src^=blob]");
  await pickPicture("green");
  // The picture is shown twice, as the count below confirms, and waiting for a locator that
  // matches several elements is an error; hence `first`.
  await picture.first().waitFor();
  await press("Save Changes");
  await until("Your picture could not be saved: it is too large");
  await pickPicture("red");
  core.answers("setAvatar", undefined);
  await press("Save Changes");
  await bar.waitFor({ state: "detached" });
  // The saved picture keeps showing from its blob address, since the core's profile has not
  // brought another one.
  expect(await picture.count()).toBe(2);
  await pickPicture("blue");
  await bar.waitFor();
  await profile.getByRole("button", { name: "Change Avatar" }).hover();
  await press("Remove Avatar");
  // The bar goes without a save: the profile has no saved picture, so removing the chosen one
  // leaves nothing to write.
  await bar.waitFor({ state: "detached" });
  await pickPicture("white");
  await press("Reset");
  await pickPicture("black");
  await bar.waitFor();
  await press("Save Changes");
  await bar.waitFor({ state: "detached" });
  await key("Escape");
  await profile.waitFor({ state: "detached" });
  // Five pictures were picked: green, red, blue, white and black. Each made one address, and none
  // is held once the editor is closed, whether its picture was saved, replaced, removed or reset.
  expect(await addresses(page)).toEqual({ made: before.made + 5, held: before.held });
});

test("in a space the reader may have another name, and hears which rooms did not take it", async () => {
  const core = livelyAccount()
    .answers("spaceProfile", { name: "Bo", nameDiffersFromGlobal: true, avatarDiffersFromGlobal: false })
    .refuses("setSpaceProfile", "Forbidden", "you may not");
  const { page, profile, bar, field, edit, until, press, key } = await editor(core);
  await edit();
  await profile.getByRole("button", { name: "Main Profile" }).click();
  await page.getByRole("menuitemcheckbox", { name: spaces.garden.displayName }).click();
  await profile.getByRole("heading", { name: "Bo" }).getByRole("button").click();
  expect(await field.getAttribute("placeholder")).toBe(mara.displayName);
  // An empty name is allowed in a space, unlike in the main profile: it means that the main name
  // shows there again.
  await field.fill("");
  await key("Enter");
  await press("Save Changes");
  await until("Your profile could not be changed in Rooftop Garden: you may not");
  core.answers("setSpaceProfile", [rooms.seedlings.roomId, rooms.welcome.roomId]);
  await press("Save Changes");
  await until("Your profile could not be changed in seedlings, welcome.");
  // Rooms that did not take the profile are reported, but the save counts as done, so nothing is
  // left unsaved.
  await bar.waitFor({ state: "detached" });
  // Both attempts send the same, as the refused one left the draft as it was. The name is
  // undefined because it was emptied, and the picture is kept because it was not touched.
  expect(core.sent("setSpaceProfile")).toEqual(Array(2).fill([spaces.garden.spaceId, undefined, { kind: "Keep" }]));

  // The profile of the next space can't be read, so there is no face to show: the heading falls
  // back to the user id and the name can't be edited.
  core.refuses("spaceProfile", "Network");
  await profile.getByRole("button", { name: spaces.garden.displayName }).click();
  await page.getByRole("menuitemcheckbox", { name: spaces.radio.displayName }).click();
  const name = profile.getByRole("heading", { name: mara.userId }).getByRole("button");
  expect(await name.isDisabled()).toBe(true);
  // An editor that is not ready has nothing unsaved, so it closes at once.
  await key("Escape");
  await profile.waitFor({ state: "detached" });
});

test("what the homeserver does not let the reader change says so", async () => {
  const core = livelyAccount().answers("profileRights", {
    ...{ canChangeName: false, canChangeAvatar: false, canSetCustomStatus: true },
  });
  const { page, profile, edit } = await editor(core);
  await edit();
  const hint = profile.getByText("Your server does not allow this field.");
  await hint.waitFor();
  expect(await profile.getByRole("button", { name: "Change Avatar" }).isDisabled()).toBe(true);
  await profile.getByRole("heading", { name: mara.displayName }).hover();
  await page.getByRole("tooltip", { name: "Your server does not allow this field." }).waitFor();
});
