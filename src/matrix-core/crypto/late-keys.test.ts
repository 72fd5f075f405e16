/*
 * Checks that messages stored as locked are opened when their session's key comes, whichever of
 * the two comes first. The stores and the change feed are real ones over a database in memory,
 * while decryption is faked and goes by the session ids in `keys`. `comes` fills that set before
 * it reports the key, and the feed collects the ids of changed events in `changed`.
 */
import { beforeEach, expect, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { Decrypted } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { type LateKeys, openLateKeys } from "./late-keys.ts";

const ROOM = "!room:x";

let events: EventStore;
let room: number;
let keys: Set<string>;
let late: LateKeys;
let changed: string[];

beforeEach(() => {
  const database = new Database(":memory:", SESSION_TABLES);
  const rooms = new RoomStore(database);
  const changes = new ChangeFeed();
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  room = rooms.ensure(ROOM);
  keys = new Set();
  changed = [];
  changes.follow((step) => changed.push(...(step.rooms.get(ROOM)?.changedEvents ?? [])));
  late = openLateKeys({ database, rooms, events, changes, decrypt, onDecrypted: () => undefined });
});

const decrypt = async (_: string, { content }: MatrixEvent): Promise<Decrypted> =>
  keys.has(String(content.session_id)) ? { type: "m.room.message", content: { body: "clear" } } : { locked: "keys" };

const locked = (id: string, session: string) => ({
  event: {
    event_id: id,
    type: "m.room.encrypted",
    sender: "@a:x",
    origin_server_ts: 1,
    content: { session_id: session },
  },
  clear: { locked: "keys" } as const,
});

const comes = (session: string): void => {
  keys.add(session);
  late.keyCame(ROOM, session);
};

test("a key opens the messages that waited for it, and tells which", async () => {
  events.appendLive(room, [locked("$1", "one"), locked("$2", "two"), locked("$3", "one")], undefined);
  comes("one");
  // One turn of the event loop is enough: the fake decryption and the queue wait on promises only,
  // and these settle before `setImmediate` fires.
  await new Promise(setImmediate);
  expect(changed.sort()).toEqual(["$1", "$3"]);
  expect(events.byId("$2")?.locked).toBe("keys");
});

test("a message that was tried just before its key came, and is written just after it, is opened too", async () => {
  comes("one");
  // The key's own round ends here with nothing found. Only the later write can open the message,
  // by the session id that is still remembered as recent.
  await new Promise(setImmediate);
  events.appendLive(room, [locked("$1", "one")], undefined);
  await new Promise(setImmediate);
  expect(changed).toEqual(["$1"]);
  expect(events.byId("$1")?.event.content).toEqual({ body: "clear" });
});
