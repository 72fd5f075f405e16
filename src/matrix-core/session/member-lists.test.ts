/*
 * Has a member list overtaken by a gap in the sync while it is being loaded, and checks that
 * `openMemberLists` drops it and asks again. The room lives in a database in memory, and the
 * homeserver's answers come from a queue.
 */
import { expect, test } from "vitest";
import { Database } from "../storage/database.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { ChangeFeed, changesOf, roomChange } from "./changes.ts";
import type { Homeserver } from "./homeserver.ts";
import { openMemberLists } from "./member-lists.ts";

const ROOM = "!room:x";

test("a list that a gap in the sync has overtaken is asked for again, before anything is encrypted for it", async () => {
  const database = new Database(":memory:", SESSION_TABLES);
  const rooms = new RoomStore(database);
  const room = rooms.ensure(ROOM);
  const changes = new ChangeFeed();
  const answers = [["@left:x"], ["@came:x"]];
  const members = async () => {
    const people = answers.shift() ?? [];
    if (answers.length > 0) changes.publish(changesOf(roomChange({ room, roomId: ROOM, gap: true })));
    return people.map((person) => ({
      event_id: `$${person}`,
      type: "m.room.member",
      state_key: person,
      sender: person,
      origin_server_ts: 1,
      content: { membership: "join" },
    }));
  };
  const loadMembers = openMemberLists({ database, rooms, changes, homeserver: { members } as unknown as Homeserver });
  // The second call joins the loading that the first began, so both wait for the same promise.
  await Promise.all([loadMembers(ROOM), loadMembers(ROOM)]);
  expect(rooms.members(room, "join").map(({ userId }) => userId)).toEqual(["@came:x"]);
  expect(answers).toEqual([]);
});
