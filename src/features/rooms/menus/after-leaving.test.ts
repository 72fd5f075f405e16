/*
 * Checks which room is shown after the reader leaves one, with a real ChosenPlaceStore over a
 * hand-made core. readerIn builds the two from a remembered place and waits until the store has
 * read it; the table then leaves a room through openAfterLeaving and compares the room now chosen.
 */
import { expect, test, vi } from "vitest";
import type { Core } from "../../../common/core/core.ts";
import type { RememberedPlaces } from "../../../common/core/page-records.ts";
import { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { room } from "../../../testing/records.ts";
import { openAfterLeaving } from "./after-leaving.ts";

const rooms = ["first", "second", "third"].map((name) => room(name, { roomId: name }));

/** A reader in a place with three rooms, one of which is open. */
async function readerIn(place: Place, roomId: string) {
  const places: RememberedPlaces = {
    shown: place,
    spaceRooms: new Map([["garden", roomId]]),
    homeRoomId: roomId,
    roomsRoomId: roomId,
  };
  // Remembering a room is refused in all cases: the new choice must hold all the same, and
  // openAfterLeaving must still resolve.
  const core = {
    rememberedPlaces: () => Promise.resolve(places),
    rememberRoom: vi.fn(() => Promise.reject(new Error("the disk is full"))),
    forgetHomeRoom: vi.fn(() => Promise.resolve()),
    roomsPlacement: new ValueStore(undefined),
    directMessages: new ValueStore(rooms),
    roomsByName: new ValueStore(rooms),
    spaceTree: (spaceId: string) =>
      new ValueStore(spaceId === "garden" ? { rooms: [], categories: [{ rooms }] } : undefined),
  } as unknown as Core;
  const chosen = new ChosenPlaceStore(core);
  // The remembered places arrive asynchronously. Without this wait the snapshot could still be
  // empty, and openAfterLeaving would return at once.
  await new Promise<void>((read) => chosen.subscribe(read));
  return { core, chosen };
}

const garden: Place = { kind: "Space", spaceId: "garden" };

// The columns are the case, the place, the open room, the room left and the room expected next.
test.each<[string, Place, string, string, string | undefined]>([
  ["the top of the list follows, not the neighbour", garden, "third", "third", "first"],
  ["the second follows the first", { kind: "Rooms" }, "first", "first", "second"],
  ["nothing moves while another room is open", garden, "second", "third", "second"],
  ["Home shows no room", { kind: "Home" }, "second", "second", undefined],
  ["a space whose rooms are unknown shows none", { kind: "Space", spaceId: "other" }, "x", "x", undefined],
])("after a leave %s", async (_, place, open, left, next) => {
  const { core, chosen } = await readerIn(place, open);
  // No room is remembered for this space, so x is opened by hand; the refusal from rememberRoom
  // does not matter here.
  if (place.kind === "Space" && place.spaceId === "other") await chosen.chooseRoom(open).catch(() => {});
  await openAfterLeaving(core, chosen, left);
  expect(chosen.snapshot()?.roomId).toBe(next);
  expect(core.forgetHomeRoom).toHaveBeenCalledTimes(place.kind === "Home" ? 1 : 0);
});
