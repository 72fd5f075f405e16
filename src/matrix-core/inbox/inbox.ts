/*
 * Works out from the room book which rooms wait for the reader and how many messages that makes,
 * and changes how a room may ask for attention. Each change of mode is an errand that can be shown
 * locally and is written to the homeserver as push rules plus the end of a mute. A single timer
 * waits for the nearest end and unmutes through the same errands. Mentions, alerts and missing
 * last lines are left to helpers that share the context, and close stops the timer and the
 * background work.
 */
import type { Alert } from "../../shared/core-host-messages.ts";
import { present } from "../../shared/core-port/present.ts";
import type { RoomMode, UnreadRoom } from "../../shared/core-port/rooms.ts";
import { allEnded } from "../at-once.ts";
import { atTime } from "../at-time.ts";
import type { PushRules } from "../attention/push-rules.ts";
import { PUSH_RULES } from "../attention/reader-wishes.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { type NextMode, roomModes, withMode, writeMode } from "../attention/room-modes.ts";
import { MUTE_END } from "../events/own-data.ts";
import type { Follower } from "../interface.ts";
import { type Content, number } from "../matrix-event.ts";
import { followValue, isHeard, unreadRoomOf } from "../rooms/rail.ts";
import type { RoomEntry } from "../rooms/room-entry.ts";
import type { Rooms } from "../rooms/rooms.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { showAccountData, takeOwnAccountData, writeRoomData } from "../sync/own-step.ts";
import type { EventSource } from "../timeline/event-source.ts";
import type { Reading } from "../timeline/reading.ts";
import { type AlertRules, followAlerts } from "./alerts.ts";
import { openMentions } from "./mentions.ts";
import { findMissedMentions } from "./missed-mentions.ts";
import { findMissingLines } from "./missing-lines.ts";

/** As many rooms as the inbox draws at first are to show what was said there last. */
const MOST_SHOWN = 50;

/**
 * Without a mode the reader's own choice for the room is taken away. Without an end a mute lasts
 * until somebody lifts it.
 */
interface ModeChange {
  readonly roomId: string;
  readonly mode?: NextMode;
  readonly endMs?: number;
}

