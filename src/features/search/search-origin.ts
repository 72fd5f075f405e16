/*
 * Pairs a place with the three room fields a search needs, copied one by one so that no other
 * field comes along.
 */
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { Place } from "../../shared/core-port/rooms.ts";

/** Where a search was made from. */
export interface SearchOrigin {
  readonly place: Place;
  readonly room: Pick<RoomSummary, "roomId" | "isDm" | "isBridged">;
}

export function searchOriginOf(place: Place, { roomId, isDm, isBridged }: SearchOrigin["room"]): SearchOrigin {
  return { place, room: { roomId, isDm, isBridged } };
}
