/*
 * Builds stores with part or all of the schema's steps and checks what SQLite makes of them. The
 * first test writes damaged rows into a file under the first step alone, closes it, and opens it
 * again with the whole list, so that the later steps run over those rows. The second needs no
 * rows, as it reads only the query plan.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { IS_MESSAGE } from "../attention/unread.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "./database.ts";
import { EventStore } from "./event-store.ts";
import { RoomStore } from "./room-store.ts";
import { SESSION_TABLES } from "./session-tables.ts";

test("a store that took in events unchecked opens without them, and keeps the others", () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-tables-"));
  const file = join(folder, "store.db");
  const open = (tables = SESSION_TABLES) => {
    const database = new Database(file, tables);
    return {
      database,
      rooms: new RoomStore(database),
      events: new EventStore(database, new Vault(new Uint8Array(32))),
    };
  };
  const event = (id: string, more: object): MatrixEvent =>
    ({ event_id: id, type: "a", sender: "@a:x", origin_server_ts: 5, content: {}, ...more }) as MatrixEvent;
  // Only the first step runs here. The stores write into its tables, and the reopening below
  // brings the remaining steps.
  const before = open(SESSION_TABLES.slice(0, 1));
  const room = before.rooms.ensure("!room:x");
  // SQLite's JSON functions take at most 1000 levels of nesting. At 1500, json_valid answers 0,
  // and the step deletes the row before its json_set could fail on it.
  const deep = { a: JSON.parse("[".repeat(1500) + "]".repeat(1500)) };
  // By index: $0 and $1 go for a sender and a type that are no text, $3 for its depth. $2 has only
  // an impossible time, which is replaced, and $4 has nothing wrong.
  const odd = [{ sender: 7 }, { type: 7 }, { origin_server_ts: 2 ** 60 }, { content: deep }, {}];
  before.events.appendLive(
    room,
    odd.map((more, index) => ({ event: event(`$${index}`, more) })),
    undefined,
  );
  // A null sender has the JSON type 'null', not 'text', so this row goes from the state table,
  // while $8 stays for the encryption check.
  before.rooms.setState(room, event("$7", { type: "m.room.name", state_key: "", sender: null }));
  before.rooms.setState(room, event("$8", { type: "m.room.encryption", state_key: "" }));
  // The receipt names $0, whose event is deleted. The receipt stays all the same, and just its
  // time is corrected.
  before.database.run("INSERT INTO receipt VALUES (?, '@a:x', 'm.read', '', '$0', ?)", room, 2 ** 60);
  before.database.run("UPDATE room SET last_activity = ?", 2 ** 60);
  before.database.close();

  const { database, rooms, events } = open();
  const kept = events.idsBetween(room, 1, undefined, undefined).flatMap((id) => events.byId(id)?.event ?? []);
  expect(kept.map((one) => one.event_id)).toEqual(["$2", "$4"]);
  const now = Date.now();
  const times = [
    ...kept.map((one) => one.origin_server_ts),
    rooms.room("!room:x")?.lastActivity,
    database.get<{ time: number }>("SELECT time FROM receipt")?.time,
  ];
  // In minutes before now: $2, the room and the receipt were set to the time of the reopening,
  // hence 0, while $4 keeps its time of 5 ms after the epoch. Rounding absorbs that unixepoch()
  // knows whole seconds only.
  expect(times.map((time) => Math.round((now - (time ?? 0)) / 60_000))).toEqual([0, Math.round(now / 60_000), 0, 0]);
  expect(rooms.state(room, "m.room.name")).toBeUndefined();
  expect(rooms.room("!room:x")?.encryption).toEqual({});
  database.close();
  rmSync(folder, { recursive: true });
});

test("a room's messages are counted by their index, however many are unread", () => {
  const database = new Database(":memory:", SESSION_TABLES);
  const [plan] = database.all<{ detail: string }>(
    `EXPLAIN QUERY PLAN SELECT count(*) FROM event WHERE room = 1 AND segment = 1 AND position > 1 AND ${IS_MESSAGE}`,
  );
  // SQLite takes a partial index only where the query's terms imply the index's own condition.
  // That condition is wrapped in IS TRUE and so counts as a single term, which IS_MESSAGE has to
  // match. If the two drift apart, this text vanishes from the plan.
  expect(plan?.detail).toContain("event_message (room=? AND segment=? AND position>?)");
  database.close();
});
