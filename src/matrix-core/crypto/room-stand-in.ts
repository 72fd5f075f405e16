import { text } from "../matrix-event.ts";
import type { Membership, RoomStore } from "../storage/room-store.ts";
import type { RoomMember, RoomStandIn } from "./sdk-crypto.ts";
import { isUserId } from "./user-ids.ts";

/** Answers for a room, out of the store, what the encryption layer asks of one. */
export function standInFor(
  roomId: string,
  rooms: RoomStore,
  loadMembers: (roomId: string) => Promise<void>,
  guestsOf: (roomId: string) => readonly string[],
): RoomStandIn {
  const room = (): number => rooms.numberOf(roomId) ?? 0;
  const visibility = (): string =>
    text(rooms.stateContent(room(), "m.room.history_visibility").history_visibility) ?? "shared";
  const members = (...memberships: readonly Membership[]): readonly RoomMember[] =>
    rooms.members(room(), ...memberships).filter(({ userId }) => isUserId(userId));
  const forInvited = (): boolean => visibility() !== "joined";
  return {
    roomId,
    getJoinedMembers: () => members("join"),
    async getEncryptionTargetMembers() {
      await loadMembers(roomId);
      if (!forInvited()) return members("join");
      const there = members("join", "invite");
      const known = new Set(there.map(({ userId }) => userId));
      const guests = guestsOf(roomId).filter((userId) => isUserId(userId) && !known.has(userId));
      return [...there, ...guests.map((userId) => ({ userId, membership: "invite" }))];
    },
    shouldEncryptForInvitedMembers: forInvited,
    getHistoryVisibility: visibility,
    getBlacklistUnverifiedDevices: () => null,
  };
}
