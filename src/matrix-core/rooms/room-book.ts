import type { RoomPlace } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { CLOSED_CONVERSATION, SPACE_ORDER } from "../events/own-data.ts";
import { record, texts } from "../matrix-event.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredRoom } from "../storage/room-store.ts";
import type { RoomEntry } from "./room-entry.ts";
import type { EntryChange } from "./sorted-list.ts";
import { type MappedSpace, mapSpaces, type SpaceMap, type SpaceNode } from "./space-map.ts";
import { entryOf, refreshed, type Surroundings } from "./summary.ts";
import { goesOnElsewhere } from "./upgrades.ts";

const log = new Logger("matrix-core/rooms/room-book");

/** Names the rules by which entries are made; the build takes it from the files that make them. */
declare const ENTRY_RULES: string | undefined;

/** The rules that the stored entries were made by. Under other ones they are made anew. */
const MADE_BY = "rooms/summaries";
const RULES = typeof ENTRY_RULES === "string" ? ENTRY_RULES : "sources";
const OTHER_SPACES = "rooms/other-spaces";

/** Account data of a room that its entry shows. */
const SHOWN_DATA: readonly string[] = ["m.tag", CLOSED_CONVERSATION, ...SPACE_ORDER];

export interface RoomBook {
  /** Every room that the reader is in or invited to, by its id. */
  readonly entries: ReadonlyMap<string, RoomEntry>;
  /** The spaces of the rail, in its order. */
  readonly spaces: readonly MappedSpace[];
  /** The space of the rail with that id; none for a category. */
  spaceOf(spaceId: string): MappedSpace | undefined;
  placeOf(roomId: string): RoomPlace | undefined;
  /** Takes in what the homeserver tells of spaces that the reader is not in, but a joined space lists. */
  learnSpaces(spaces: readonly SpaceNode[]): void;
  /** Hears of changed entries after each step that changed any, and whether the spaces are arranged otherwise. */
  follow(listener: (changes: readonly EntryChange<RoomEntry>[], spacesChanged: boolean) => void): () => void;
  /**
   * Lists a room again that went on in another one, or a conversation that was closed, until the next start: the reader
   * looks at what was said there. Closed once more, a conversation goes.
   */
  revisit(roomId: string): void;
  /** Takes the rooms that went on in this one off the lists again: the reader is back from them. */
  goOnIn(roomId: string): void;
  /**
   * Runs the making of a room. The homeserver tells of it event by event; nobody hears of it before it is whole, so that
   * it does not stand nameless, or in a wrong list, for a moment.
   */
  whileMaking<Result>(make: () => Promise<Result>): Promise<Result>;
  /**
   * Takes rooms off all lists while the reader leaves them, which may take a slow homeserver long. Those that they are
   * still in afterwards are back.
   */
  whileLeaving(roomIds: readonly string[], leave: () => Promise<void>): Promise<void>;
  /** Completes once `isThere` holds, which is asked after every step, or at the limit; fails when the session closes. */
  waitFor(isThere: () => boolean, limitMs: number): Promise<void>;
  /** Whom the reader has the room with as a direct conversation. */
  directWith(roomId: string): readonly string[];
  close(): void;
}

/**
 * Keeps the entry of every room up to date. Entries are stored with what they were made from, so a restart has them all
 * before the network answers.
 */
