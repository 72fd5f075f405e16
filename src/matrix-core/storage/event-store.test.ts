/*
 * Checks how a room's history is stored, sealed, related, redacted and joined, by running the
 * event store on a real database built from SESSION_TABLES. The setup replaces the shared
 * `database`, `events` and `room` before each test, so a test begins with an empty history. Events
 * enter through appendLive, addPage or addLoose and are then judged by what the reading methods
 * give back. Some tests put a new store or database into the shared variables halfway, to show
 * what outlives a restart or an update because it lies in the tables.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "./database.ts";
import { EventStore } from "./event-store.ts";
import { RoomStore } from "./room-store.ts";
import { SESSION_TABLES } from "./session-tables.ts";

let database: Database;
let events: EventStore;
let room: number;

beforeEach(() => {
  database = new Database(":memory:", SESSION_TABLES);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  room = new RoomStore(database).ensure("!room:x");
});

/**
 * The time comes from the id, so "$12" is sent at 12 and an id without a number, such as "$own",
 * at 0. `more` is spread last and replaces `content` whole.
 */
const message = (id: string, more: Partial<MatrixEvent> = {}): MatrixEvent => ({
  event_id: id,
  type: "m.room.message",
  sender: "@a:x",
  origin_server_ts: Number(id.slice(1)) || 0,
  content: { body: id },
  ...more,
});

test("an encrypted event's words lie sealed on the disk, and come with its relation", () => {
  const wire = { "m.relates_to": { rel_type: "m.replace", event_id: "$0" }, ciphertext: "x", session_id: "s" };
  const event = message("$1", { type: "m.room.encrypted", content: wire });
  events.appendLive(room, [{ event, clear: { locked: "keys" } }], undefined);
  expect(events.locked(room, 10, "s")).toHaveLength(1);
  expect(events.byId("$1")).toMatchObject({ locked: "keys", encrypted: true, event: { type: "m.room.encrypted" } });

  events.unlock(event, { type: "m.room.message", content: { body: "a secret" } });
  // The clear content names no relation. It was stored from the wire content while the event was
  // still locked, and reading puts it back beside the clear body.
  expect(events.related("$0", "m.replace").map((stored) => stored.event)).toMatchObject([
    { type: "m.room.message", content: { body: "a secret", "m.relates_to": { event_id: "$0" } } },
  ]);
  expect(events.locked(room, 10, "s")).toEqual([]);
  // The casts matter: a blob would turn into a list of numbers in the JSON, and the words could
  // not be found there even if they lay open.
  const rows = JSON.stringify(database.all("SELECT CAST(event AS TEXT), CAST(clear AS TEXT) FROM event"));
  expect(rows).not.toContain("a secret");
});

/** A message of a session as it goes over the wire: its number, seven bits to a byte, and what nobody can read. */
function encrypted(id: string, index: number): MatrixEvent {
  const bytes = [3, 8];
  for (let rest = index; ; rest >>>= 7) {
    // The lowest seven bits go first, and the high bit says that more follow: 300 becomes 172, 2.
    // The push comes before the check, so 0 still gets its one byte.
    bytes.push(rest > 127 ? (rest & 127) | 128 : rest);
    if (rest <= 127) break;
  }
  // Nothing here depends on the id, so two events with the same index carry the same ciphertext.
  const ciphertext = Buffer.from([...bytes, 18, 16, ...new Uint8Array(16).fill(index)])
    .toString("base64")
    .replace(/=+$/, "");
  return message(id, { type: "m.room.encrypted", content: { session_id: "s", ciphertext } });
}
const clear = { type: "m.room.message", content: { body: "I pay for everybody" } };
/**
 * Gives undefined for an unknown event too, not just for a readable one.
 */
const lockOf = (id: string) => events.byId(id)?.locked;

