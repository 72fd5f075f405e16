import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import { nameToldApart } from "../events/face.ts";
import { shapeOf } from "../text/name-shape.ts";
import type { RoomEntry } from "./room-entry.ts";

/**
 * Tells conversations apart that look alike. Anybody can take somebody else's name, or give it to their conversation: where
 * two people are called the same on the reader's list, each has their id behind the name.
 */
export class Namesakes {
  /** The summaries with an id behind the name by those without it, and the other way round. */
  readonly #told = new WeakMap<RoomSummary, RoomSummary>();
  readonly #made = new WeakMap<RoomSummary, RoomSummary>();

  /** The entry by its own name alone. */
  asMade(entry: RoomEntry): RoomEntry {
    const summary = this.#made.get(entry.summary);
    return summary ? { ...entry, summary } : entry;
  }

  /** Gives the entries that go by another name now; `before` has those that a change touched, as they were. */
  renamed(
    entries: ReadonlyMap<string, RoomEntry>,
    before: ReadonlyMap<string, RoomEntry | undefined>,
  ): ReadonlyMap<string, RoomEntry> {
    const renamed = new Map<string, RoomEntry>();
    if ([...before].every(([roomId, old]) => callOf(old) === callOf(entries.get(roomId)))) return renamed;
    const bearers = new Map<string, Set<string>>();
    const all = [...entries].map(([roomId, entry]) => {
      const { summary } = this.asMade(entry);
      const { partnerId, displayName } = summary;
      if (partnerId === undefined || !isListed(entry)) return { roomId, entry, summary };
      const shape = shapeOf(displayName);
      const people = bearers.get(shape) ?? new Set();
      bearers.set(shape, people.add(partnerId));
      return { roomId, entry, summary, people };
    });
    for (const { roomId, entry, summary: made, people } of all) {
      const summary = people && people.size > 1 ? this.#withId(made) : made;
      if (summary !== entry.summary) renamed.set(roomId, { ...entry, summary });
    }
    return renamed;
  }

  #withId(made: RoomSummary): RoomSummary {
    const { displayName, partnerId = "" } = made;
    const told = this.#told.get(made) ?? { ...made, displayName: nameToldApart(displayName, partnerId, true) };
    this.#told.set(made, told);
    this.#made.set(told, made);
    return told;
  }
}

const isListed = ({ membership, isClosed }: RoomEntry): boolean => membership === "join" && !isClosed;

/** Whom a conversation on the reader's list is with, and its name; none for any other room. */
const callOf = (entry: RoomEntry | undefined): string | undefined =>
  entry?.summary.partnerId !== undefined && isListed(entry)
    ? `${entry.summary.partnerId} ${entry.summary.displayName}`
    : undefined;
