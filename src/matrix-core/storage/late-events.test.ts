/*
 * Checks how `placeByTime` sorts loose events into a history of two runs, 10 to 30 and 60 to 70,
 * with a gap between them. $5 and $40 find no place: one is older than everything, the other lies
 * in the gap. $80 and $81 do, as nothing is left to load after the newest run.
 */
import { expect, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "./database.ts";
import { EventStore } from "./event-store.ts";
import { placeByTime } from "./late-events.ts";
import { SESSION_TABLES } from "./session-tables.ts";

const ROOM = 1;
const at = (...times: number[]) =>
  times.map((time) => {
    const event: MatrixEvent = {
      event_id: `$${time}`,
      type: "m.room.message",
      sender: "@ada:x",
      origin_server_ts: time,
      content: {},
    };
    return { event };
  });

test("late events go between those of their time, in every run of the history, and not beyond its ends", () => {
  const database = new Database(":memory:", SESSION_TABLES);
  const events = new EventStore(database, new Vault(new Uint8Array(32)));
  events.appendLive(ROOM, at(10, 20, 30), undefined);
  events.appendLive(ROOM, at(60, 70), { before: "b", since: "s" });
  const late = at(5, 11, 12, 25, 40, 61, 80, 81);
  events.addLoose(ROOM, late);
  const ids = late.map(({ event }) => event.event_id);
  expect([...placeByTime(database, ROOM, ids)].sort()).toEqual(["$11", "$12", "$25", "$61", "$80", "$81"]);
  const times = (segment: number) => events.idsBetween(ROOM, segment, undefined, undefined).join(" ");
  expect([times(1), times(2)]).toEqual(["$10 $11 $12 $20 $25 $30", "$60 $61 $70 $80 $81"]);
  // The six are no longer loose, and the other two still have no place.
  expect(placeByTime(database, ROOM, ids)).toEqual([]);
  // A live event must still land behind the rows that were moved.
  events.appendLive(ROOM, at(90), undefined);
  expect(times(2)).toBe("$60 $61 $70 $80 $81 $90");
});
