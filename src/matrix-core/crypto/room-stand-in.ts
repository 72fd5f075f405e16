import { text } from "../matrix-event.ts";
import type { RoomMember, RoomStandIn } from "../session/sdk-crypto.ts";
import { isUserId } from "../session/user-ids.ts";
import type { Membership, RoomStore } from "../storage/room-store.ts";

/** Who gets the key of what is written in a room, as far as its members are known; with the guests whom it waits for. */
export function readersOf(rooms: RoomStore, roomId: string, guests: readonly string[]): readonly RoomMember[] {
  const room = rooms.numberOf(roomId) ?? 0;
  const joined = membersOf(rooms, room, "join");
  const visibility = visibilityOf(rooms, room);
  if (visibility === "joined") return joined;
  const there = [...joined, ...membersOf(rooms, room, "invite")];
  // Nobody is to read there what was written before their invitation.
  if (visibility === "invited") return there;
  const known = new Set(there.map(({ userId }) => userId));
  const awaited = guests.filter((userId) => isUserId(userId) && !known.has(userId));
  return [...there, ...awaited.map((userId) => ({ userId, membership: "invite" }))];
}

const membersOf = (rooms: RoomStore, room: number, membership: Membership): readonly RoomMember[] =>
  rooms
    .memberIds(room, membership)
    .filter(isUserId)
    .map((userId) => ({ userId, membership }));

const visibilityOf = (rooms: RoomStore, room: number): string =>
  text(rooms.stateContent(room, "m.room.history_visibility").history_visibility) ?? "shared";

/** Answers for a room, out of the store, what the encryption layer asks of one. */
export function standInFor(
  roomId: string,
  rooms: RoomStore,
  loadMembers: (roomId: string) => Promise<void>,
  guestsOf: (roomId: string) => readonly string[],
): RoomStandIn {
  const room = (): number => rooms.numberOf(roomId) ?? 0;
  return {
    roomId,
    getJoinedMembers: () => membersOf(rooms, room(), "join"),
    async getEncryptionTargetMembers() {
      await loadMembers(roomId);
      return readersOf(rooms, roomId, guestsOf(roomId));
    },
    shouldEncryptForInvitedMembers: () => visibilityOf(rooms, room()) !== "joined",
    getHistoryVisibility: () => visibilityOf(rooms, room()),
    getBlacklistUnverifiedDevices: () => null,
  };
}
