/*
 * Changes the reader's profile through the app and checks it with a friend's own requests to the
 * homeserver, so that what others receive is tested and not just what the page shows. The steps
 * build on one another: name and picture, then the status, then a nickname in one of two rooms.
 * The member list at the end has to bring nickname and status together.
 */
import sharp from "sharp";
import { expect, it } from "vitest";
import { maraAndFriend } from "../../../testing/mara-and-friend.ts";

it("shows a friend the reader's new name, picture and status, and in one room their nickname", async () => {
  const { mara, friend, open } = await maraAndFriend("Odile Marchand");
  const greenhouse = await mara.createRoom({ name: "greenhouse", open: true });
  const shed = await mara.createRoom({ name: "shed", open: true });
  // As a member of both rooms, the friend can read the reader's membership in each and compare
  // them.
  for (const room of [greenhouse, shed]) await friend.join(room);
  const profile = () => friend.call<Record<string, string>>("GET", `/profile/${encodeURIComponent(mara.userId)}`);
  // A room keeps the name a member has in it in their membership event, apart from the main
  // profile. The IDs are encoded because they contain characters such as ":" and become parts of a
  // path.
  const nameIn = async (room: string) => {
    const state = `/rooms/${encodeURIComponent(room)}/state/m.room.member/${encodeURIComponent(mara.userId)}`;
    return (await friend.call<{ displayname?: string }>("GET", state)).displayname;
  };

  const page = await open();
  const reader = page.getByRole("region", { name: "User panel" }).getByRole("button").first();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await reader.click();
  await page.getByRole("menuitem", { name: "Edit Profile" }).click();
  const editor = page.getByRole("dialog", { name: "Full profile" });
  await editor.getByRole("heading", { level: 2 }).getByRole("button").click();
  // The press turned the name into a field with its text selected, so this replaces the old name
  // and isn't added to it.
  await page.keyboard.type("Mara of the Garden");
  await button("Change Avatar").click();
  // Listening starts together with the press, since a chooser that opened before anyone listened
  // would be missed.
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button("Upload Image").click()]);
  const picture = sharp({ create: { width: 400, height: 400, channels: 3, background: "#3ba55c" } });
  await chooser.setFiles({ name: "me.png", mimeType: "image/png", buffer: await picture.png().toBuffer() });
  // The blob address shows that the picked picture is already on the card before anything is
  // saved.
  await editor.locator("img[src^=blob]").first().waitFor();
  await button("Save Changes").click();
  // The bar with this button is there only while something is unsaved. Once it has gone the save
  // is over, and the friend's view can be read without polling.
  await button("Save Changes").waitFor({ state: "detached" });
  expect(await profile()).toMatchObject({
    displayname: "Mara of the Garden",
    avatar_url: expect.stringMatching(/^mxc:/),
  });
  // Nothing is unsaved any more, so the editor lets the dialog close.
  await page.keyboard.press("Escape");

  await reader.click();
  await page.getByRole("menuitem", { name: "Set Custom Status" }).click();
  await page.getByRole("dialog").waitFor();
  await page.keyboard.type("Repotting");
  await page.keyboard.press("Enter");
  await reader.getByText("Repotting").waitFor();
  const presence = `/presence/${encodeURIComponent(mara.userId)}/status`;
  // Presence reaches the friend in its own time, so the test asks until it has arrived.
  await expect.poll(() => friend.call("GET", presence)).toMatchObject({ status_msg: "Repotting" });

  await button("Rooms").click();
  await button("greenhouse").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Change Nickname" }).click();
  await page.getByRole("dialog").waitFor();
  await page.keyboard.type("Head gardener");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The nickname belongs to greenhouse alone. The other room must have the new main name, which
  // shows both that the earlier change reached the rooms and that the nickname didn't spread.
  await expect.poll(() => nameIn(greenhouse)).toBe("Head gardener");
  await expect.poll(() => nameIn(shed)).toBe("Mara of the Garden");

  await button("greenhouse").click();
  const members = page.getByRole("complementary", { name: "Members" });
  await members.getByRole("button", { name: "Head gardener" }).getByText("Repotting").waitFor();
  await members.getByRole("button", { name: "Odile Marchand" }).click();
  await page.getByRole("textbox", { name: "Message @Odile Marchand" }).waitFor();
});
