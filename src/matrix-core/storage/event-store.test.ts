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

const message = (id: string, more: Partial<MatrixEvent> = {}): MatrixEvent => ({
  event_id: id,
  type: "m.room.message",
  sender: "@a:x",
  origin_server_ts: Number(id.slice(1)) || 0,
  content: { body: id },
  ...more,
});

/**
 * A room on a server: a history that grows, and paging positions, each the number of events before it. A position at
 * the newest end leads nowhere yet.
 */
function serverRoom() {
  const history: MatrixEvent[] = [];
  const incoming = (from: number, to: number) => history.slice(Math.max(0, from), to).map((event) => ({ event }));
  return {
    history,
    grow(count: number): void {
      for (let added = 0; added < count; added += 1) history.push(message(`$${history.length}`));
    },
    incoming,
    page(direction: "backwards" | "forwards", from: string, limit: number) {
      const at = Number(from);
      if (direction === "backwards") {
        return { chunk: incoming(at - limit, at).reverse(), end: at > limit ? String(at - limit) : undefined };
      }
      return { chunk: incoming(at, at + limit), end: at + limit < history.length ? String(at + limit) : undefined };
    },
  };
}

const segments = (): number[] =>
  database.all<{ segment: number }>("SELECT segment FROM segment WHERE room = ?", room).map((row) => row.segment);
const idsOf = (segment: number): string[] => events.page(room, segment, 10_000).map(({ event }) => event.event_id);

test.each([1, 2, 3, 4, 5, 6])(
  "whatever is read of a history in whatever order, its runs have no gap (seed %i)",
  (seed) => {
    let state = seed * 7919;
    const upTo = (count: number): number => {
      state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
      return (state >> 8) % count;
    };
    const oneOf = (count: number): [number, number] => {
      const index = upTo(count);
      return [index, index + 1];
    };
    const server = serverRoom();
    server.grow(150);
    let synced = server.history.length - 5;

    /** Everything that the client has not heard of, or after a long absence only the newest of it. */
    const sync = (): void => {
      const news = server.history.length - synced;
      const limit = 10;
      const since = synced === server.history.length - 5 && segments().length === 0 ? undefined : String(synced);
      const isLimited = news > limit || since === undefined;
      const from = isLimited ? server.history.length - Math.min(limit, news) : synced;
      events.appendLive(
        room,
        server.incoming(from, server.history.length),
        isLimited ? { before: String(from), since } : undefined,
      );
      synced = server.history.length;
    };
    const readOn = (segment: number, direction: "backwards" | "forwards"): void => {
      const ends = events.segment(room, segment);
      const from = direction === "backwards" ? ends?.before : ends?.after;
      if (!from) return;
      const { chunk, end } = server.page(direction, from, 1 + upTo(20));
      events.addPage(room, segment, direction, chunk, end);
    };
    const check = (): void => {
      const seen = new Set<string>();
      for (const segment of segments()) {
        const ids = idsOf(segment);
        const first = Number(ids[0]?.slice(1) ?? 0);
        expect(ids).toEqual(ids.map((_, index) => `$${first + index}`));
        for (const id of ids) expect(seen.has(id)).toBe(false);
        for (const id of ids) seen.add(id);
      }
    };

    sync();
    for (let round = 0; round < 120; round += 1) {
      const choice = upTo(10);
      const some = segments()[upTo(segments().length)] ?? 0;
      if (choice < 2) {
        server.grow(upTo(30));
        sync();
      } else if (choice < 3) {
        const at = upTo(server.history.length);
        if (!events.placeOf(`$${at}`)?.segment) {
          const [from, to] = [Math.max(0, at - 5), Math.min(at + 5, server.history.length)];
          events.addAround(room, server.incoming(from, to), { before: String(from), after: String(to) });
        }
      } else if (choice < 4) events.addLoose(room, server.incoming(...oneOf(server.history.length)));
      else readOn(some, choice < 7 ? "backwards" : "forwards");
      check();
    }
    for (let live = events.live(room); live?.before !== undefined; live = events.live(room)) {
      readOn(live.segment, "backwards");
    }
    check();
    expect(segments()).toHaveLength(1);
    expect(idsOf(segments()[0] ?? 0)).toHaveLength(server.history.length);
  },
);

test("an encrypted event's words lie sealed on the disk, and come with its relation", () => {
  const wire = { "m.relates_to": { rel_type: "m.replace", event_id: "$0" }, ciphertext: "x", session_id: "s" };
  const event = message("$1", { type: "m.room.encrypted", content: wire });
  events.appendLive(room, [{ event, clear: { locked: "keys" } }], undefined);
  expect(events.locked(room, 10, "s")).toHaveLength(1);
  expect(events.byId("$1")).toMatchObject({ locked: "keys", encrypted: true, event: { type: "m.room.encrypted" } });

  events.unlock(event, { type: "m.room.message", content: { body: "a secret" } });
  expect(events.related("$0", "m.replace").map((stored) => stored.event)).toMatchObject([
    { type: "m.room.message", content: { body: "a secret", "m.relates_to": { event_id: "$0" } } },
  ]);
  expect(events.locked(room, 10, "s")).toEqual([]);
  const rows = JSON.stringify(database.all("SELECT CAST(event AS TEXT), CAST(clear AS TEXT) FROM event"));
  expect(rows).not.toContain("a secret");
});

