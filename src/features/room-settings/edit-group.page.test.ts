/*
 * Drives the "Edit Group" dialog in a browser page against a scripted core, and compares the
 * changes sent by updateRoomSettings with what the reader did. One test saves twice with typing in
 * between, the other has the core refuse the name.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RoomSettings } from "../../shared/core-port/rooms.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { conversations, everyRight, livelyAccount } from "../../testing/stories.ts";

const open = auditedPages();
const { roomId } = conversations.hike;
/**
 * The own name is empty while displayName is not, so the field starts empty and shows "Weekend
 * hike" only as its placeholder.
 */
const hike: RoomSettings = {
  ...{ displayName: "Weekend hike", name: "", topic: "Where to?", isSpace: false, avatarIndex: 0, initials: "WH" },
  avatarUrl: "mxc://talvero.test/hike",
};
const account = () =>
  livelyAccount({ shown: { kind: "Home" }, room: conversations.hike })
    .answers("roomSettings", hike)
    .answers("updateRoomSettings", undefined);

const dialog = (page: Page) => page.getByRole("dialog", { name: "Edit Group" });
const save = (page: Page) => dialog(page).getByRole("button", { name: "Save" });
const field = (page: Page) => dialog(page).getByRole("textbox", { name: "Group Name" });

async function openGroup(page: Page): Promise<void> {
  await page.getByRole("heading", { name: "Weekend hike" }).getByRole("button").click();
  await dialog(page).waitFor();
}

async function pickIcon(page: Page): Promise<void> {
  await dialog(page).getByRole("button", { name: "Change Icon" }).click();
  // The wait for the chooser must begin before the click, or its event could pass unseen.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByRole("button", { name: "Upload Image" }).click(),
  ]);
  await chooser.setFiles({ name: "hill.png", mimeType: "image/png", buffer: Buffer.from("hill") });
  // What is pressed before that counts in place of it.
  await dialog(page).locator("img[src^=blob]").waitFor({ state: "attached" });
}

test("a group gets an icon and a name, never a topic; what is typed while it is saved stays to be saved", async () => {
  const core = account();
  const { page, press, audit } = await open(core);
  await openGroup(page);
  expect([await field(page).inputValue(), await field(page).getAttribute("placeholder")]).toEqual(["", "Weekend hike"]);
  await audit("a group's name and icon", dialog(page));

  await pickIcon(page);
  // It takes two presses until no button is left: one icon was just picked, and another is saved
  // under avatarUrl.
  await press("Remove Icon");
  await press("Remove Icon");
  expect(await page.getByRole("button", { name: "Remove Icon" }).count()).toBe(0);
  await pickIcon(page);
  // Blanks alone are no new name, so the change expected below holds the picture and no name.
  await field(page).fill("  ");
  // Held so that "Hike" can be typed while the first save is still under way.
  const saving = core.holds("updateRoomSettings");
  await save(page).click();
  const { args, answer } = await saving;
  const bytes = new Uint8Array(Buffer.from("hill"));
  expect(args).toEqual([roomId, { picture: { kind: "Set", bytes, mimeType: "image/png" } }]);
  await field(page).fill("Hike");
  answer(undefined);
  // The dialog stays open after the first save, because the name typed meanwhile differs from what
  // was sent.
  await expect.poll(() => save(page).isEnabled()).toBe(true);
  await save(page).click();
  await dialog(page).waitFor({ state: "detached" });
  // The icon went with the first save, so the second keeps it and sends the name alone.
  expect(core.sent("updateRoomSettings")[1]).toEqual([roomId, { name: "Hike", picture: { kind: "Keep" } }]);
});

test("a refused name is told and stays; whoever may only rename changes no icon", async () => {
  const core = account()
    .answers("roomCapabilities", { ...everyRight, canChangePicture: false })
    .refuses("updateRoomSettings", "Forbidden", "not allowed");
  const { page, until } = await open(core);
  await openGroup(page);
  expect(await dialog(page).getByRole("button", { name: "Change Icon" }).isDisabled()).toBe(true);
  expect(await page.getByRole("button", { name: "Remove Icon" }).count()).toBe(0);
  // Nothing has been changed yet, so there is nothing to save.
  expect(await save(page).isDisabled()).toBe(true);
  await field(page).fill("Hike");
  await save(page).click();
  await until("The name could not be saved: not allowed.");
  expect([await field(page).inputValue(), await save(page).isEnabled()]).toEqual(["Hike", true]);

  // Takes the place of the standing refusal for one request, so that "Saving…" can be seen before
  // it is refused.
  const saving = core.holds("updateRoomSettings");
  await save(page).press("Enter");
  await dialog(page).getByText("Saving…").waitFor();
  (await saving).refuse("Forbidden", "not allowed");
  // The same element must be the Save button and have the focus: a reader at the keyboard can try
  // again at once.
  await save(page).and(page.locator(":focus")).waitFor();
});
