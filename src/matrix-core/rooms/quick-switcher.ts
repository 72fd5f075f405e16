import type { PersonFace } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { SwitchScope } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { NO_MATCH, nameDistance, type PersonWords, personDistance, personWords } from "../../shared/name-distance.ts";
import type { CoreSwitchResults } from "../interface.ts";
import { text } from "../matrix-event.ts";
import { givenName, personFace } from "../people/face.ts";
import type { SessionContext } from "../session/session-context.ts";
import { conversationWith } from "./direct-messages.ts";
import { spaceSummaryOf } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";

type Entry = CoreSwitchResults["entries"][number];

const SCOPES: Readonly<Record<string, SwitchScope>> = { "@": "People", "#": "TextChannels", "*": "Spaces" };
const MOST_RESULTS = 20;
const MOST_PREVIOUS = 10;
const MOST_MEMBERS = 20_000;
/** Members come and go; their names need not be newer than this. */
const MEMBERS_STAND_MS = 60_000;

interface Candidate {
  readonly entry: Entry;
  /** A room's or a space's name, folded, or what the person goes by. */
  readonly words: string | PersonWords;
  readonly lastActivity: number;
  /** Somebody whom the reader only shares a room with comes after everything that is theirs. */
  readonly isDistant?: boolean;
}

/** Finds rooms, people and spaces by what the reader types, and the places that they were in before. */
export function quickSwitcherOperations(context: SessionContext, book: RoomBook, recentRooms: () => readonly string[]) {
  const { database, userId: ownId } = context;
  let members: readonly Candidate[] = [];
  let membersReadAt = 0;
  const membersOfRooms = (): readonly Candidate[] => {
    if (Date.now() - membersReadAt < MEMBERS_STAND_MS) return members;
    membersReadAt = Date.now();
    const known = database.all<{ userId: string; name: string | null; picture: string | null; own: string | null }>(
      // Somebody's own name is what they go by in most rooms. A name for one room was set there by itself, and last.
      `SELECT state_key AS userId, event ->> '$.content.displayname' AS name,
         max(event ->> '$.content.avatar_url') AS picture,
         (SELECT content ->> '$.displayname' FROM profile WHERE user_id = state_key) AS own
       FROM state JOIN room ON room.number = state.room AND room.membership = 'join'
       WHERE type = 'm.room.member' AND state.membership = 'join' AND state_key <> ?
       GROUP BY state_key, name ORDER BY count(*) DESC,
         min(event ->> '$.unsigned.prev_content.membership' IS 'join'), min(event ->> '$.origin_server_ts') LIMIT ?`,
      ownId,
      MOST_MEMBERS,
    );
    members = [...Map.groupBy(known, ({ userId }) => userId)].map(([userId, looks]) => {
      const own = looks.find((look) => look.name === look.own) ?? looks[0];
      const person = personFace(userId, text(own?.name), text(own?.picture));
      const names = looks.flatMap(({ name }) => givenName(name) ?? []);
      return { ...personCandidate(person, 0, ...names), isDistant: true };
    });
    return members;
  };

  const isOpen = (entry: RoomEntry): boolean =>
    entry.membership === "join" && !entry.summary.isSpace && !entry.isReplaced;
  /** A conversation of two is offered as the person. */
  const roomCandidate = ({ summary, lastActivity }: RoomEntry): Candidate => {
    const { roomId, displayName, partnerId, avatarUrl } = summary;
    if (partnerId !== undefined) {
      return personCandidate(personFace(partnerId, displayName, avatarUrl), lastActivity);
    }
    const place = summary.isDm ? undefined : book.placeOf(roomId);
    return {
      entry: present({ kind: "Room" as const, room: summary, place }),
      words: folded(displayName),
      lastActivity,
    };
  };

  const candidates = (scope: SwitchScope, isSearch: boolean): Candidate[] => {
    const found: Candidate[] = [];
    if (scope !== "Spaces") {
      for (const entry of book.entries.values()) {
        if (!isOpen(entry)) continue;
        const isPerson = entry.summary.partnerId !== undefined;
        if (scope === "Everything" || isPerson === (scope === "People")) found.push(roomCandidate(entry));
      }
    }
    if (scope === "Everything" || scope === "Spaces") {
      book.spaces.forEach((mapped, index) => {
        const space = spaceSummaryOf(book, mapped);
        found.push({ entry: { kind: "Space", space }, words: folded(space.displayName), lastActivity: -index });
      });
    }
    if (isSearch && (scope === "Everything" || scope === "People")) {
      // A conversation may have a name of its own: whoever it is with is found by theirs too.
      const partners = new Map(found.map((one) => [one.entry.person?.userId, one.lastActivity]));
      for (const member of membersOfRooms()) {
        const lastActivity = partners.get(member.entry.person?.userId);
        found.push(lastActivity === undefined ? member : { ...member, lastActivity, isDistant: false });
      }
    }
    return found;
  };

  const withStranger = (entry: Entry): Entry =>
    entry.person && !conversationWith(context, book, entry.person.userId) ? { ...entry, isStranger: true } : entry;

  return {
    async switchResults(typed: string): Promise<CoreSwitchResults> {
      const scope = SCOPES[typed.trimStart()[0] ?? ""] ?? "Everything";
      const term = (scope === "Everything" ? typed : typed.trimStart().slice(1)).trim();
      const wanted = folded(term);
      const entries = candidates(scope, term !== "")
        .map((candidate) => ({ ...candidate, distance: distanceOf(wanted, candidate.words) }))
        .filter(({ distance }) => distance < NO_MATCH)
        .sort(
          (a, b) =>
            Number(a.isDistant ?? false) - Number(b.isDistant ?? false) ||
            a.distance - b.distance ||
            b.lastActivity - a.lastActivity,
        )
        .map(({ entry }) => entry)
        .filter(eachPersonOnce())
        .slice(0, MOST_RESULTS)
        .map(withStranger);
      return { scope, term, entries: scope === "Everything" && term === "" ? [] : entries };
    },

    async previousChannels(): Promise<readonly Entry[]> {
      return recentRooms()
        .flatMap((roomId) => book.entries.get(roomId) ?? [])
        .filter(isOpen)
        .map((room) => roomCandidate(room).entry)
        .filter(eachPersonOnce())
        .slice(0, MOST_PREVIOUS)
        .map(withStranger);
    },
  };
}

/** Keeps the first of several conversations with one person. Each of them is offered as the person. */
function eachPersonOnce(): (entry: Entry) => boolean {
  const seen = new Set<string>();
  return ({ person }) => {
    if (!person) return true;
    const isNew = !seen.has(person.userId);
    seen.add(person.userId);
    return isNew;
  };
}

const distanceOf = (wanted: string, words: Candidate["words"]): number =>
  typeof words === "string" ? nameDistance(wanted, words) : personDistance(wanted, words);

const personCandidate = (person: PersonFace, lastActivity: number, ...otherNames: readonly string[]): Candidate => ({
  entry: { kind: "Person", person },
  words: personWords(person.userId, person.displayName, ...otherNames),
  lastActivity,
});
