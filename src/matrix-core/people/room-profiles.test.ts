import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { answering } from "../../testing/answering.ts";
import type { Content } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { takeOwnState } from "../sync/own-step.ts";
import { keepRoomProfiles } from "./room-profiles.ts";

const KIM = "@kim:x";
const ROOM = "!club:x";
const MEMBER = "m.room.member";

/** A room that shows Kim under a name, on a homeserver that gets round to it when the test says so. */
function club(name: string, leave: Promise<void> = Promise.resolve()) {
  const database = new Database(":memory:", SESSION_TABLES);
  const rooms = new RoomStore(database);
  const stores = { userId: KIM, database, rooms, changes: new ChangeFeed() };
  let profile: Content = { displayname: "Kim" };
  let member: Content = {};
  // Counts writes from both sides, so that no two events get the same id.
  let writes = 0;
  const shows = (displayname: unknown): void => {
    member = { membership: "join", displayname };
    writes += 1;
    takeOwnState(stores, ROOM, MEMBER, KIM, member, `$written ${writes}`);
  };
  const homeserver = answering({
    profile: async () => profile,
    stateContent: async () => member,
    putState: async (_, __, ___, content) => {
      // Holds the write open, so that a test can change the profile while `set` is still waiting.
      await leave;
      member = content as Content;
      writes += 1;
      return { event_id: `$${writes}` };
    },
  });
  rooms.ensure(ROOM);
  shows(name);
  const context: Partial<SessionContext> = {
    ...stores,
    events: new EventStore(database, new Vault(new Uint8Array(32))),
    homeserver,
    turns: new Turns(),
    synced: Promise.resolve(),
    closing: new AbortController().signal,
  };
  const own = keepRoomProfiles(context as SessionContext);
  return {
    own,
    /** Another device of Kim's writes it. */
    shows,
    async rename(displayname: string): Promise<void> {
      // Has to come before the new profile is set: `profileChanges` asks the homeserver for the
      // old one to tell a room's own name from it.
      await own.profileChanges({ displayname });
      profile = { displayname };
    },
    async writeOver(): Promise<void> {
      shows(profile.displayname);
      await sleep(20);
    },
    shown: () => member.displayname,
  };
}

// Each row has the title's ending, the room's first name, what happens after the rename, and the
// name expected at last. With "Captain", neither "Kim" nor "Kimberly" matches, so it is noted and
// put back; "Kim" equals the former profile, so nothing is noted and "Kimberly" stays.
test.each<[string, string, (room: ReturnType<typeof club>) => unknown, string]>([
  ["the name that the room had", "Captain", () => undefined, "Captain"],
  ["the profile's name where the room had none", "Kim", () => undefined, "Kimberly"],
  ["what was chosen since", "Captain", ({ own }) => own.set(ROOM, { displayname: "Cook" }), "Cook"],
  ["what was chosen for the first time since", "Kim", ({ own }) => own.set(ROOM, { displayname: "Cook" }), "Cook"],
  ["no name that was given up since", "Captain", ({ own }) => own.set(ROOM, { displayname: "Kimberly" }), "Kimberly"],
  ["what another device chose since", "Captain", ({ shows }) => shows("Mate"), "Mate"],
  ["the name through a second change", "Captain", ({ rename }) => rename("Kimberly"), "Captain"],
])("a room that the homeserver writes over late shows %s", async (_, before, meanwhile, expected) => {
  const room = club(before);
  await room.rename("Kimberly");
  await meanwhile(room);
  await sleep(20);
  await room.writeOver();
  expect(room.shown()).toBe(expected);
  // Whoever gives the name up afterwards is not contradicted.
  room.shows("Kimberly");
  // Long enough for a mistaken putting back to show.
  await sleep(20);
  expect(room.shown()).toBe("Kimberly");
});

test("a name that waits for the homeserver while the profile changes is put back too", async () => {
  const leave = Promise.withResolvers<void>();
  const room = club("Kim", leave.promise);
  const set = room.own.set(ROOM, { displayname: "Cook" });
  // Lets `set` get as far as the held write before the profile changes.
  await sleep(20);
  await room.rename("Kimberly");
  leave.resolve();
  await set;
  await room.writeOver();
  expect(room.shown()).toBe("Cook");
});
