import type { NewEntries, RoomEntry } from "./room-entry.ts";

/** A room whose entry waits until what is done with the room has ended. */
interface HeldRoom {
  readonly during: "Making" | "Leaving";
  /** As the lists would have it by now. */
  readonly entry: RoomEntry | undefined;
}

/** Keeps from the lists what is told of a room while the reader makes it, or leaves it. */
export class HeldRooms {
  readonly #mayBeInMaking: (entry: RoomEntry) => boolean;
  readonly #held = new Map<string, HeldRoom>();
  #makings = 0;

  /** `mayBeInMaking` tells whether a new room can be the one that the reader is making. */
  constructor(mayBeInMaking: (entry: RoomEntry) => boolean) {
    this.#mayBeInMaking = mayBeInMaking;
  }

  entryOf(roomId: string): RoomEntry | undefined {
    return this.#held.get(roomId)?.entry;
  }

  /** Keeps the entries of held rooms back, and gives the others. */
  sift(entries: NewEntries): NewEntries {
    const listed = new Map(entries);
    for (const [roomId, entry] of entries) {
      const isMade = this.#makings > 0 && entry !== undefined && this.#mayBeInMaking(entry);
      const during = this.#held.get(roomId)?.during ?? (isMade ? "Making" : undefined);
      if (!during) continue;
      this.#held.set(roomId, { during, entry });
      listed.delete(roomId);
    }
    return listed;
  }

  beginMaking(): void {
    this.#makings += 1;
  }

  /** Nobody knows which room belongs to which making: once the last has ended, this gives what all of them made. */
  endMaking(): NewEntries {
    this.#makings -= 1;
    if (this.#makings > 0) return new Map();
    return this.#letGo([...this.#held].flatMap(([roomId, { during }]) => (during === "Making" ? [roomId] : [])));
  }

  beginLeaving(entries: readonly RoomEntry[]): void {
    for (const entry of entries) this.#held.set(entry.summary.roomId, { during: "Leaving", entry });
  }

  /** Gives the entries of rooms that the reader was leaving. Those that they are still in have one. */
  endLeaving(entries: readonly RoomEntry[]): NewEntries {
    return this.#letGo(entries.map(({ summary }) => summary.roomId));
  }

  #letGo(roomIds: readonly string[]): NewEntries {
    const entries = new Map(roomIds.map((roomId) => [roomId, this.entryOf(roomId)]));
    for (const roomId of roomIds) this.#held.delete(roomId);
    return entries;
  }
}
