/*
 * Keeps one moment in the database it is given: the first call stores the clock's milliseconds,
 * and later calls read them back.
 */
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const SIGNED_IN_AT = "timeline/signed-in-at";

/** When this device signed in, or first asked. */
export function signedInAt(own: Database): number {
  const known = keptValue<number>(own, SIGNED_IN_AT);
  if (known !== undefined) return known;
  const now = Date.now();
  keepValue(own, SIGNED_IN_AT, now);
  return now;
}
