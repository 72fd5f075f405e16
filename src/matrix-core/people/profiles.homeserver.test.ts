/*
 * Runs against a real homeserver and checks which rooms take over a changed profile. Of three
 * rooms, club gets a nickname through the reader, choir gets its own name and picture through a
 * member event, and attic keeps the plain profile. After each round of changes the member events
 * that the reader has synced are compared.
 */
import { expect, inject, test } from "vitest";
import { newAccount } from "../../testing/homeserver.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { syncedReader } from "../../testing/plain-reader.ts";

test("a new name or picture leaves alone the rooms that show another one", async () => {
  const kim = await newAccount(inject("homeserver"), "kim");
  await kim.setDisplayName("Kim");
  const [club, choir, attic] = [
    await kim.createRoom({ name: "club" }),
    await kim.createRoom({ name: "choir" }),
    await kim.createRoom({ name: "attic" }),
  ];
  const reader = await syncedReader(kim);
  const { rooms } = reader.context;
  /** The name and picture that a room shows, and the name before. */
  const shownIn = (room: string) => () => {
    const { content, unsigned } = rooms.member(rooms.ensure(room), kim.userId)?.event ?? {};
    // An empty picture address counts as no picture.
    return [content?.displayname, content?.avatar_url || undefined, unsigned?.prev_content?.displayname];
  };
  await reader.setRoomNickname(club, "Captain");
  const alto = { membership: "join", displayname: "Alto", avatar_url: "mxc://x/alto" };
  await kim.putState(choir, "m.room.member", kim.userId, alto);
  await expect.poll(shownIn(choir)).toContain("Alto");

  await reader.setDisplayName("Kimberly");
  await reader.setDisplayName("Kim Bell");
  // The name before shows that the new profile name did reach this room and that the nickname was
  // then put back over it.
  await expect.poll(shownIn(club)).toEqual(["Captain", undefined, "Kim Bell"]);
  await expect.poll(shownIn(choir)).toEqual(["Alto", "mxc://x/alto", "Kim Bell"]);
  await expect.poll(shownIn(attic)).toContain("Kim Bell");

  // The reader may give a name up while the homeserver is still at it.
  await expect(reader.setAvatar(Buffer.from("words"))).rejects.toThrow("the file is no picture that can be shown");
  await reader.setAvatar(await colourPicture(8, 8, "red"));
  // Without a name the nickname is given up, so club must end with the profile's name and the new
  // picture, while choir keeps its own.
  await reader.setRoomNickname(club);
  const picture = expect.stringMatching(/^mxc:/);
  await expect.poll(shownIn(choir)).toEqual(["Alto", "mxc://x/alto", "Kim Bell"]);
  await expect.poll(shownIn(club)).toEqual(["Kim Bell", picture, expect.anything()]);
});
