import type { Database } from "../storage/database.ts";
import type { EventStore } from "../storage/event-store.ts";
import type { RoomStore } from "../storage/room-store.ts";

const TRUST_SETTLES_MS = 100;

interface DoubtedPeopleOptions {
  readonly database: Database;
  readonly rooms: RoomStore;
  readonly events: EventStore;
  /** Tries a room's locked events again. */
  readonly retry: (roomId: string) => Promise<void>;
}

/**
 * Gives what hears of people whose trust or devices changed. What was kept back of theirs may be read once the reader has
 * verified them anew, or wants that no more, and once they have signed their device.
 */
export function openDoubtedPeople(options: DoubtedPeopleOptions): (people: readonly string[]) => void {
  const { database, rooms, events, retry } = options;
  const changed = new Set<string>();
  const tryAgain = (): void => {
    const people = [...changed];
    changed.clear();
    if (!database.isOpen) return;
    for (const room of events.roomsInDoubt(people)) {
      const roomId = rooms.idOf(room);
      if (roomId !== undefined) void retry(roomId).catch(() => undefined);
    }
  };
  return (people) => {
    // One answer about a large room's members tells of thousands.
    if (changed.size === 0) setTimeout(tryAgain, TRUST_SETTLES_MS).unref();
    for (const person of people) changed.add(person);
  };
}
