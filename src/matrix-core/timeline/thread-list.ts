import { present } from "../../shared/core-port/present.ts";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import type { CoreThreadList, Follower } from "../interface.ts";
import type { SessionContext } from "../session/session-context.ts";
import { isRedacted } from "./event-kinds.ts";
import type { EventSource } from "./event-source.ts";
import { messageLineOf } from "./message-content.ts";
import type { RoomView } from "./room-view.ts";
import { threadOf } from "./thread-summary.ts";

const PAGE = 20;

/** The threads of a room, the one with the newest reply first. */
export function openThreadList(context: SessionContext, source: EventSource, view: RoomView): CoreThreadList {
  const { database, events, changes } = context;
  const { room, roomId } = view;
  const followers = new Set<() => void>();
  let from: string | undefined;
  let isOpen = true;

  const threads = (): readonly ThreadEntry[] =>
    database
      .all<{ relation: string }>(
        `SELECT relation FROM event WHERE room = ? AND relation_type = 'm.thread' GROUP BY relation
         ORDER BY max(time) DESC`,
        room,
      )
      .flatMap(({ relation: rootEventId }) => {
        const root = events.byId(rootEventId);
        const thread = root && threadOf(root, context, view);
        if (!root || !thread) return [];
        const line = messageLineOf(root, view, events);
        const { latest, replyCount } = thread;
        return [present({ rootEventId, root: isRedacted(root) ? { ...line, preview: "" } : line, latest, replyCount })];
      });
  const tell = (): void => {
    for (const one of [...followers]) one();
  };
  const unfollow = changes.follow((step) => {
    const change = step.rooms.get(roomId);
    if (!change) return;
    view.take(change);
    if (change.events.length > 0 || change.changedEvents.length > 0) tell();
  });

  return {
    followThreads(onThreads: (threads: readonly ThreadEntry[]) => void): Follower {
      const one = (): void => onThreads(threads());
      followers.add(one);
      queueMicrotask(() => {
        if (followers.has(one)) one();
      });
      return { close: () => void followers.delete(one) };
    },
    async loadMore() {
      from = await source.threads(roomId, from, PAGE);
      if (isOpen) tell();
      return from === undefined;
    },
    close() {
      isOpen = false;
      followers.clear();
      unfollow();
    },
  };
}
