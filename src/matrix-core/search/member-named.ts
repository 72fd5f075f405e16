import { givenName, localPartOf } from "../people/face.ts";
import type { Database } from "../storage/database.ts";

/**
 * Finds whom a word after "from:" or "mentions:" means: by their name in the room or the first part of their id. Somebody
 * who is there comes before one who has left. It reads no more of a member than the name, as a large room has thousands.
 */
export function memberNamed(database: Database, room: number, name: string): string | undefined {
  const wanted = name.toLowerCase();
  return database
    .all<{ userId: string; name: string | null }>(
      `SELECT state_key AS userId,
         coalesce(event ->> '$.content.displayname', event ->> '$.unsigned.prev_content.displayname') AS name
       FROM state WHERE room = ? AND type = 'm.room.member' AND membership IS NOT NULL ORDER BY membership <> 'join'`,
      room,
    )
    .find(({ userId, name }) => [givenName(name), localPartOf(userId)].some((each) => each?.toLowerCase() === wanted))
    ?.userId;
}
