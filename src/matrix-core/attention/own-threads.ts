import { backgroundWork, forEachOf } from "../background-work.ts";
import { changesOf, type RoomChange, roomChange } from "../session/changes.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";

/** What is kept of a reply that the rules let through, as the table tells it. */
export const WAITS = { forReader: 1, untilKnown: 2 } as const;

/** The threads that the reader takes part in: what is answered there is for them. */
export interface OwnThreads {
  /** Says how a reply waits for the reader; nothing where it doesn't. For the step's derivers. */
  readonly waitingIn: (change: Pick<RoomChange, "room" | "roomId">, rootId: string) => number | undefined;
  readonly close: () => void;
}

export function watchOwnThreads(context: SessionContext): OwnThreads {
  const { database, rooms, events, homeserver, changes, closing, userId } = context;
  /** Threads in which the reader has not written, as the homeserver said. */
  const others = new Set<string>();
  const unknown = () =>
    database.all<{ room: number; rootId: string }>(
      `SELECT DISTINCT room, relation AS rootId FROM event WHERE waits = ${WAITS.untilKnown}`,
    );

  const learn = backgroundWork("learning who takes part in threads", closing, () =>
    forEachOf(unknown(), closing, async ({ room, rootId }) => {
      const roomId = rooms.idOf(room) ?? "";
      const root = await homeserver.background
        .event(roomId, rootId)
        .catch(whereRefused(["NotFound", "Forbidden"], () => undefined));
      const told = root?.unsigned?.["m.relations"]?.["m.thread"]?.current_user_participated === true;
      const isIn = told || root?.sender === userId;
      if (!isIn) others.add(rootId);
      takeOwnStep(context, () => {
        database.run(
          `UPDATE event SET waits = ? WHERE room = ? AND waits = ${WAITS.untilKnown} AND relation = ?`,
          isIn ? WAITS.forReader : null,
          room,
          rootId,
        );
        return changesOf(roomChange({ room, roomId, summary: true }));
      });
    }),
  );
  let known = 0;
  const unfollow = changes.follow((step) => {
    // The reader may have written in one on another device.
    if ([...step.rooms.values()].some(({ gap }) => gap)) others.clear();
    const { length } = unknown();
    if (length > known) learn();
    known = length;
  });

  return {
    waitingIn({ room, roomId }, rootId) {
      const root = events.byId(rootId);
      const isWriter = (): boolean =>
        database.get(
          "SELECT 1 FROM event WHERE relation = ? AND relation_type = 'm.thread' AND sender = ?",
          rootId,
          userId,
        ) !== undefined;
      // In a conversation of two everything is for both.
      const isIn = rooms.room(roomId)?.joinedCount === 2 || root?.event.sender === userId || isWriter();
      if (isIn) return WAITS.forReader;
      const isWhole = root !== undefined && root.segment === events.live(room)?.segment;
      return isWhole || others.has(rootId) ? undefined : WAITS.untilKnown;
    },
    close: unfollow,
  };
}