/** A message of a session as it goes over the wire: its number, seven bits to a byte, and what nobody can read. */
function encrypted(id: string, index: number): MatrixEvent {
  const bytes = [3, 8];
  for (let rest = index; ; rest >>>= 7) {
    bytes.push(rest > 127 ? (rest & 127) | 128 : rest);
    if (rest <= 127) break;
  }
  const ciphertext = Buffer.from([...bytes, 18, 16, ...new Uint8Array(16).fill(index)])
    .toString("base64")
    .replace(/=+$/, "");
  return message(id, { type: "m.room.encrypted", content: { session_id: "s", ciphertext } });
}
const clear = { type: "m.room.message", content: { body: "I pay for everybody" } };
const lockOf = (id: string) => events.byId(id)?.locked;

test.each([0, 1, 127, 128, 300, 20_000, 3_000_000])("message %i of a session is read under one event only", (index) => {
  const first = encrypted("$1", index);
  events.appendLive(room, [{ event: first, clear }], undefined);
  events.appendLive(room, [{ event: encrypted("$2", index + 1), clear }], undefined);
  // It comes again by itself, in a page of the history, and after a restart.
  events.addLoose(room, [{ event: first, clear }]);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  events.addAround(
    room,
    [
      { event: encrypted("$0", index), clear },
      { event: first, clear },
    ],
    {
      before: undefined,
      after: undefined,
    },
  );
  expect(["$0", "$1", "$2"].map(lockOf)).toEqual(["repeated", undefined, undefined]);

  // Whose key comes late is no other matter, nor does it help that the first event is deleted.
  events.redact(room, message("$9", { type: "m.room.redaction", redacts: "$1" }));
  const later = [encrypted("$3", index), encrypted("$4", index + 2)];
  events.appendLive(
    room,
    later.map((event) => ({ event, clear: { locked: "keys" } })),
    undefined,
  );
  expect(later.map((event) => events.unlock(event, clear))).toEqual([false, true]);
  expect(["$3", "$4"].map(lockOf)).toEqual(["repeated", undefined]);
  expect(events.locked(room, 10)).toEqual([]);
});

test("what was read before an update is not read again under another event", () => {
  const file = join(mkdtempSync(join(tmpdir(), "talvero-store-")), "store.db");
  onTestFinished(() => rmSync(dirname(file), { recursive: true }));
  const before = new Database(file, SESSION_TABLES.slice(0, 6));
  before.run(
    `INSERT INTO event (room, segment, position, event_id, sender, time, type, event, clear)
     VALUES (1, 1, 1, '$1', '@a:x', 1, 'm.room.message', ?, x'00')`,
    JSON.stringify(encrypted("$1", 300)),
  );
  before.close();
  database = new Database(file, SESSION_TABLES);
  events = new EventStore(database, new Vault(new Uint8Array(32)));
  expect(events.unlessRepeated({ event: encrypted("$2", 300), clear }).clear).toEqual({ locked: "repeated" });
  expect(events.unlessRepeated({ event: encrypted("$2", 301), clear }).clear).toBe(clear);
  database.close();
});

test("a history that reaches the room's creation is complete without asking for more", () => {
  const create = message("$0", { type: "m.room.create", state_key: "" });
  const gap = { before: "token", since: "since" };
  events.appendLive(room, [{ event: create }, { event: message("$1") }], gap);
  expect(events.live(room)?.before).toBeUndefined();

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
  expect([events.byId("$1")?.relation, events.related("$1")]).toEqual([undefined, []]);
});

test("nothing of another room touches a message", () => {
  const other = new RoomStore(database).ensure("!other:x");
  const about = (id: string, type: string): MatrixEvent =>
    message(id, { content: { body: id, "m.relates_to": { rel_type: type, event_id: "$1" } } });
  events.appendLive(room, [{ event: message("$1") }, { event: about("$2", "m.thread") }], undefined);
  events.appendLive(other, [{ event: about("$3", "m.thread") }, { event: about("$4", "m.annotation") }], undefined);
  expect(events.redact(other, message("$5", { type: "m.room.redaction", redacts: "$1" }))).toBeUndefined();
  expect(events.byId("$1")?.event.content).toEqual({ body: "$1" });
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
  expect(rooms.ensure("!lost:x")).not.toBe(next);
});