// The numbers lie on both sides of the step from one byte to two (127 and 128) and reach three
// bytes (20,000) and four (3,000,000).
test.each([0, 1, 127, 128, 300, 20_000, 3_000_000])("message %i of a session is read under one event only", (index) => {
  const first = encrypted("$1", index);
  events.appendLive(room, [{ event: first, clear }], undefined);
  events.appendLive(room, [{ event: encrypted("$2", index + 1), clear }], undefined);
  // It comes again by itself, in a page of the history, and after a restart.
  events.addLoose(room, [{ event: first, clear }]);
  // The new store has no memory of its own, so "$1" keeps its claim on the message only through
  // the read_message table.
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  const live = events.live(room)?.segment ?? 0;
  // Pages come newest first. "$0" is new but repeats the index that "$1" holds, so it is locked;
  // "$1" already has its place in the live segment and is skipped.
  events.addPage(
    room,
    live,
    [encrypted("$0", index), first].map((event) => ({ event, clear })),
    undefined,
  );
  expect(["$0", "$1", "$2"].map(lockOf)).toEqual(["repeated", undefined, undefined]);

  // Whose key comes late is no other matter, nor does it help that the first event is deleted.
  events.redact(room, message("$9", { type: "m.room.redaction", redacts: "$1" }));
  // "$3" repeats the index of the deleted "$1", whose claim a redaction leaves in place. "$4"
  // takes index + 2, as "$2" holds index + 1.
  const later = [encrypted("$3", index), encrypted("$4", index + 2)];
  events.appendLive(
    room,
    later.map((event) => ({ event, clear: { locked: "keys" } })),
    undefined,
  );
  expect(later.map((event) => events.unlock(event, clear))).toEqual([false, true]);
  expect(["$3", "$4"].map(lockOf)).toEqual(["repeated", undefined]);
  // "$0" and "$3" are still locked, but "repeated" is final, so they are not listed as waiting for
  // a key.
  expect(events.locked(room, 10)).toEqual([]);
});

test("what was read before an update is not read again under another event", () => {
  const file = join(mkdtempSync(join(tmpdir(), "talvero-store-")), "store.db");
  onTestFinished(() => rmSync(dirname(file), { recursive: true }));
  const before = new Database(file, SESSION_TABLES.slice(0, 6));
  // Written by hand, so no store has claimed the message for "$1". The one byte in `clear` is not
  // sealed text, and nothing in this test opens it.
  before.run(
    `INSERT INTO event (room, segment, position, event_id, sender, time, type, event, clear)
     VALUES (1, 1, 1, '$1', '@a:x', 1, 'm.room.message', ?, x'00')`,
    JSON.stringify(encrypted("$1", 300)),
  );
  before.close();
  database = new Database(file, SESSION_TABLES);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  // "$2" can only lose here if opening the file with the full list of tables entered index 300 for
  // "$1". Index 301 is free, and the same object comes back.
  expect(events.unlessRepeated({ event: encrypted("$2", 300), clear }).clear).toEqual({ locked: "repeated" });
  expect(events.unlessRepeated({ event: encrypted("$2", 301), clear }).clear).toBe(clear);
  database.close();
});

test("what an earlier version had read around a single message becomes a part of the history that comes to it", () => {
  const file = join(mkdtempSync(join(tmpdir(), "talvero-store-")), "store.db");
  onTestFinished(() => rmSync(dirname(file), { recursive: true }));
  const before = new Database(file, SESSION_TABLES.slice(0, 9));
  before.run("INSERT INTO segment VALUES (1, 1, 't1', 't3'), (1, 2, 't8', NULL)");
  for (const [segment, id] of [
    [1, 2],
    [2, 9],
  ]) {
    before.run(
      `INSERT INTO event (room, segment, position, event_id, sender, time, type, event)
       VALUES (1, ?, 1, ?, '@a:x', 1, 'm.room.message', ?)`,
      segment ?? 0,
      `$${id}`,
      JSON.stringify(message(`$${id}`)),
    );
  }
  before.close();
  database = new Database(file, SESSION_TABLES);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  const page = ["$8", "$2", "$1"].map((id) => ({ event: message(id) }));
  // "$9" lies at 1, so "$8" goes to 0, "$2" to -1 and "$1" to -2. "$2" is moved rather than
  // skipped only if runOf finds no lasting place for it, which needs the 't3' of segment 1 to have
  // become empty when the file was opened anew.
  events.addPage(1, 2, page, undefined);
  expect(events.idsBetween(1, 2, undefined, undefined)).toEqual(["$1", "$2", "$8", "$9"]);
  // Segment 1 lost its only event to the move, and an emptied segment is deleted.
  expect(database.all("SELECT segment FROM segment")).toEqual([{ segment: 2 }]);
  database.close();
});

