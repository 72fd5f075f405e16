/*
 * Checks that `putOut` leaves a ban in the store as it stands when another moderator's ban arrived
 * while its own request was failing.
 */
import { expect, test } from "vitest";
import { ChangeFeed } from "../session/changes.ts";
import type { Errand } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Database } from "../storage/database.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { putOut } from "./standing.ts";

test("whoever another moderator has banned in the same moment stays banned by them", async () => {
  const database = new Database(":memory:", SESSION_TABLES);
  const rooms = new RoomStore(database);
  const room = rooms.ensure("!room:t");
  const member = (event_id: string, sender: string, membership: string) =>
    rooms.setState(room, {
      event_id,
      type: "m.room.member",
      state_key: "@eve:t",
      sender,
      origin_server_ts: 1,
      content: { membership },
    });
  member("$join", "@eve:t", "join");
  const homeserver = {
    async ban() {
      // The other ban is stored before the request fails, as if a sync had come in between.
      member("$ban", "@ada:t", "ban");
      throw new HomeserverError({ kind: "Server", message: "bad gateway" });
    },
    // The homeserver confirms the ban, so the error is swallowed and `putOut` goes on to compare
    // with the store.
    stateContent: async () => ({ membership: "ban" }),
  };
  const context = { userId: "@kim:t", database, rooms, changes: new ChangeFeed(), homeserver };
  await putOut({ context } as unknown as Errand, "!room:t", "@eve:t", undefined, "ban");
  expect(rooms.memberIn("!room:t", "@eve:t")?.event).toMatchObject({ event_id: "$ban", sender: "@ada:t" });
});
