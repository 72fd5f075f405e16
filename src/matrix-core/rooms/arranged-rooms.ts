import { Namesakes } from "./namesakes.ts";
import { isJoinedSpace, type NewEntries, type RoomEntry } from "./room-entry.ts";
import type { EntryChange } from "./sorted-list.ts";
import { mapSpaces, type SpaceMap, type SpaceNode } from "./space-map.ts";
import { goesOnElsewhere, newestSpaces, withUpgradedRooms } from "./upgrades.ts";

/** What new entries changed, also in those of other rooms. */
export interface Rearranged {
  readonly changes: readonly EntryChange<RoomEntry>[];
  /** Whether the spaces are arranged otherwise. */
  readonly spacesChanged: boolean;
}

/** The entries of all rooms on the lists, with what they owe to one another. */
export class ArrangedRooms {
  readonly entries = new Map<string, RoomEntry>();
  map: SpaceMap = { spaces: [], places: new Map() };
  /** Known spaces that the reader is not in. */
  otherSpaces: readonly SpaceNode[];
  /** Rooms that went on in another one, and closed conversations, that the reader opened in this run all the same. */
  readonly #revisited = new Set<string>();
  readonly #namesakes = new Namesakes();

  constructor(otherSpaces: readonly SpaceNode[]) {
    this.otherSpaces = otherSpaces;
  }

  /** A room's entry as it was taken in, by its own name alone. */
  asMade(roomId: string): RoomEntry | undefined {
    const entry = this.entries.get(roomId);
    return entry && this.#namesakes.asMade(entry);
  }

  take(entries: NewEntries): Rearranged {
    return this.#arrange(entries, false);
  }

  /** Takes in what is told of spaces that the reader is not in; gives nothing where all of it was known. */
  learnSpaces(spaces: readonly SpaceNode[]): Rearranged | undefined {
    const ids = new Set(spaces.map((space) => space.spaceId));
    const next = [...this.otherSpaces.filter((space) => !ids.has(space.spaceId)), ...spaces];
    if (JSON.stringify(next) === JSON.stringify(this.otherSpaces)) return undefined;
    this.otherSpaces = next;
    return this.#arrange(new Map(), true);
  }

  /** Lists a room again that went on in another one, or a conversation that was closed. */
  revisit(roomId: string): Rearranged | undefined {
    const entry = this.asMade(roomId);
    if (!entry?.isReplaced && !entry?.isClosed) return undefined;
    this.#revisited.add(roomId);
    return this.#arrange(new Map([[roomId, entry]]), entry.isReplaced);
  }

  /** The reader closes a conversation that they may have opened again: its next entry counts as it stands. */
  closeAgain(roomId: string): void {
    this.#revisited.delete(roomId);
  }

  /** Takes the rooms off the lists again that went on in this one. */
  goOnIn(roomId: string): Rearranged | undefined {
    const earlier = [...this.#revisited].filter((id) => this.entries.get(id)?.successor === roomId);
    if (earlier.length === 0) return undefined;
    for (const id of earlier) this.#revisited.delete(id);
    return this.#arrange(new Map(earlier.map((id) => [id, this.asMade(id)])), true);
  }

  #arrange(entries: NewEntries, arrangesAnew: boolean): Rearranged {
    const before = new Map<string, RoomEntry | undefined>();
    const set = (roomId: string, entry: RoomEntry | undefined): void => {
      if (!before.has(roomId)) before.set(roomId, this.entries.get(roomId));
      if (entry) this.entries.set(roomId, entry);
      else this.entries.delete(roomId);
    };
    let spacesChanged = arrangesAnew;
    let successorsChanged = false;
    for (const [roomId, entry] of entries) {
      const old = this.entries.get(roomId);
      spacesChanged ||= isArrangedOtherwise(old, entry);
      successorsChanged ||= old?.successor !== entry?.successor || old?.membership !== entry?.membership;
      const isClosed = entry?.isClosed === true && !this.#revisited.has(roomId);
      const isReplaced = old?.isReplaced ?? false;
      set(roomId, entry && { ...entry, isClosed, isInSpace: this.map.places.has(roomId), isReplaced });
    }
    if (spacesChanged || successorsChanged) {
      this.map = mapSpaces(
        withUpgradedRooms(this.entries, newestSpaces(this.entries)),
        withUpgradedRooms(this.entries, this.otherSpaces),
      );
      for (const [roomId, entry] of this.entries) {
        const isInSpace = this.map.places.has(roomId);
        const isReplaced = !this.#revisited.has(roomId) && goesOnElsewhere(this.entries, roomId);
        if (entry.isInSpace !== isInSpace || entry.isReplaced !== isReplaced) {
          set(roomId, { ...entry, isInSpace, isReplaced });
        }
      }
    }
    for (const [roomId, entry] of this.#namesakes.renamed(this.entries, before)) set(roomId, entry);
    const changes = [...before].map(([roomId, old]) => ({ before: old, after: this.entries.get(roomId) }));
    return { changes, spacesChanged };
  }
}

function isArrangedOtherwise(before: RoomEntry | undefined, after: RoomEntry | undefined): boolean {
  const old = before && isJoinedSpace(before) ? before : undefined;
  const next = after && isJoinedSpace(after) ? after : undefined;
  if (!old && !next) return false;
  return (
    old?.order !== next?.order ||
    old?.summary.displayName !== next?.summary.displayName ||
    JSON.stringify(old?.children) !== JSON.stringify(next?.children)
  );
}
