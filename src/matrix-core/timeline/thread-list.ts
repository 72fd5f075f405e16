import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import { Listeners } from "../../shared/listeners.ts";
import { backgroundWork } from "../background-work.ts";
import { isRedacted } from "../events/event-kinds.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import { messageLineOf } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import type { CoreThreadList, Follower } from "../interface.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "./event-source.ts";
import { threadOf } from "./thread-summary.ts";

const PAGE = 20;
const MOST_PAGES = 10;

/** The threads of a room, the one with the newest reply first. */
export function openThreadList(context: SessionContext, source: EventSource, view: RoomView): CoreThreadList {
  const { database, events, rooms, changes, userId } = context;
  const { room, roomId } = view;
  const listeners = new Listeners<[]>();
  let from: string | undefined;
  const closing = new AbortController();
  let ignored = ignoredPeople(rooms);

  /** The threads as they were told last, by their first messages; none where such a message shows no thread. */
  const entries = new Map<string, ThreadEntry | undefined>();

  const entryOf = (rootEventId: string): ThreadEntry | undefined => {
    const root = events.byId(rootEventId);
    // A reply can name any message, also one of another room.
    if (root?.room !== room || ignored.has(root.event.sender)) return undefined;
    const thread = threadOf(root, context, view, (person) => ignored.has(person));
    if (!thread) return undefined;
    const line = messageLineOf(root, view, events);
    return { rootEventId, root: isRedacted(root) ? { ...line, preview: "" } : line, ...thread };
  };
  const threads = (): readonly ThreadEntry[] =>
    database
      .column<string>(
        `SELECT relation FROM event WHERE room = ? AND relation_type = 'm.thread' GROUP BY relation
         ORDER BY max(time) DESC`,
        room,
      )
      .flatMap((rootEventId) => {
        if (!entries.has(rootEventId)) entries.set(rootEventId, entryOf(rootEventId));
        return entries.get(rootEventId) ?? [];
      });
  /** Forgets the threads to which something has happened; tells whether it has to any. */
  const forget = ({ events: news, changedEvents }: RoomChange): boolean => {
    const isAbout = [...news.map(({ event }) => event.event_id), ...changedEvents].map((eventId) => {
      const named = events.byId(eventId)?.relation;
      // What answers another message has a thread of its own.
      const relation = named?.type === "m.in_reply_to" ? undefined : named;
      // An edit of a reply is about the thread as much as the reply.
      const above = relation && events.byId(relation.target)?.relation;
      const thread = [relation, above].find((one) => one?.type === "m.thread")?.target;
      return entries.delete(thread ?? relation?.target ?? eventId) || thread !== undefined;
    });
    return isAbout.includes(true);
  };
  /** Forgets the entries with something new where the reader has read on. */
  const isReadOn = ({ receipts }: RoomChange): boolean => {
    const unread = receipts.includes(userId) ? [...entries].filter(([, thread]) => thread?.hasUnread) : [];
    for (const [rootEventId] of unread) entries.delete(rootEventId);
    return unread.length > 0;
  };
  /** What was answered in a gap of the sync is in no other answer. New threads come before those that are known. */
  const readGap = backgroundWork(
    "reading the threads of a gap",
    AbortSignal.any([context.closing, closing.signal]),
    async () => {
      let next: string | undefined;
      for (let page = 0; page < MOST_PAGES; page += 1) {
        const known = threads().length;
        next = await source.threads(roomId, next, PAGE);
        entries.clear();
        if (next === undefined || threads().length === known) break;
      }
      listeners.tell();
    },
  );
  const unfollow = changes.follow((step) => {
    if (step.accountData.includes(IGNORED)) {
      ignored = ignoredPeople(rooms);
      entries.clear();
      listeners.tell();
    }
    const change = step.rooms.get(roomId);
    if (!change) return;
    const people = view.take(change);
    const hasNewFaces = people === "everybody" || people.size > 0;
    if (hasNewFaces) entries.clear();
    if (forget(change) || isReadOn(change) || hasNewFaces) listeners.tell();
    if (change.gap) readGap();
  });

  return {
    followThreads(onThreads: (threads: readonly ThreadEntry[]) => void): Follower {
      const tell = (): void => onThreads(threads());
      tell();
      return { close: listeners.add(tell) };
    },
    async loadMore() {
      const isFirst = from === undefined;
      const known = threads().length;
      // Whoever asks for more passes over what this device had already.
      for (let page = 0; page < MOST_PAGES; page += 1) {
        from = await source.threads(roomId, from, PAGE);
        entries.clear();
        if (isFirst || closing.signal.aborted || from === undefined || threads().length > known) break;
      }
      if (!closing.signal.aborted) listeners.tell();
      // Where the room's whole history is here, so are all of its threads.
      return from === undefined || events.live(room)?.before === undefined;
    },
    close() {
      closing.abort();
      unfollow();
    },
  };
}
