import type { PersonFace } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { SwitchEntry, SwitchResults, SwitchScope } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { NO_MATCH, nameDistance, type PersonWords, personDistance, personWords } from "../../shared/name-distance.ts";
import { personFace } from "../events/face.ts";
import type { SessionContext } from "../session/session-context.ts";
import { conversationWith } from "./direct-messages.ts";
import type { PeopleOfRooms } from "./people-of-rooms.ts";
import { spaceSummaryOf } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { isShown } from "./room-lists.ts";

const SCOPES: Readonly<Record<string, SwitchScope>> = { "@": "People", "#": "TextChannels", "*": "Spaces" };
const MOST_RESULTS = 20;
const MOST_PREVIOUS = 10;

interface Candidate {
  /** Made only of those that are shown: every letter looks through all of them. */
  readonly entry: () => SwitchEntry;
  readonly personId?: string;
  /** A room's or a space's name, folded, or what the person goes by. */
  readonly words: string | PersonWords;
  readonly lastActivity: number;
  /** Somebody whom the reader only shares a room with comes after everything that is theirs. */
  readonly isDistant?: boolean;
}

/** Finds rooms, people and spaces by what the reader types, and the places that they were in before. */
export function quickSwitcherOperations(
  context: SessionContext,
  book: RoomBook,
  people: PeopleOfRooms,
  recentRooms: () => readonly string[],
) {
  const personEntry = (person: PersonFace): SwitchEntry =>
    conversationWith(context, book, person.userId)
      ? { kind: "Person", person }
      : { kind: "Person", person, isStranger: true };

  /** A conversation of two is offered as the person. */
  const roomCandidate = ({ summary, lastActivity }: RoomEntry): Candidate => {
    const { roomId, displayName, partnerId, avatarUrl } = summary;
    if (partnerId !== undefined) {
      return {
        entry: () => personEntry(personFace(partnerId, displayName, avatarUrl)),
        personId: partnerId,
        words: personWords(partnerId, displayName),
        lastActivity,
      };
    }
    return {
      entry: () =>
        present({ kind: "Room" as const, room: summary, place: summary.isDm ? undefined : book.placeOf(roomId) }),
      words: folded(displayName),
      lastActivity,
    };
  };

  const candidates = async (scope: SwitchScope, isSearch: boolean): Promise<Candidate[]> => {
    const found: Candidate[] = [];
    if (scope !== "Spaces") {
      for (const entry of book.entries.values()) {
        if (!isShown(entry)) continue;
        const isPerson = entry.summary.partnerId !== undefined;
        if (scope === "Everything" || isPerson === (scope === "People")) found.push(roomCandidate(entry));
      }
    }
    if (scope === "Everything" || scope === "Spaces") {
      book.spaces.forEach((mapped, index) => {
        const space = spaceSummaryOf(book, mapped);
        found.push({ entry: () => ({ kind: "Space", space }), words: folded(space.displayName), lastActivity: -index });
      });
    }
    if (isSearch && (scope === "Everything" || scope === "People")) {
      // A conversation may have a name of its own: whoever it is with is found by theirs too.
      const partners = new Map(found.map(({ personId, lastActivity }) => [personId, lastActivity]));
      for (const { userId, name, picture, words } of await people()) {
        const entry = (): SwitchEntry => personEntry(personFace(userId, name, picture));
        const lastActivity = partners.get(userId) ?? 0;
        found.push({ entry, personId: userId, words, lastActivity, isDistant: !partners.has(userId) });
      }
    }
    return found;
  };

  return {
    async switchResults(typed: string): Promise<SwitchResults> {
      const scope = SCOPES[typed.trimStart()[0] ?? ""] ?? "Everything";
      const term = (scope === "Everything" ? typed : typed.trimStart().slice(1)).trim();
      const wanted = folded(term);
      const [nameOff, personOff] = [nameDistance(wanted), personDistance(wanted)];
      const entries = (await candidates(scope, term !== ""))
        .map((candidate) => {
          const { words } = candidate;
          return { candidate, distance: typeof words === "string" ? nameOff(words) : personOff(words) };
        })
        .filter(({ distance }) => distance < NO_MATCH)
        .sort(
          ({ candidate: a, distance }, { candidate: b, distance: other }) =>
            Number(a.isDistant ?? false) - Number(b.isDistant ?? false) ||
            distance - other ||
            b.lastActivity - a.lastActivity,
        )
        .map(({ candidate }) => candidate)
        .filter(eachPersonOnce())
        .slice(0, MOST_RESULTS)
        .map(({ entry }) => entry());
      return { scope, term, entries: scope === "Everything" && term === "" ? [] : entries };
    },

    async previousChannels(): Promise<readonly SwitchEntry[]> {
      // The switcher has just opened: the first letter will ask for them.
      void people();
      return recentRooms()
        .flatMap((roomId) => book.entries.get(roomId) ?? [])
        .filter(isShown)
        .map(roomCandidate)
        .filter(eachPersonOnce())
        .slice(0, MOST_PREVIOUS)
        .map(({ entry }) => entry());
    },
  };
}

/** Keeps the first of several conversations with one person. Each of them is offered as the person. */
function eachPersonOnce(): (candidate: Candidate) => boolean {
  const seen = new Set<string>();
  return ({ personId }) => {
    if (personId === undefined) return true;
    const isNew = !seen.has(personId);
    seen.add(personId);
    return isNew;
  };
}
