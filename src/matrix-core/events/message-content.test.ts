/*
 * Runs edits through a store in memory to see which of them change a message, then checks what a
 * file tells of itself. Each edit case stores message $1 with its edits, reads it back and asks
 * for its current content. The file cases look at a content alone and need no store.
 */
import { expect, test } from "vitest";
import type { MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "../storage/database.ts";
import { EventStore, type IncomingEvent, type StoredEvent } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { mediaOf } from "./media-info.ts";
import { currentContent } from "./message-content.ts";

const EDIT = { "m.relates_to": { rel_type: "m.replace", event_id: "$1" } };

/**
 * The number serves as id and as time, and number 1 is the message that the others edit. An
 * encrypted event shows only its relation outside; its words lie in `clear`.
 */
function event(number: number, words: object, encrypted: boolean, sender = "@ada:x"): IncomingEvent {
  const relation = number === 1 ? {} : EDIT;
  const clear = { type: "m.room.message", content: { ...words, ...relation } };
  const wire: MatrixEvent = {
    event_id: `$${number}`,
    sender,
    origin_server_ts: number,
    ...(encrypted ? { type: "m.room.encrypted", content: relation } : clear),
  };
  return encrypted ? { event: wire, clear } : { event: wire };
}
const edit = (body: string) => ({ "m.new_content": { body } });

// In the last case edit 3 has no object as its new content, so it is dropped before the last edit
// is picked, and edit 2 stands.
test.each([
  ["an encrypted message by a plain edit", true, [event(2, edit("forged"), false)], "mine"],
  ["an encrypted message by an encrypted edit", true, [event(2, edit("edited"), true)], "edited"],
  ["a plain message by a plain edit", false, [event(2, edit("edited"), false)], "edited"],
  ["a message by somebody else's edit", false, [event(2, edit("forged"), false, "@eve:x")], "mine"],
  [
    "a message by an edit that can't be read",
    false,
    [event(2, edit("edited"), false), event(3, { "m.new_content": "forged" }, false)],
    "edited",
  ],
])("changes %s, or not", (_, encrypted, changes, body) => {
  const database = new Database(":memory:", SESSION_TABLES);
  const events = new EventStore(database, new Vault(new Uint8Array(32)));
  const room = new RoomStore(database).ensure("!room:x");
  events.appendLive(room, [event(1, { body: "mine" }, encrypted), ...changes], undefined);
  expect(currentContent(events.byId("$1") as StoredEvent, events).content.body).toBe(body);
});

test.each([
  ["m.file", "file"],
  ["m.video", "file"],
  ["m.image", "Picture"],
])("a nameless %s is called '%s'", (msgtype, name) => {
  expect(mediaOf("m.room.message", { msgtype, body: " " })?.filename).toBe(name);
});

test("a file tells no length and no size that nothing has", () => {
  // A duration over 360,000,000 ms and a size over the largest safe integer are left out, as is a
  // height below zero.
  const info = { duration: 1e17, size: 1e300, w: 20, h: -1 };
  expect(mediaOf("m.room.message", { msgtype: "m.audio", body: "song", info })).toEqual({
    kind: "Audio",
    filename: "song",
    width: 20,
  });
});
