import { folded } from "../../shared/folded.ts";
import { localPartOf } from "../events/face.ts";
import type { Database } from "../storage/database.ts";
import { givenName } from "../text/given-name.ts";
import type { NamedPerson } from "./search-words.ts";

/** A name as it is compared: nobody types all the quotation marks that stand in one, and some put others round it. */
const plainName = (name: string): string => folded(name).replace(/["']/g, "").trim().replace(/\s+/g, " ");

/**
 * Finds whom the words after "from:" or "mentions:" begin with: by a name of theirs, however many words it has, the first
 * part of their id, or one word of a longer name, or its beginning, that nobody else there has. Somebody who is there comes
 * before one who has left. It reads no more of a member than the name, as a large room has thousands.
 */
export function memberNamed(database: Database, room: number, words: readonly string[]): NamedPerson | undefined {
  const typed = `${plainName(words.join(" ")).replace(/^@/, "")} `;
  const isTyped = (name: string): boolean => name !== "" && typed.startsWith(`${name} `);
  const members = database
    .all<{ userId: string; name: string | null }>(
      `SELECT state_key AS userId,
         coalesce(event ->> '$.content.displayname', event ->> '$.unsigned.prev_content.displayname') AS name
       FROM state WHERE room = ? AND type = 'm.room.member' AND membership IS NOT NULL ORDER BY membership <> 'join'`,
      room,
    )
    .map(({ userId, name }) => ({ userId, name: plainName(givenName(name) ?? "") }));
  const whole = members
    .flatMap(({ userId, name }) => [name, plainName(localPartOf(userId))].map((known) => ({ userId, known })))
    .filter(({ known }) => isTyped(known))
    .reduce<{ userId: string; known: string } | undefined>(
      (best, one) => (best && best.known.length >= one.known.length ? best : one),
      undefined,
    );
  if (whole) return { userId: whole.userId, words: whole.known.split(" ").length };
  const begun = typed.slice(0, typed.indexOf(" "));
  for (const isMeant of [isTyped, (word: string) => begun !== "" && word.startsWith(begun)]) {
    const [called, another] = members.filter(({ name }) => name.split(/[ ,]+/).some(isMeant));
    if (called) return another ? undefined : { userId: called.userId, words: 1 };
  }
  return undefined;
}