/** What waits for the reader, and how rooms ask for attention. */
export function startInbox(
  context: SessionContext,
  attention: RoomAttention,
  { book, latest }: Pick<Rooms, "book" | "latest">,
  { source, markRead }: { readonly source: EventSource } & Pick<Reading, "markRead">,
  rules: AlertRules,
) {
  const { rooms, turns } = context;
  // The list and the total both go by this test, so the total never counts messages of a room that
  // the list leaves out.
  const isWaiting = (entry: RoomEntry): boolean =>
    entry.membership === "join" && !entry.summary.isSpace && !entry.isReplaced && isHeard(entry);

  // Latest activity first. The search for missing lines takes its rooms from the top of this
  // order.
  const waiting = (): readonly RoomEntry[] =>
    [...book.entries.values()].filter(isWaiting).sort((a, b) => b.lastActivity - a.lastActivity);
  const unread = (): readonly UnreadRoom[] => waiting().map((entry) => unreadRoomOf(entry, latest));
  /** Every message of a conversation is for the reader; of a channel's only those that mention them. */
  const total = (): number => {
    let count = 0;
    for (const entry of book.entries.values()) {
      if (!isWaiting(entry)) continue;
      const { isDm, unreadMessages, unreadMentions } = entry.summary;
      // With 3 unread messages of which 1 is a mention, a direct conversation adds 3 and another
      // room adds 1.
      count += isDm ? unreadMessages : unreadMentions;
    }
    return count;
  };

  // The empty object overwrites an end that an earlier mute left behind.
  const endOf = (endMs: number | undefined): Content => (endMs === undefined ? {} : { until: endMs });
  const told = (): PushRules => rooms.toldAccountData(0, PUSH_RULES) ?? {};
  /** Writes a room's mode, and when it ends if it is a mute. */
  const writeAll = ({ roomId, mode, endMs }: ModeChange, { context: by }: Errand): Promise<void> => {
    const writeRules = (): Promise<void> =>
      turns.run(PUSH_RULES, async () => {
        await writeMode(by.homeserver, told(), roomId, mode);
        // The rules are read again after the request, so that what arrived in the meantime is kept
        // and only this room's mode changes.
        takeOwnAccountData(context, PUSH_RULES, withMode(told(), roomId, mode));
      });
    const writeEnd = async (): Promise<void> => {
      // Spares the request if the homeserver has already told the same end.
      if (number(rooms.toldAccountData(rooms.ensure(roomId), MUTE_END)?.until) === endMs) return;
      await writeRoomData(by, roomId, MUTE_END, endOf(endMs));
    };
    // No other device is to see a mute without its end, or with that of an earlier one.
    return mode === "Muted" ? writeEnd().then(writeRules) : writeRules().then(writeEnd);
  };
  const modes = openErrands<ModeChange>(context, "room-modes", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => roomModes(told()).get(roomId),
    // The rules of all rooms share one piece of account data, so the change is given as a function
    // of the rules; a finished value would carry old modes of other rooms along.
    partOf: ({ roomId, mode }) => ({ type: PUSH_RULES, change: (rules) => withMode(rules, roomId, mode) }),
    show({ roomId, mode, endMs }) {
      // Rule and end are shown together and withdrawn together, so a mute is not left standing
      // locally with only one of its halves.
      const ends = [
        showAccountData(context, MUTE_END, () => endOf(endMs), roomId),
        showAccountData(context, PUSH_RULES, (rules) => withMode(rules, roomId, mode)),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
    work: writeAll,
  });

  // Mutes that end by themselves, on whichever device is there at the time
  let endWait: (() => void) | undefined;
  /** Those that were ended here, by their rooms and times: one that the homeserver refuses to end is still there. */
  const ended = new Set<string>();
  // Sets the one timer for the mute that ends first, and is called again whenever rules or ends
  // change. With ends at 500 and 900 it waits for 500; when that fires, the next call finds 900.
  const waitForMutes = (): void => {
    // The earlier timer has to go first, as its mute may have been lifted or given another end.
    endWait?.();
    let next: { readonly roomId: string; readonly endMs: number } | undefined;
    for (const { summary } of book.entries.values()) {
      const endMs = summary.isMuted ? attention.muteEndOf(summary.roomId) : undefined;
      // The key holds the time as well as the room, so a later mute of the same room with a new
      // end is waited for again.
      if (endMs === undefined || ended.has(`${summary.roomId} ${endMs}`)) continue;
      if (next === undefined || endMs < next.endMs) next = { roomId: summary.roomId, endMs };
    }
    if (next === undefined) return;
    const { roomId, endMs } = next;
    endWait = atTime(endMs, () => {
      // Must be noted before the next call of waitForMutes: the room may still show as muted, and
      // its past end would be picked again at once.
      ended.add(`${roomId} ${endMs}`);
      void modes.runInBackground({ roomId, mode: "Unmuted" });
      waitForMutes();
    });
  };
  // Rules and ends are separate account data and may arrive in different steps, so either one sets
  // the timer anew.
  const unfollow = context.changes.follow(({ accountData, rooms }) => {
    const isAbout =
      accountData.includes(PUSH_RULES) || [...rooms.values()].some((room) => room.accountData.includes(MUTE_END));
    if (isAbout) waitForMutes();
  });
  void context.synced.then(waitForMutes);
  const endFinding = findMissedMentions(context, source);

  /** Whoever looks at the inbox now. */
  const watchers = new Set<Follower>();
  // Asks before each room whether anyone still looks, so the search ends early when the last
  // follower closes.
  const missingLines = findMissingLines(context, source, latest, function* () {
    for (const { summary } of waiting().slice(0, MOST_SHOWN)) {
      if (watchers.size === 0) return;
      yield summary.roomId;
    }
  });

  return {
    operations: {
      ...openMentions(context, book, source, rules.isIgnored, attention.isEditedOut),
      followInboxUnread(onUnread: (rooms: readonly UnreadRoom[]) => void): Follower {
        // The list goes out first, even with lines missing; the search then starts, and what it
        // finds comes with a later list.
        const follower = followValue(book, unread, (rooms) => {
          onUnread(rooms);
          missingLines.look();
        });
        watchers.add(follower);
        return {
          close() {
            watchers.delete(follower);
            follower.close();
          },
        };
      },
      followUnreadTotal: (onTotal: (total: number) => void): Follower => followValue(book, total, onTotal),
      async followAlerts(onAlert: (alert: Alert) => void): Promise<Follower> {
        return { close: followAlerts(context, book, attention, rules, onAlert) };
      },
      markAllRead: (roomIds: readonly string[]): Promise<void> => allEnded(roomIds.map(markRead)),
      roomMode: async (roomId: string): Promise<RoomMode | undefined> => attention.modeOf(roomId),
      setRoomMode: (roomId: string, mode?: RoomMode): Promise<void> => modes.run(present({ roomId, mode })),
      muteUntil: (roomId: string, endMs?: number): Promise<void> =>
        modes.run(present({ roomId, mode: "Muted" as const, endMs })),
      // Lifts only the mute: a mode chosen before it, such as MentionsOnly, is in force again. To
      // drop that choice too, setRoomMode is called without a mode.
      unmute: (roomId: string): Promise<void> => modes.run({ roomId, mode: "Unmuted" }),
    },
    close() {
      // A timer left running would start an unmute for a session that is already closed.
      endWait?.();
      unfollow();
      endFinding();
      missingLines.close();
    },
  };
}
