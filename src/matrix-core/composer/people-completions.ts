import type { CompletionRow } from "../../shared/core-port/composing.ts";
import { folded } from "../../shared/folded.ts";
import { NO_MATCH, type PersonWords, personDistance, personWords } from "../../shared/name-distance.ts";
import { within } from "../../shared/within.ts";
import { localPartOf, memberFace } from "../events/face.ts";
import type { RoomView } from "../events/room-view.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import { givenName } from "../text/given-name.ts";
import { compareNames } from "../text/name-order.ts";

/** Of the newest messages, those whose writers are offered first. */
const RECENT_MESSAGES = 200;
/** What a member list may take that is there already, or nearly so, and one that only the homeserver has. */
const AT_ONCE_MS = 100;
const PATIENCE_MS = 5000;
/** So long the names serve the letters that the reader types one after another: a large room has thousands. */
const NAMES_STAND_MS = 3000;

interface NamedMember {
  readonly userId: string;
  readonly name: string;
  readonly words: PersonWords;
}

interface Match {
  readonly member: NamedMember;
  readonly distance: number;
  /** How many others have written since. */
  readonly recency: number;
}

/** Finds a room's people by what the reader types of their names, those first who wrote last. */
export function peopleCompletions(context: SessionContext, { room, roomId, face }: RoomView, most: number) {
  const { rooms, database } = context;
  /** What the first letter waits for; those typed right after it wait no longer. */
  let atOnce: Promise<unknown> | undefined;
  let names: { readonly of: string; readonly readAt: number; readonly members: readonly NamedMember[] } | undefined;

  /** A ban names nobody, but whoever was there is known by the name that they had. */
  const namesOf = (membership: Membership) =>
    membership === "ban"
      ? rooms
          .shownMembers(room, membership)
          .map(({ userId, event }) => ({ userId, name: memberFace(userId, event).displayName }))
      : rooms.memberNames(room, membership);
  const membersOf = (membership: Membership): readonly NamedMember[] => {
    const of = `${membership} ${rooms.room(roomId)?.wholeMembers}`;
    if (names?.of !== of || Date.now() - names.readAt > NAMES_STAND_MS) {
      const members = namesOf(membership).map(({ userId, name }) => {
        const shown = givenName(name) ?? localPartOf(userId);
        return { userId, name: shown, words: personWords(userId, shown) };
      });
      names = { of, readAt: Date.now(), members };
    }
    return names.members;
  };

  const known = (query: string, membership: Membership): readonly CompletionRow[] => {
    const writers = database.column<string>(
      `SELECT sender FROM (SELECT sender, time FROM event WHERE room = ? AND state_key IS NULL
       ORDER BY segment DESC, position DESC LIMIT ?) GROUP BY sender ORDER BY max(time) DESC`,
      room,
      RECENT_MESSAGES,
    );
    const place = new Map(writers.map((sender, index) => [sender, index]));
    const distanceOf = personDistance(folded(query));
    const best: Match[] = [];
    for (const member of membersOf(membership)) {
      if (member.userId === context.userId) continue;
      const distance = distanceOf(member.words);
      if (distance >= NO_MATCH) continue;
      const match = { member, distance, recency: place.get(member.userId) ?? writers.length };
      const last = best.at(-1);
      if (best.length === most && last && compareMatches(match, last) >= 0) continue;
      const at = best.findIndex((other) => compareMatches(match, other) < 0);
      best.splice(at === -1 ? best.length : at, 0, match);
      best.length = Math.min(best.length, most);
    }
    return best.map(({ member }) => ({ kind: "Member", ...face(member.userId) }));
  };

  return async (query: string, membership: Membership): Promise<readonly CompletionRow[]> => {
    const loaded = context.loadMembers(roomId).catch(() => undefined);
    // Those whom the store knows are offered at once. Whoever means somebody else waits: no answer would say that there is
    // nobody of that name.
    atOnce ??= within(AT_ONCE_MS, loaded);
    await atOnce;
    const rows = known(query, membership);
    if (rows.length > 0) return rows;
    await within(PATIENCE_MS, loaded);
    return known(query, membership);
  };
}

function compareMatches(a: Match, b: Match): number {
  return a.distance - b.distance || a.recency - b.recency || compareNames(a.member.name, b.member.name);
}
