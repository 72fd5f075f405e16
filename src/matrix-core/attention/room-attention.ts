import type { RoomMode } from "../../shared/core-port/rooms.ts";
import { Listeners } from "../../shared/listeners.ts";
import { MUTE_END } from "../events/own-data.ts";
import { number } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredRoom } from "../storage/room-store.ts";
import { type EventJudge, openEventJudge } from "./event-judge.ts";
import { type NotedEvent, openNoting } from "./noting.ts";
import { watchOwnThreads } from "./own-threads.ts";
import { mayChangeWishes, type ReaderWishes, readWishes } from "./reader-wishes.ts";
import { forgetReadReplies, type Unread, unreadOf } from "./unread.ts";

/** What asks for the reader's attention, and what they have silenced. */
export interface RoomAttention {
  /** A room's own mode; none where it follows the default. */
  readonly modeOf: (roomId: string) => RoomMode | undefined;
  /** When a room's mute ends by itself. */
  readonly muteEndOf: (roomId: string) => number | undefined;
  readonly unreadOf: (room: StoredRoom) => Unread;
  /** Rooms in which the running step silenced something, or made it heard again. For the step's derivers. */
  readonly changedRooms: () => readonly string[];
  readonly isEditedOut: EventJudge["isEditedOut"];
  /** Hears of each step's live events that notify, after the commit. */
  readonly follow: (listener: (events: readonly NotedEvent[]) => void) => () => void;
  readonly close: () => void;
}

/** What a step changes. It may be taken back until it is committed. */
interface Step {
  readonly wishes: ReaderWishes;
  readonly noted: NotedEvent[];
}

/** Judges every new message of others by the reader's push rules and keeps those that mention the reader. */
export function watchAttention(context: SessionContext): RoomAttention {
  const { database, own, rooms, changes, userId } = context;
  const reader = { database, own, userId };
  /** As of the last committed step. */
  let wishes = readWishes(rooms);
  let running: Step = { wishes, noted: [] };
  const wishesNow = (): ReaderWishes => running.wishes;
  const threads = watchOwnThreads(context);
  const judge = openEventJudge(context, wishesNow);
  const note = openNoting(context, threads, judge, wishesNow);
  const listeners = new Listeners<[readonly NotedEvent[]]>();

  const underive = changes.derive((step) => {
    running = { wishes: mayChangeWishes(step) ? readWishes(rooms) : wishes, noted: [] };
    for (const change of step.rooms.values()) {
      running.noted.push(...note(change));
      if (change.receipts.includes(userId)) forgetReadReplies(reader, change.room);
    }
  });
  const unfollow = changes.follow(() => {
    const { noted } = running;
    wishes = running.wishes;
    running = { wishes, noted: [] };
    if (noted.length > 0) listeners.tell(noted);
  });

  const roomsWith = (person: string): readonly string[] =>
    database.column(
      "SELECT room_id FROM state JOIN room ON room.number = state.room WHERE state_key = ? AND state.membership IS NOT NULL",
      person,
    );

  return {
    modeOf: (roomId) => wishesNow().modes.get(roomId),
    muteEndOf: (roomId) => {
      const room = wishesNow().modes.get(roomId) === "Muted" ? rooms.numberOf(roomId) : undefined;
      return room === undefined ? undefined : number(rooms.accountData(room, MUTE_END)?.until);
    },
    unreadOf: (room) => unreadOf(reader, room, wishesNow().ignored, wishesNow().modes.get(room.roomId)),
    changedRooms() {
      const now = wishesNow();
      if (now === wishes) return [];
      const people = now.ignored.symmetricDifference(wishes.ignored);
      return [...differing(now.modes, wishes.modes), ...[...people].flatMap(roomsWith)];
    },
    isEditedOut: judge.isEditedOut,
    follow: (listener) => listeners.add(listener),
    close() {
      threads.close();
      underive();
      unfollow();
    },
  };
}

/** The rooms whose modes are others now. */
const differing = (now: ReadonlyMap<string, RoomMode>, before: ReadonlyMap<string, RoomMode>): readonly string[] =>
  [...new Set([...now.keys(), ...before.keys()])].filter((roomId) => now.get(roomId) !== before.get(roomId));