export function openRoomBook(context: SessionContext, attention: RoomAttention): RoomBook {
  const { database, rooms, userId } = context;
  let direct = directRooms(rooms.accountData(0, "m.direct"));
  /** As of the last committed step: a step may be taken back. */
  let toldDirect = direct;
  const surroundings: Surroundings = {
    userId,
    database,
    rooms,
    directWith: (roomId) => direct.get(roomId) ?? [],
    isMuted: (roomId) => attention.modeOf(roomId) === "Muted",
    unreadOf: attention.unreadOf,
  };

  const entries = new Map<string, RoomEntry>();
  /** Rooms that went on in another one, and closed conversations, that the reader opened in this run all the same. */
  const revisited = new Set<string>();
  let map: SpaceMap = { spaces: [], places: new Map() };
  let others = rooms.kept<readonly SpaceNode[]>(OTHER_SPACES) ?? [];
  /** What the running step will change once it is committed. */
  let pending = new Map<string, RoomEntry | undefined>();
  const listeners = new Set<(changes: readonly EntryChange<RoomEntry>[], spacesChanged: boolean) => void>();
  const waiting = new Set<() => void>();

  const write = (room: StoredRoom, made: RoomEntry | undefined): void => {
    const earlier = entries.get(room.roomId) ?? leaving.get(room.roomId);
    // A new name is a member event too; the reader has been there since the first.
    const entry = made && earlier?.membership === made.membership ? { ...made, since: earlier.since } : made;
    // What the homeserver has yet to take is not to outlive this run: the next one makes such an entry anew.
    const lasts = entry && !rooms.isExpecting(room.number);
    database.run("UPDATE room SET summary = ? WHERE number = ?", lasts ? JSON.stringify(entry) : null, room.number);
    // An equal summary stays the same one, by which the lists see that there is nothing to tell.
    const known = entry && earlier?.summary;
    const isSame = known && JSON.stringify(known) === JSON.stringify(entry.summary);
    pending.set(room.roomId, isSame ? { ...entry, summary: known } : entry);
  };
  const rebuild = (roomId: string): void => {
    const room = rooms.room(roomId);
    if (room) write(room, entryOf(room, surroundings));
  };

  let making = 0;
  let unfinished = new Map<string, RoomEntry | undefined>();
  const withoutUnfinished = (step: ReadonlyMap<string, RoomEntry | undefined>): typeof step => {
    const finished = new Map(step);
    for (const [roomId, entry] of step) {
      if (entries.has(roomId)) continue;
      const isOwn = entry?.membership === "join" && rooms.state(entry.number, "m.room.create")?.sender === userId;
      if (!isOwn && !unfinished.has(roomId)) continue;
      unfinished.set(roomId, entry);
      finished.delete(roomId);
    }
    return finished;
  };

  /** What the lists would have of the rooms that the reader is leaving. */
  const leaving = new Map<string, RoomEntry | undefined>();
  const withoutLeaving = (step: ReadonlyMap<string, RoomEntry | undefined>): typeof step => {
    const listed = new Map(step);
    for (const [roomId, entry] of step) {
      if (!leaving.has(roomId)) continue;
      leaving.set(roomId, entry);
      listed.delete(roomId);
    }
    return listed;
  };

  /** Applies entries, with what they owe to one another, and tells which changed. */
  const commit = (step: ReadonlyMap<string, RoomEntry | undefined>, arrangesAnew = false): void => {
    const staying = leaving.size === 0 ? step : withoutLeaving(step);
    const changed = making === 0 ? staying : withoutUnfinished(staying);
    const before = new Map<string, RoomEntry | undefined>();
    const set = (roomId: string, entry: RoomEntry | undefined): void => {
      if (!before.has(roomId)) before.set(roomId, entries.get(roomId));
      if (entry) entries.set(roomId, entry);
      else entries.delete(roomId);
    };
    let spacesChanged = arrangesAnew;
    let successorsChanged = false;
    for (const [roomId, entry] of changed) {
      const old = entries.get(roomId);
      spacesChanged ||= isArrangedOtherwise(old, entry);
      successorsChanged ||= old?.successor !== entry?.successor || old?.membership !== entry?.membership;
      const isClosed = entry?.isClosed === true && !revisited.has(roomId);
      const isReplaced = old?.isReplaced ?? false;
      set(roomId, entry && { ...entry, isClosed, isInSpace: map.places.has(roomId), isReplaced });
    }
    if (spacesChanged) map = mapSpaces([...entries.values()].filter(isJoinedSpace), others);
    if (spacesChanged || successorsChanged) {
      for (const [roomId, entry] of entries) {
        const isInSpace = map.places.has(roomId);
        const isReplaced = !revisited.has(roomId) && goesOnElsewhere(entries, roomId);
        if (entry.isInSpace !== isInSpace || entry.isReplaced !== isReplaced) {
          set(roomId, { ...entry, isInSpace, isReplaced });
        }
      }
    }
    const changes = [...before].map(([roomId, old]) => ({ before: old, after: entries.get(roomId) }));
    for (const listener of [...listeners]) {
      try {
        listener(changes, spacesChanged);
      } catch (error) {
        log.error("a follower of the rooms failed", { error });
      }
    }
    for (const look of [...waiting]) look();
  };

  const isOutdated = rooms.kept<string>(MADE_BY) !== RULES;
  const stored = new Map<string, RoomEntry | undefined>();
  if (!isOutdated) {
    const missing: string[] = [];
    for (const { room_id: roomId, summary } of database.each<{ room_id: string; summary: string | null }>(
      "SELECT room_id, summary FROM room WHERE summary IS NOT NULL OR membership IN ('join', 'invite')",
    )) {
      if (summary === null) missing.push(roomId);
      else stored.set(roomId, JSON.parse(summary) as RoomEntry);
    }
    if (missing.length > 0) database.transaction(() => missing.forEach(rebuild));
    for (const [roomId, entry] of pending) stored.set(roomId, entry);
  } else {
    database.transaction(() => {
      for (const room of rooms.rooms("join", "invite")) write(room, entryOf(room, surroundings));
      rooms.keep(MADE_BY, RULES);
    });
  }
  commit(isOutdated ? pending : stored);

  const underive = context.changes.derive((step) => {
    pending = new Map();
    const again = new Set<string>();
    if (step.accountData.includes("m.direct")) {
      direct = directRooms(rooms.accountData(0, "m.direct"));
      for (const roomId of new Set([...toldDirect.keys(), ...direct.keys()])) {
        if (String(toldDirect.get(roomId)) !== String(direct.get(roomId))) again.add(roomId);
      }
    }
    for (const roomId of attention.changedRooms(step)) again.add(roomId);
    for (const change of step.rooms.values()) {
      if (change.accountData.includes(CLOSED_CONVERSATION)) revisited.delete(change.roomId);
      if (again.has(change.roomId)) continue;
      const known = entries.get(change.roomId);
      const room = rooms.room(change.roomId);
      if (!room) continue;
      if (known?.membership !== room.membership || isAboutRoom(change)) write(room, entryOf(room, surroundings));
      else if (known && isAboutReading(change, userId)) write(room, refreshed(known, room, surroundings));
    }
    for (const roomId of again) rebuild(roomId);
  });
  const unfollow = context.changes.follow(() => {
    const changed = pending;
    pending = new Map();
    toldDirect = direct;
    if (changed.size > 0) commit(changed);
  });

  return {
    entries,
    get spaces() {
      return map.spaces;
    },
    spaceOf: (spaceId) => map.spaces.find((space) => space.spaceId === spaceId),
    placeOf: (roomId) => map.places.get(roomId),
    learnSpaces(spaces) {
      const ids = new Set(spaces.map((space) => space.spaceId));
      const next = [...others.filter((space) => !ids.has(space.spaceId)), ...spaces];
      if (JSON.stringify(next) === JSON.stringify(others)) return;
      others = next;
      rooms.keep(OTHER_SPACES, others);
      commit(new Map(), true);
    },
    revisit(roomId) {
      const entry = entries.get(roomId);
      if (!entry?.isReplaced && !entry?.isClosed) return;
      revisited.add(roomId);
      commit(new Map([[roomId, entry]]), entry.isReplaced);
    },
    goOnIn(roomId) {
      const earlier = [...revisited].filter((id) => entries.get(id)?.successor === roomId);
      if (earlier.length === 0) return;
      for (const id of earlier) revisited.delete(id);
      commit(new Map(earlier.map((id) => [id, entries.get(id)])), true);
    },
    directWith: surroundings.directWith,
    follow(listener) {
      const entry: typeof listener = (changes, spacesChanged) => listener(changes, spacesChanged);
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    async whileMaking(make) {
      making += 1;
      try {
        return await make();
      } finally {
        making -= 1;
        if (making === 0) {
          const finished = unfinished;
          unfinished = new Map();
          if (finished.size > 0) commit(finished);
        }
      }
    },
    async whileLeaving(roomIds, leave) {
      const left = roomIds.filter((roomId) => entries.has(roomId));
      const before = left.map((roomId) => [roomId, entries.get(roomId)] as const);
      commit(new Map(left.map((roomId) => [roomId, undefined])));
      for (const [roomId, entry] of before) leaving.set(roomId, entry);
      try {
        await leave();
      } finally {
        const back = left.map((roomId) => [roomId, leaving.get(roomId)] as const).filter(([, entry]) => entry);
        for (const roomId of left) leaving.delete(roomId);
        commit(new Map(back));
      }
    },
    waitFor: (isThere, limitMs) => whenThere(isThere, limitMs, waiting, context.closing),
    close() {
      underive();
      unfollow();
    },
  };
}

export const isJoinedSpace = (entry: RoomEntry): boolean => entry.membership === "join" && entry.summary.isSpace;

function isArrangedOtherwise(before: RoomEntry | undefined, after: RoomEntry | undefined): boolean {
  const old = before && isJoinedSpace(before) ? before : undefined;
  const next = after && isJoinedSpace(after) ? after : undefined;
  if (!old && !next) return false;
  return (
    old?.order !== next?.order ||
    old?.summary.displayName !== next?.summary.displayName ||
    JSON.stringify(old?.children) !== JSON.stringify(next?.children)
  );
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

/** "m.direct" turned round: for each room the people whom it is a direct conversation with. */
function directRooms(content: unknown): ReadonlyMap<string, readonly string[]> {
  const direct = new Map<string, string[]>();
  for (const [userId, roomIds] of Object.entries(record(content) ?? {})) {
    for (const roomId of texts(roomIds)) {
      const people = direct.get(roomId);
      if (!people) direct.set(roomId, [userId]);
      else if (!people.includes(userId)) people.push(userId);
    }
  }
  return direct;
}

function whenThere(
  isThere: () => boolean,
  limitMs: number,
  waiting: Set<() => void>,
  closing: AbortSignal,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = (): void => {
      clearTimeout(limit);
      waiting.delete(look);
      closing.removeEventListener("abort", fail);
    };
    const goOn = (): void => {
      end();
      resolve();
    };
    const look = (): void => {
      if (isThere()) goOn();
    };
    const fail = (): void => {
      end();
      reject(closing.reason);
    };
    if (closing.aborted) return reject(closing.reason);
    const limit = setTimeout(goOn, limitMs).unref();
    waiting.add(look);
    closing.addEventListener("abort", fail);
    look();
  });
}
