/*
 * Takes one channel through its whole life in the running app, with rooms on a homeserver instead
 * of scripted answers. Two accounts and a small space are set up first, then everything is done
 * through the page as a reader would do it. At some steps the room's state is fetched from the
 * server directly, so a change counts only once it has arrived there.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";

it("leads from a channel's gear through its name, picture, place, rights and invitations to its end", async () => {
  const { mara, friend: ilse, open } = await maraAndFriend("Ilse Holt");
  const club = await mara.createRoom({ name: "Club", space: true, open: true });
  const games = await mara.createRoom({ name: "Games", space: true, within: club });
  // The friend joins this channel. It is also the one the page falls back to when the other has
  // been deleted.
  const general = await mara.createRoom({ name: "general", open: true, within: club });
  // The friend is invited but never joins, so there is a pending invitation to revoke later.
  const chess = await mara.createRoom({ name: "chess", within: club, invite: [ilse] });
  await ilse.join(general);
  // Room ids contain characters such as "!" and ":", so they are encoded before they go into the
  // path.
  const state = (room: string, type: string) =>
    mara.call<Record<string, unknown>>("GET", `/rooms/${encodeURIComponent(room)}/state/${type}`);

  const page = await open();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  const listed = (name: string) => page.getByRole("button", { name, exact: true });
  await press("Club");
  await listed("chess").click();
  await page.getByRole("heading", { level: 1, name: "chess" }).waitFor();
  await listed("chess").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit Channel" }).click();
  await page.getByLabel("Channel Name").fill("go");
  await page.getByLabel("Channel Topic").fill("Black first");
  await press("Change Picture");
  // Listening starts before the press, so the file chooser can't open unnoticed.
  const [chooser] = await Promise.all([page.waitForEvent("filechooser"), press("Upload Image")]);
  await chooser.setFiles({
    name: "stones.png",
    mimeType: "image/png",
    buffer: readFileSync("src/common/controls/marks/app-icons/dark.png"),
  });
  await page.getByText("New picture: stones.png").waitFor();
  await page.getByRole("combobox", { name: "Category" }).click();
  await page.getByRole("option", { name: "Games" }).click();
  await press("Save Changes");
  await page.getByRole("navigation", { name: "# GO GAMES" }).waitFor();
  await page.getByRole("region", { name: "Unsaved changes" }).waitFor({ state: "detached" });
  expect(await state(chess, "m.room.avatar")).toEqual({ url: expect.stringMatching(/^mxc:/) });
  // A space keeps one m.space.child event per child, with the child's id as state key. Finding it
  // under the new category proves the move.
  expect(await state(games, `m.space.child/${encodeURIComponent(chess)}`)).toMatchObject({ via: ["talvero.test"] });

  await press("Permissions");
  await page.getByRole("switch", { name: "Private Channel" }).click();
  // The join rule "restricted" lets in members of the rooms it names, so turning the switch off
  // opens the channel to its space and not to everybody.
  await expect.poll(() => state(chess, "m.room.join_rules")).toMatchObject({ join_rule: "restricted" });
  await press("Advanced permissions");
  const pins = page.getByRole("radiogroup", { name: "Pin Messages" });
  await pins.getByRole("radio", { name: "Members" }).click();
  // Polled, because the choice changes only after the server has taken the new role.
  await expect.poll(() => pins.getByRole("radio", { name: "Members" }).isChecked()).toBe(true);
  await press("Invites");
  await page.getByRole("listitem", { name: "Ilse Holt" }).getByRole("button", { name: "Revoke" }).click();
  await page.getByRole("dialog", { name: "Revoke Invite" }).getByRole("button", { name: "Revoke" }).click();
  await page.getByText("No one is invited and waiting to join.").waitFor();
  await press("Delete Channel");
  await page.getByRole("dialog", { name: "Delete Channel" }).getByRole("button", { name: "Delete Channel" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The channel is looked for under its new name; the old one left the list with the rename.
  await listed("go").waitFor({ state: "detached" });
  await page.getByRole("heading", { level: 1, name: "general" }).waitFor();
  await page.getByRole("navigation", { name: "Club" }).waitFor();
});
