import type { RoomId } from "../../../shared/core-port/identifiers.ts";

/** Of how many rooms left something is kept, so that going back to one finds it as it was. */
export const ROOMS_KEPT = 5;

/** Puts a room first among the recent ones, and tells which fall out beyond the limit. */
export function withLatest(
  rooms: readonly RoomId[],
  latest: RoomId,
  limit: number,
): { readonly kept: readonly RoomId[]; readonly dropped: readonly RoomId[] } {
  const ordered = [latest, ...rooms.filter((roomId) => roomId !== latest)];
  return { kept: ordered.slice(0, limit), dropped: ordered.slice(limit) };
}
