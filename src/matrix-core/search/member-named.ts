import { givenName, localPartOf } from "../people/face.ts";
import type { Database } from "../storage/database.ts";

/**
 * Finds whom a word after "from:" or "mentions:" means: by their name in the room, the first part of their id, or one word
 * of a longer name that nobody else there has. Somebody who is there comes before one who has left. It reads no more of a
 * member than the name, as a large room has thousands.
 */
export function memberNamed(database: Database, room: number, name: string): string | undefined {
  const wanted = name.toLowerCase();
  const members = database
    .all<{ userId: string; name: string | null }>(
      `SELECT state_key AS userId,
         coalesce(event ->> '$.content.displayname', event ->> '$.unsigned.prev_content.displayname') AS name
       FROM state WHERE room = ? AND type = 'm.room.member' AND membership IS NOT NULL ORDER BY membership <> 'join'`,
      room,
    )
    .map(({ userId, name }) => ({ userId, name: givenName(name)?.toLowerCase() }));
  const whole = members.find(({ userId, name }) => name === wanted || localPartOf(userId).toLowerCase() === wanted);
  const [called, another] = members.filter(({ name }) => name?.split(/\s+/).includes(wanted));
  return (whole ?? (another ? undefined : called))?.userId;
}
