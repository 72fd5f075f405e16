import { isMessage, isRedacted, threadRootOf } from "../events/event-kinds.ts";
import { ignoredPeople } from "../events/ignored.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";

const KEPT = "rooms/earlier-talk";
const MOST_KEPT = 100;

/** The last messages from before a room's stored history, the newest first; none where nobody said anything. */
interface EarlierTalk {
  /** Where that history began when they were asked for: where it begins elsewhere, others may be the last ones. */
  readonly before: string;
  readonly eventIds: readonly string[];
}

type Stores = Pick<SessionContext, "rooms" | "events">;

/** What was found before a room's stored history, newest first; nothing where nobody has asked for it yet. */
export function earlierTalk({ rooms, events }: Stores, room: number, roomId: string): readonly string[] | undefined {
  const talk = rooms.kept<Readonly<Record<string, EarlierTalk>>>(KEPT)?.[roomId];
  return talk && talk.before === events.live(room)?.before ? talk.eventIds : undefined;
}

export function keepEarlierTalk({ rooms }: Stores, roomId: string, talk: EarlierTalk): void {
  const { [roomId]: _, ...others } = rooms.kept<Readonly<Record<string, EarlierTalk>>>(KEPT) ?? {};
  rooms.keep(KEPT, Object.fromEntries([...Object.entries(others), [roomId, talk]].slice(-MOST_KEPT)));
}

/** The first of these events that is a message of its room's own, and of nobody whom the reader ignores. */
export function firstHeard({ rooms, events }: Stores, eventIds: readonly string[]): StoredEvent | undefined {
  const unheard = ignoredPeople(rooms);
  for (const eventId of eventIds) {
    const stored = events.byId(eventId);
    const isOwn = stored && isMessage(stored) && !isRedacted(stored) && threadRootOf(stored) === undefined;
    if (isOwn && !unheard.has(stored.event.sender)) return stored;
  }
  return undefined;
}
