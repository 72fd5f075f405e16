import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { RoomSummary } from "../../core/page-records.ts";

/** The other person of a conversation of two; nobody for any other room. */
export function partnerFaceOf(room: RoomSummary | undefined): PersonFace | undefined {
  if (room?.partnerId === undefined) return undefined;
  const { partnerId: userId, displayName, avatarIndex, initials, avatarUrl } = room;
  return { userId, displayName, avatarIndex, initials, ...(avatarUrl !== undefined && { avatarUrl }) };
}
