import { Logger } from "../../shared/log.ts";
import { type PersonWords, personWords } from "../../shared/name-distance.ts";
import { record, text } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { givenName } from "../text/given-name.ts";

const log = new Logger("matrix-core/rooms/people-of-rooms");

/** Members come and go all the time; they are read anew for one search, not for each letter of it. */
const PEOPLE_STAND_MS = 3000;
const MOST_PEOPLE = 20_000;
const MEMBERS_AT_ONCE = 500;
/** How long the reading may hold the core's thread at a time. */
const TURN_MS = 8;

interface KnownPerson {
  readonly userId: string;
  /** Their own name and picture. */
  readonly name: string | undefined;
  readonly picture: string | undefined;
  /** With whatever else they go by in some room. */
  readonly words: PersonWords;
}

export type PeopleOfRooms = () => Promise<readonly KnownPerson[]>;

/**
 * Everybody in the reader's rooms, each by their own name, however a room calls them. Those who were there a moment ago come
 * at once; only the first answer waits for them.
 */
export function openPeopleOfRooms(context: SessionContext): PeopleOfRooms {
  let people: readonly KnownPerson[] | undefined;
  let reading: Promise<void> | undefined;
  let readAt = 0;
  let hasNews = true;
  context.changes.follow((step) => {
    const isMember = ({ type }: { readonly type: string }): boolean => type === "m.room.member";
    hasNews ||= [...step.rooms.values()].some(({ state }) => state.some(isMember));
  });
  const read = async (): Promise<void> => {
    readAt = Date.now();
    hasNews = false;
    try {
      people = await readPeople(context);
    } catch (error) {
      hasNews = true;
      log.warn("the people of the reader's rooms could not be read", { error });
    }
    reading = undefined;
  };
  return async () => {
    if (hasNews && Date.now() - readAt > PEOPLE_STAND_MS) reading ??= read();
    if (!people) await reading;
    return people ?? [];
  };
}

/** How one or several rooms show somebody. */
interface Look {
  readonly name: string | undefined;
  readonly picture: string | undefined;
  readonly rooms: number[];
}

async function readPeople({ database, rooms, userId: ownId }: SessionContext): Promise<readonly KnownPerson[]> {
  let turn = performance.now();
  const nextTurn = async (): Promise<void> => {
    if (performance.now() - turn < TURN_MS) return;
    await new Promise(setImmediate);
    turn = performance.now();
  };
  const people = new Map<string, Look[]>();
  for (const { number } of database.all<{ number: number }>("SELECT number FROM room WHERE membership = 'join'")) {
    let members: readonly { readonly userId: string; readonly name: unknown; readonly picture: unknown }[];
    let last = "";
    do {
      members = database.all(
        `SELECT state_key AS userId, event ->> '$.content.displayname' AS name,
           event ->> '$.content.avatar_url' AS picture
         FROM state WHERE room = ? AND type = 'm.room.member' AND state_key > ? AND membership = 'join'
         ORDER BY state_key LIMIT ?`,
        number,
        last,
        MEMBERS_AT_ONCE,
      );
      for (const { userId, ...look } of members) {
        const [name, picture] = [givenName(look.name), text(look.picture)];
        const looks = people.get(userId) ?? [];
        const same = looks.find((other) => other.name === name);
        if (same) same.rooms.push(number);
        else if (userId !== ownId && (looks.length > 0 || people.size < MOST_PEOPLE)) {
          people.set(userId, [...looks, { name, picture, rooms: [number] }]);
        }
        last = userId;
      }
      await nextTurn();
    } while (members.length === MEMBERS_AT_ONCE);
  }

  const profiles = database.all<{ user_id: string; name: string | null }>(
    "SELECT user_id, content ->> '$.displayname' AS name FROM profile",
  );
  const ownNames = new Map(profiles.map(({ user_id, name }) => [user_id, givenName(name)]));
  /** A name for one room was set there by itself, and after all that the person did to their own. */
  const setThere = (userId: string, { rooms: numbers }: Look): number =>
    Math.min(
      ...numbers.map((room) => {
        const event = rooms.member(room, userId)?.event;
        return record(event?.unsigned?.prev_content)?.membership === "join" ? (event?.origin_server_ts ?? 0) : 0;
      }),
    );
  const ownLook = (userId: string, looks: readonly Look[]): Look | undefined => {
    if (looks.length === 1) return looks[0];
    const told = looks.find(({ name }) => name !== undefined && name === ownNames.get(userId));
    const byRooms = (one: Look, other: Look): number =>
      other.rooms.length - one.rooms.length || setThere(userId, one) - setThere(userId, other);
    return told ?? looks.toSorted(byRooms)[0];
  };
  const known: KnownPerson[] = [];
  for (const [userId, looks] of people) {
    const { name, picture } = ownLook(userId, looks) ?? {};
    const names = looks.flatMap((look) => look.name ?? []);
    known.push({ userId, name, picture, words: personWords(userId, ...names) });
    await nextTurn();
  }
  return known;
}
