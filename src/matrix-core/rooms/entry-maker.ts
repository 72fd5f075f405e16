import type { RoomAttention } from "../attention/room-attention.ts";
import { IGNORED } from "../events/ignored.ts";
import { CLOSED_CONVERSATION, SPACE_ORDER } from "../events/own-data.ts";
import { record, texts } from "../matrix-event.ts";
import type { Changes, RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredRoom } from "../storage/room-store.ts";
import type { KnownNames } from "./known-names.ts";
import type { NewEntries, RoomEntry } from "./room-entry.ts";
import { entryOf, refreshed, type Surroundings } from "./summary.ts";

/** Names the rules by which entries are made; the build takes it from the files that make them. */
declare const ENTRY_RULES: string | undefined;

/** The rules that the stored entries were made by. Under other ones they are made anew. */
const MADE_BY = "rooms/summaries";
const RULES = typeof ENTRY_RULES === "string" ? ENTRY_RULES : "sources";

/** Account data of a room that its entry shows. */
const SHOWN_DATA: readonly string[] = ["m.tag", CLOSED_CONVERSATION, ...SPACE_ORDER];

/** For each room the people whom it is a direct conversation with. */
type DirectRooms = ReadonlyMap<string, readonly string[]>;

/** What a step changes. It may be taken back until it is committed. */
interface Step {
  readonly direct: DirectRooms;
  readonly entries: Map<string, RoomEntry | undefined>;
}

/**
 * Makes the rooms' entries and stores each with what it was made from, so that a restart has them all before the network
 * answers. `known` gives the entry that a room had until now.
 */
export function openEntryMaker(
  { database, rooms, userId }: SessionContext,
  attention: RoomAttention,
  names: KnownNames,
  known: (roomId: string) => RoomEntry | undefined,
) {
  const begin = (direct: DirectRooms): Step => ({ direct, entries: new Map() });
  /** As of the last committed step. */
  let direct = directRooms(rooms.accountData(0, "m.direct"));
  let running = begin(direct);
  const directWith = (roomId: string): readonly string[] => running.direct.get(roomId) ?? [];
  const surroundings: Surroundings = { userId, database, rooms, attention, names, directWith };

  const write = (room: StoredRoom, made: RoomEntry | undefined): void => {
    const earlier = known(room.roomId);
    // A new name is a member event too; the reader has been there since the first. An entry by other rules tells that too.
    const before =
      earlier ??
      database.get<Pick<RoomEntry, "membership" | "since">>(
        "SELECT summary ->> '$.membership' AS membership, summary ->> '$.since' AS since FROM room WHERE number = ?",
        room.number,
      );
    const entry = made && before?.membership === made.membership ? { ...made, since: before.since } : made;
    // What the homeserver has yet to take is not to outlive this run: the next one makes such an entry anew.
    const lasts = entry && !rooms.isExpecting(room.number);
    database.run("UPDATE room SET summary = ? WHERE number = ?", lasts ? JSON.stringify(entry) : null, room.number);
    // An equal summary stays the same one, by which the lists see that there is nothing to tell.
    const summary = entry && earlier?.summary;
    const isSame = summary && JSON.stringify(summary) === JSON.stringify(entry.summary);
    running.entries.set(room.roomId, isSame ? { ...entry, summary } : entry);
  };
  const rebuild = (roomId: string): void => {
    const room = rooms.room(roomId);
    if (room) write(room, entryOf(room, surroundings));
  };

  /** Makes the entry of a room anew as far as a change in the room itself shows in it. */
  const update = (change: RoomChange): void => {
    const room = rooms.room(change.roomId);
    if (!room) return;
    const entry = known(change.roomId);
    if (entry?.membership !== room.membership || isAboutRoom(change)) write(room, entryOf(room, surroundings));
    else if (isAboutReading(change, userId)) write(room, refreshed(entry, room, surroundings));
  };

  /** Gives the entries that a step has changed, once that is committed. */
  const committed = (): NewEntries => {
    const { entries } = running;
    direct = running.direct;
    running = begin(direct);
    return entries;
  };

  return {
    /** Gives every room's entry, and makes those that are missing. */
    load(): NewEntries {
      const isOutdated = rooms.kept<string>(MADE_BY) !== RULES;
      const missing: string[] = [];
      for (const { room_id: roomId, summary } of database.each<{ room_id: string; summary: string | null }>(
        "SELECT room_id, summary FROM room WHERE summary IS NOT NULL OR membership IN ('join', 'invite')",
      )) {
        if (summary === null || isOutdated) missing.push(roomId);
        else running.entries.set(roomId, JSON.parse(summary));
      }
      if (missing.length > 0 || isOutdated) {
        database.transaction(() => {
          missing.forEach(rebuild);
          rooms.keep(MADE_BY, RULES);
        });
      }
      return committed();
    },
    /** Makes the entries anew that a step changes, in its transaction. */
    derive(changes: Changes): void {
      names.take(changes);
      const isTold = changes.accountData.includes("m.direct");
      running = begin(isTold ? directRooms(rooms.accountData(0, "m.direct")) : direct);
      const invitations = changes.accountData.includes(IGNORED) ? rooms.rooms("invite") : [];
      const again = new Set([
        ...differing(direct, running.direct),
        ...attention.changedRooms(),
        ...invitations.map(({ roomId }) => roomId),
      ]);
      for (const change of changes.rooms.values()) if (!again.has(change.roomId)) update(change);
      for (const roomId of again) rebuild(roomId);
    },
    committed,
    /** Whom the reader has the room with as a direct conversation. */
    directWith: (roomId: string): readonly string[] => direct.get(roomId) ?? [],
  };
}

/** Whether the change shows in more of the room's entry than in its counts. */
function isAboutRoom({ state, accountData }: RoomChange): boolean {
  return state.length > 0 || accountData.some((type) => SHOWN_DATA.includes(type));
}

function isAboutReading(change: RoomChange, userId: string): boolean {
  return (
    change.events.length > 0 || change.summary || change.changedEvents.length > 0 || change.receipts.includes(userId)
  );
}

/** "m.direct" turned round. */
function directRooms(content: unknown): DirectRooms {
  const direct = new Map<string, string[]>();
  for (const [userId, roomIds] of Object.entries(record(content) ?? {})) {
    for (const roomId of texts(roomIds)) {
      const people = direct.get(roomId) ?? [];
      if (!people.includes(userId)) direct.set(roomId, [...people, userId]);
    }
  }
  return direct;
}

function differing(before: DirectRooms, now: DirectRooms): readonly string[] {
  if (before === now) return [];
  const roomIds = new Set([...before.keys(), ...now.keys()]);
  return [...roomIds].filter((roomId) => String(before.get(roomId)) !== String(now.get(roomId)));
}
