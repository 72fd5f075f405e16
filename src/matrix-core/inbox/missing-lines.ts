import { backgroundWork, forEachOf } from "../background-work.ts";
import { MESSAGES } from "../matrix-event.ts";
import { earlierTalk, firstHeard, keepEarlierTalk } from "../rooms/earlier-talk.ts";
import type { LatestLine } from "../rooms/rail.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "../timeline/event-source.ts";

const FILTER = { types: [...MESSAGES] };
/** Among so many there is nearly always one that is no edit and no reply in a thread. */
const PAGE = 10;
const MOST_PAGES = 3;

/**
 * Gives what asks for the last messages of rooms of which the store has none: after signing in it has a few events of each,
 * and these may all be arrivals or reactions. What is found stays outside of the room's history in the store. Read back that
 * far, the room would be counted anew, and one in which only threads of others had gone on would leave the inbox at a glance.
 * `shown` gives the rooms that somebody looks at, and is read as the work goes on.
 */
export function findMissingLines(
  context: SessionContext,
  source: EventSource,
  latest: LatestLine,
  shown: () => Iterable<string>,
): { readonly look: () => void; readonly close: () => void } {
  const { homeserver, rooms, events, changes, closing } = context;

  const find = async (roomId: string, room: number, before: string): Promise<void> => {
    const read = (from: string) =>
      source
        .matching(roomId, FILTER, from, PAGE, homeserver.background)
        .catch(whereRefusedForGood(() => ({ eventIds: [], next: undefined })));
    const eventIds: string[] = [];
    let next: string | undefined = before;
    for (let page = 0; page < MOST_PAGES && next !== undefined; page += 1) {
      const found = await read(next);
      eventIds.push(...found.eventIds);
      next = firstHeard(context, eventIds) ? undefined : found.next;
    }
    takeOwnStep(context, () => {
      keepEarlierTalk(context, roomId, { before, eventIds });
      return changesOf(roomChange({ room, roomId, summary: true }));
    });
  };

  const look = backgroundWork("asking for what was said last", closing, () =>
    forEachOf(shown(), closing, async (roomId) => {
      const room = latest(roomId) ? undefined : rooms.room(roomId);
      const before = room?.membership === "join" ? events.live(room.number)?.before : undefined;
      if (!room || before === undefined || earlierTalk(context, room.number, roomId)) return;
      await find(roomId, room.number, before);
    }),
  );
  // What failed without a network need not wait for its next turn.
  const close = changes.follow(({ missed }) => {
    if (missed) look();
  });
  return { look, close };
}
