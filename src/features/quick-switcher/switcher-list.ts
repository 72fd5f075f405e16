import type { RoomId, UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { SwitchScope } from "../../shared/core-port/rooms.ts";
import { searchTermOf } from "../../shared/search-term.ts";
import type { SwitcherEntry, SwitcherSearch } from "./switcher-search.ts";

const PREVIOUS_CHANNELS = "Previous Channels";

const SCOPE_HEADINGS: Readonly<Record<SwitchScope, string | undefined>> = {
  Everything: undefined,
  People: "Searching People",
  TextChannels: "Searching Text Channels",
  Spaces: "Searching Spaces",
};

/** What the quick switcher shows under its field. */
interface SwitcherList {
  readonly heading: string | undefined;
  readonly entries: readonly SwitcherEntry[];
  /** Nothing goes by what was typed, and no answer is still to come. */
  readonly noResults: boolean;
}

/** The room that the reader is in, and the other person of a conversation of two. */
interface SwitcherOpenRoom {
  readonly roomId: RoomId;
  readonly partnerId?: UserId;
}

const NO_ENTRIES: readonly SwitcherEntry[] = [];

/** Tells an entry from the others of its list. */
export function entryKeyOf(entry: SwitcherEntry): string {
  if (entry.kind === "Room") return `Room ${entry.room.roomId}`;
  return entry.kind === "Person" ? `Person ${entry.person.userId}` : `Space ${entry.space.spaceId}`;
}

export function entryNameOf(entry: SwitcherEntry): string {
  if (entry.kind === "Room") return entry.room.displayName;
  return entry.kind === "Person" ? entry.person.displayName : entry.space.displayName;
}

/** The core's entries, and under them whoever else the directory found, each once. */
function withDirectory(entries: readonly SwitcherEntry[], people: readonly PersonFace[]): readonly SwitcherEntry[] {
  const listed = new Set(entries.map((entry) => entry.kind === "Person" && entry.person.userId));
  const added = people.filter(({ userId }) => !listed.has(userId) && listed.add(userId));
  if (added.length === 0) return entries;
  return [...entries, ...added.map((person) => ({ kind: "Person" as const, person, isStranger: true }))];
}

/**
 * The row that Enter takes before the reader has chosen one. It would invite a stranger: that takes their whole name, which
 * nobody else there has, or their address. -1 is none.
 */
export function firstChoiceOf(entries: readonly SwitcherEntry[], typed: string): number {
  const formOf = (name: string): string => searchTermOf(name).replace(/^@/, "");
  const wanted = formOf(typed);
  const isStranger = (entry: SwitcherEntry): boolean => entry.kind === "Person" && entry.isStranger === true;
  const meant = entries.filter(
    (entry) =>
      entry.kind === "Person" &&
      [entry.person.displayName, entry.person.userId].some((name) => formOf(name) === wanted),
  );
  return entries.findIndex((entry) => !isStranger(entry) || (meant.length === 1 && meant[0] === entry));
}

function withoutOpen(previous: readonly SwitcherEntry[], open: SwitcherOpenRoom | undefined): readonly SwitcherEntry[] {
  if (!open) return previous;
  return previous.filter((entry) => {
    if (entry.kind === "Room") return entry.room.roomId !== open.roomId;
    return entry.kind !== "Person" || entry.person.userId !== open.partnerId;
  });
}

/** Where the reader was before, until they type what they look for. */
export function switcherListOf(
  { text, results, people, previous = NO_ENTRIES }: SwitcherSearch,
  open: SwitcherOpenRoom | undefined,
): SwitcherList {
  if (text === "" || (results?.scope === "Everything" && results.term === "")) {
    return { heading: PREVIOUS_CHANNELS, entries: withoutOpen(previous, open), noResults: false };
  }
  if (!results) return { heading: undefined, entries: NO_ENTRIES, noResults: false };
  const entries = withDirectory(results.entries, people ?? []);
  return { heading: SCOPE_HEADINGS[results.scope], entries, noResults: entries.length === 0 && people !== undefined };
}
