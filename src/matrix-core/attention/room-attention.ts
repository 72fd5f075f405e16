import type { RoomMode } from "../../shared/core-port/rooms.ts";
import { Listeners } from "../../shared/listeners.ts";
import { answeredBy, MESSAGES } from "../events/event-kinds.ts";
import { localPartOf } from "../events/face.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import { currentContent } from "../events/message-content.ts";
import { MUTE_END } from "../events/own-data.ts";
import { levelOf, notificationLevel, powersIn } from "../events/power-levels.ts";
import {
  type Content,
  contentOf,
  type MatrixEvent,
  number,
  type Relation,
  relationOf,
  text,
  typeOf,
  VERIFICATION_REQUEST,
} from "../matrix-event.ts";
import type { Changes, NewEvent, RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import type { StoredRoom } from "../storage/room-store.ts";
import { watchOwnThreads } from "./own-threads.ts";
import { judge, mentionsPerson, type PushRules, type Verdict } from "./push-rules.ts";
import { roomModes } from "./room-modes.ts";
import { forgetReadReplies, type Unread, unreadOf } from "./unread.ts";

/** A live message that the reader's rules want to be told. */
export interface NotedEvent {
  readonly roomId: string;
  readonly event: NewEvent["event"];
  /** The message that it shows in: an edit's is the one that it changes. */
  readonly messageId: string;
}

/** What asks for the reader's attention, and what they have silenced. */
export interface RoomAttention {
  /** A room's own mode; none where it follows the default. */
  readonly modeOf: (roomId: string) => RoomMode | undefined;
  /** When a room's mute ends by itself. */
  readonly muteEndOf: (roomId: string) => number | undefined;
  readonly unreadOf: (room: StoredRoom) => Unread;
  /** Rooms in which the step silenced something, or made it heard again. For the step's derivers. */
  readonly changedRooms: (step: Changes) => readonly string[];
  /** Whether an edit has taken out of a message what made it a mention of the reader. */
  readonly isEditedOut: (roomId: string, message: StoredEvent) => boolean;
  /** Hears of each step's live events that notify, after the commit. */
  readonly follow: (listener: (events: readonly NotedEvent[]) => void) => () => void;
  readonly close: () => void;
}

type InRoom = Pick<RoomChange, "room" | "roomId">;

const RULES = "m.push_rules";

/** Judges every new message of others by the reader's push rules and keeps those that mention the reader. */
export function watchAttention(context: SessionContext): RoomAttention {
  const { database, own, rooms, events, changes, userId } = context;
  const threads = watchOwnThreads(context);
  let rules: PushRules | undefined = rooms.accountData(0, RULES);
  let modes = roomModes(rules ?? {});
  /** As of the last committed step. */
  let toldModes = modes;
  let ignored = ignoredPeople(rooms);
  let toldIgnored = ignored;
  const reader = { database, own, userId };
  let noted: NotedEvent[] = [];
  const listeners = new Listeners<[readonly NotedEvent[]]>();

  /** What the rules may ask about a room, looked up for the first of a step's events there. */
  const askRoom = ({ room, roomId }: InRoom) => {
    const powers = powersIn(rooms, room);
    const own = rooms.member(room, userId)?.event.content;
    return {
      roomId,
      memberCount: rooms.room(roomId)?.joinedCount ?? 3,
      readerName: text(own?.displayname) ?? localPartOf(userId),
      mayNotify: (sender: string, key: string) => levelOf(powers, sender) >= notificationLevel(powers.levels, key),
    };
  };
  let asked: { readonly change: InRoom; readonly room: ReturnType<typeof askRoom> } | undefined;

  const judgeEvent = (change: InRoom, event: NewEvent["event"], type: string, content: Content): Verdict => {
    if (!rules) {
      // Where no rules were told the sender's own word counts.
      const highlight = mentionsPerson(content, userId);
      return { notify: highlight, highlight };
    }
    if (asked?.change !== change) asked = { change, room: askRoom(change) };
    const { room } = asked;
    return judge(rules, {
      ...room,
      type,
      sender: event.sender,
      stateKey: event.state_key,
      content,
      mayNotify: (key) => room.mayNotify(event.sender, key),
    });
  };

  const isEditedOut = (roomId: string, message: StoredEvent): boolean => {
    const { content, isEdited } = currentContent(message, events);
    const { room, event } = message;
    // What answers the reader is for them, whatever it says now.
    if (!isEdited || events.byId(answeredBy(content) ?? "")?.event.sender === userId) return false;
    return !judgeEvent({ room, roomId }, event, event.type, content).highlight;
  };

  const take = (change: RoomChange, event: NewEvent["event"], type: string, content: Content, live: boolean): void => {
    if (event.sender === userId || event.unsigned?.redacted_because) return;
    const relation = relationOf(event.content);
    // A vote belongs to its poll, also while nobody can read it.
    if (relation?.type === "m.reference" || typeOf({ type, content }) === VERIFICATION_REQUEST) return;
    const edited = relation?.type === "m.replace" ? events.byId(relation.target) : undefined;
    // Nobody edits what others wrote, nor from another room.
    if (edited && (edited.event.sender !== event.sender || edited.room !== change.room)) return;
    const messageId = edited?.event.event_id ?? event.event_id;
    const verdict = judgeEvent(change, event, type, content);
    if (verdict.highlight && event.state_key === undefined) {
      database.run(
        "INSERT OR IGNORE INTO mention (event_id, room, time) VALUES (?, ?, ?)",
        messageId,
        change.room,
        event.origin_server_ts,
      );
    } else if (edited && isEditedOut(change.roomId, edited)) {
      database.run("DELETE FROM mention WHERE event_id = ?", messageId);
    }
    let isTold = verdict.notify;
    if (event.state_key === undefined && MESSAGES.has(type)) {
      // The rules that everybody has know of no stickers and polls, which are messages as well.
      const isWords = type === "m.room.message" || type === "m.room.encrypted";
      isTold ||= !isWords && judgeEvent(change, event, "m.room.message", content).notify;
      const waits = waitsOf(change, relation, isTold);
      if (waits !== undefined) database.run("UPDATE event SET waits = ? WHERE event_id = ?", waits, event.event_id);
      // Nobody is called to a thread of others, where nothing waits for them.
      if (relation?.type === "m.thread" && waits === undefined) isTold = verdict.highlight;
    }
    if (live && isTold) noted.push({ roomId: change.roomId, event, messageId });
  };

  /**
   * What is kept of a message so that it is counted by the reader's rules, as the table tells it; nothing of the usual. A
   * room's own mode counts as it stands, and not as it stood when something was said.
   */
  const waitsOf = (change: InRoom, relation: Relation | undefined, notifies: boolean): number | undefined => {
    const isLetThrough = notifies || !rules || (modes.get(change.roomId) ?? "AllMessages") !== "AllMessages";
    if (relation?.type === "m.thread") return isLetThrough ? threads.waitingIn(change, relation.target) : undefined;
    return isLetThrough || relation?.type ? undefined : 0;
  };

  const underive = changes.derive((step) => {
    noted = [];
    asked = undefined;
    if (step.accountData.includes(RULES)) {
      rules = rooms.accountData(0, RULES);
      modes = roomModes(rules ?? {});
    }
    if (step.accountData.includes(IGNORED)) ignored = ignoredPeople(rooms);
    for (const change of step.rooms.values()) {
      // What was said before the reader came is no news to them.
      const came = change.events.findLastIndex(({ event }) => isArrivalOf(userId, event));
      for (const [index, { event, clear, live }] of change.events.entries()) {
        take(change, event, clear?.type ?? event.type, contentOf(event, clear), live && index > came);
      }
      for (const eventId of change.changedEvents) {
        const stored = events.byId(eventId);
        if (!stored) continue;
        const isGone = stored.event.unsigned?.redacted_because !== undefined;
        if (isGone) database.run("DELETE FROM mention WHERE event_id = ?", eventId);
        if (isGone || stored.encrypted) database.run("UPDATE event SET waits = NULL WHERE event_id = ?", eventId);
        if (!isGone && stored.encrypted && !isEditedOut(change.roomId, stored))
          take(change, stored.event, stored.event.type, stored.event.content, false);
      }
      if (change.receipts.includes(userId)) forgetReadReplies(reader, change.room);
    }
  });
  const unfollow = changes.follow(() => {
    toldModes = modes;
    toldIgnored = ignored;
    const told = noted;
    noted = [];
    if (told.length > 0) listeners.tell(told);
  });

  const roomsWith = (person: string): readonly string[] =>
    database
      .all<{ room_id: string }>(
        "SELECT room_id FROM state JOIN room ON room.number = state.room WHERE state_key = ? AND state.membership IS NOT NULL",
        person,
      )
      .map((row) => row.room_id);

  return {
    modeOf: (roomId) => modes.get(roomId),
    muteEndOf: (roomId) => {
      const room = modes.get(roomId) === "Muted" ? rooms.numberOf(roomId) : undefined;
      return room === undefined ? undefined : number(rooms.accountData(room, MUTE_END)?.until);
    },
    unreadOf: (room) => unreadOf(reader, room, ignored, modes.get(room.roomId)),
    changedRooms: ({ accountData }) => [
      ...(accountData.includes(RULES) ? differing(modes, toldModes) : []),
      ...(accountData.includes(IGNORED) ? [...ignored.symmetricDifference(toldIgnored)].flatMap(roomsWith) : []),
    ],
    isEditedOut,
    follow: (listener) => listeners.add(listener),
    close() {
      threads.close();
      underive();
      unfollow();
    },
  };
}

/** A new name or picture is a member event too, and no arrival. */
const isArrivalOf = (userId: string, { type, state_key, content, unsigned }: MatrixEvent): boolean =>
  type === "m.room.member" &&
  state_key === userId &&
  content.membership === "join" &&
  unsigned?.prev_content?.membership !== "join";

/** The rooms whose modes are others now. */
const differing = (now: ReadonlyMap<string, RoomMode>, before: ReadonlyMap<string, RoomMode>): readonly string[] =>
  [...new Set([...now.keys(), ...before.keys()])].filter((roomId) => now.get(roomId) !== before.get(roomId));