test("a history that reaches the room's creation is complete without asking for more", () => {
  const create = message("$0", { type: "m.room.create", state_key: "" });
  const gap = { before: "token", since: "since" };
  // The first event is the oldest. As it is the creation, the gap's token is dropped.
  events.appendLive(room, [{ event: create }, { event: message("$1") }], gap);
  expect(events.live(room)?.before).toBeUndefined();

  // A gap with a `since` closes the live segment and begins another, which keeps the token because
  // "$2" is no creation.
  events.appendLive(room, [{ event: message("$2") }], gap);
  expect(events.live(room)?.before).toBe("token");
});

test("a redaction takes the words away for good, and leaves a room what it rests on", () => {
  const topic = message("$1", { type: "m.room.topic", state_key: "", content: { topic: "gone" } });
  const member = message("$2", {
    type: "m.room.member",
    state_key: "@a:x",
    content: { membership: "join", displayname: "gone" },
  });
  events.appendLive(
    room,
    [message("$0"), topic, member].map((event) => ({ event })),
    undefined,
  );
  // The target is named inside `content` here and at the top level further down; redact accepts
  // both.
  for (const redacts of ["$0", "$1", "$2"]) {
    expect(events.redact(room, message("$9", { type: "m.room.redaction", content: { redacts } }))).toMatchObject({
      event_id: redacts,
    });
  }
  expect(["$0", "$1", "$2"].map((id) => events.byId(id)?.event.content)).toEqual([{}, {}, { membership: "join" }]);
  expect(events.redact(room, message("$9", { type: "m.room.redaction", redacts: "$unknown" }))).toBeUndefined();
});

test("what was sent by a clock that is ahead takes its place among the others once it has come back", () => {
  const vote = (id: string, time: number) => ({
    event: message(id, {
      origin_server_ts: time,
      content: { "m.relates_to": { rel_type: "m.reference", event_id: "$poll" } },
    }),
  });
  events.addLoose(room, [vote("$own", 900)]);
  // "$own" is known already, so it is moved, and both its time column and the time inside its JSON
  // change. With 900 left in the column it would sort behind "$later".
  events.appendLive(room, [vote("$own", 10), vote("$later", 20)], undefined);
  const order = events.related("$poll", "m.reference").map(({ event }) => [event.event_id, event.origin_server_ts]);
  expect(order).toEqual([
    ["$own", 10],
    ["$later", 20],
  ]);
});

test.each(["m.thread", "m.replace"])("a message that is about itself by %s stands for itself", (rel_type) => {
  const content = { body: "me", "m.relates_to": { rel_type, event_id: "$1" } };
  events.appendLive(room, [{ event: message("$1", { content }) }], undefined);
  // The relation is dropped on writing; otherwise the message would be listed among its own
  // replies or edits.
  expect([events.byId("$1")?.relation, events.related("$1")]).toEqual([undefined, []]);
});

test("nothing of another room touches a message", () => {
  const other = new RoomStore(database).ensure("!other:x");
  const about = (id: string, type: string): MatrixEvent =>
    message(id, { content: { body: id, "m.relates_to": { rel_type: type, event_id: "$1" } } });
  events.appendLive(room, [{ event: message("$1") }, { event: about("$2", "m.thread") }], undefined);
  events.appendLive(other, [{ event: about("$3", "m.thread") }, { event: about("$4", "m.annotation") }], undefined);
  // The target is looked up by id and room together, so a redaction from elsewhere finds nothing
  // and writes nothing.
  expect(events.redact(other, message("$5", { type: "m.room.redaction", redacts: "$1" }))).toBeUndefined();
  expect(events.byId("$1")?.event.content).toEqual({ body: "$1" });
  // "$3" and "$4" name "$1" as well, but once "$1" is known only events of its own room count.
  expect(events.related("$1").map(({ event }) => event.event_id)).toEqual(["$2"]);
  expect(events.related("$1", "m.annotation")).toEqual([]);
  expect(events.threadIds("$1", 0)).toEqual(["$2"]);
});

test("a room of a step that could not be written gives its number to the next one, and nothing else", () => {
  const rooms = new RoomStore(database);
  expect(() =>
    database.transaction(() => {
      rooms.ensure("!lost:x");
      rooms.ensure("!lost:x");
      throw new Error("the disk is full");
    }),
  ).toThrow("full");
  const next = rooms.ensure("!next:x");
  // The rollback frees the number, and "!next:x" may take it. If `rooms` still remembered it for
  // "!lost:x", two rooms would share one history.
  expect(rooms.ensure("!lost:x")).not.toBe(next);
});
