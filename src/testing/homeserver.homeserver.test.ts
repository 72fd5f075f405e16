/*
 * Drives two fresh accounts against the homeserver of the test run: one makes a space with a room
 * in it, the other joins and reads the messages back.
 */
import { expect, inject, test } from "vitest";
import { newAccount } from "./homeserver.ts";

test("two accounts meet in a room of a space", async () => {
  const homeserver = inject("homeserver");
  const [ada, ben] = await Promise.all([newAccount(homeserver, "ada"), newAccount(homeserver, "ben")]);
  const space = await ada.createRoom({ name: "Club", space: true, invite: [ben] });
  const room = await ada.createRoom({ name: "general", invite: [ben], within: space });
  await ben.join(room);
  await ada.chatter(room, 3);
  // `dir=b` reads from the newest event backwards, so message 3 comes first, and the limit of 3
  // leaves out the join before them.
  const { chunk } = await ben.call<{ chunk: { content: { body?: string } }[] }>(
    "GET",
    `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=3`,
  );
  expect(chunk.map((event) => event.content.body)).toEqual(["message 3", "message 2", "message 1"]);
});
