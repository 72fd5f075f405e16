/*
 * Checks HomeOpening and PlacementFollowing on a ChosenPlaceStore whose core talks to a scripted
 * host. The tests hold back single answers of the host, let the reader choose something else
 * meanwhile, and then release them, to show which late answers still count. Each test starts one
 * follower and has to stop it at the end, because the core is shared and its setting would keep
 * the listeners.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomListing } from "../../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../../shared/core-port/settings.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { HomeOpening } from "./home-opening.ts";
import { PlacementFollowing } from "./placement-following.ts";

const pair = pairedCore();
const HOME = { kind: "Home" } as const;
const ROOMS = { kind: "Rooms" } as const;
const SPACE = { kind: "Space", spaceId: "!s" } as const;
const inNoSpace: RoomListing = { isDirect: false };

let chosen: ChosenPlaceStore;
beforeEach(() => {
  const { core, host } = pair;
  host.answers("rememberPlace", undefined).answers("rememberRoom", undefined).answers("forgetHomeRoom", undefined);
  // No room is remembered for the space, so the store begins at SPACE without a roomId, which the
  // wait below looks for. Home comes back with "!dm" and Rooms with "!r".
  host.answers("rememberedPlaces", { shown: SPACE, spaceRooms: {}, homeRoomId: "!dm", roomsRoomId: "!r" });
  host.keeps("roomsPlacement", "Server").answers("setSetting", undefined);
  chosen = new ChosenPlaceStore(core);
  chosen.subscribe(() => {});
  return vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: SPACE }));
});

/** Waits until every answer that is under way has arrived. */
const settled = () => pair.core.rememberPlace(HOME);

test("Home opens on the Friends page when its remembered conversation is gone", async () => {
  const { host } = pair;
  host.answers("roomPlace", undefined);
  const stop = new HomeOpening(pair.core, chosen).start();
  await chosen.choosePlace(HOME);
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: HOME }));
  await host.asked("forgetHomeRoom");
  await chosen.chooseRoom("!other");
  await settled();
  // The listing is read only on coming to Home. When "!other" was chosen the place before was Home
  // already, so "!dm" stays the one room asked about.
  expect(host.sent("roomPlace")).toEqual([["!dm"]]);
  stop();
});

test("a room that the reader placed on Home stays open there at the start, however late the placement is read", async () => {
  const { host, core } = pair;
  host.answers("roomPlace", inNoSpace);
  const reading = host.holds("setting", "roomsPlacement");
  await chosen.choosePlace(HOME);
  const stop = new HomeOpening(core, chosen).start();
  const placement = await reading;
  // The placement is still held here, so a check that did not wait for it would have had time to
  // drop the room.
  await settled();
  placement.answer("DirectMessages");
  await host.asked("roomPlace");
  await settled();
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "!dm", isLastOpen: true });
  stop();
});

test("a late answer on Home's conversation drops neither another room nor the choice of a later run", async () => {
  const { host } = pair;
  const stop = new HomeOpening(pair.core, chosen).start();
  const first = host.holds("roomPlace");
  await chosen.choosePlace(HOME);
  const late = await first;
  // The listing of "!dm" is still awaited, and its answer no longer fits the chosen room.
  await chosen.chooseRoom("!new");
  late.answer(undefined);
  await settled();
  expect(chosen.snapshot()?.roomId).toBe("!new");

  const second = host.holds("roomPlace");
  // Leaving Home and coming back counts as a new arrival, so "!new" is now checked in its turn.
  await chosen.choosePlace(SPACE);
  await chosen.choosePlace(HOME);
  const stopped = await second;
  // The room is still the chosen one, so only the moved run number keeps the answer from dropping
  // it.
  stop();
  stopped.answer(undefined);
  await settled();
  expect(chosen.snapshot()?.roomId).toBe("!new");
});

// Of these rows only the first leaves Home: the room is neither direct nor in a space, and
// "Server" lists such rooms under Rooms.
test.each<[RoomsPlacement, RoomListing, typeof HOME | typeof ROOMS]>([
  ["Server", inNoSpace, ROOMS],
  ["Server", { isDirect: true }, HOME],
  ["Server", { isDirect: false, place: { spaceId: "!s", spaceName: "S" } }, HOME],
  ["HomeSection", inNoSpace, HOME],
])("the room open on Home follows the placement to %s, listed as %o", async (placement, listing, place) => {
  const { core, host } = pair;
  host.keeps("roomsPlacement", "DirectMessages").answers("roomPlace", listing);
  const stop = new PlacementFollowing(core, chosen).start();
  // The follower must have seen one placement before the next, since the first one it sees does
  // not count as a change.
  await vi.waitFor(() => expect(core.setting("roomsPlacement").snapshot()).toBe("DirectMessages"));
  await chosen.chooseRoomIn(HOME, "!open");
  await core.setSetting("roomsPlacement", placement);
  // The rows that stay on Home ask as well. Without this wait they could pass before the answer
  // had any effect.
  await host.asked("roomPlace");
  await settled();
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place, roomId: "!open" }));
  stop();
});

test("the Rooms place goes over to Home with its room once the rail has no such place", async () => {
  const { core } = pair;
  const stop = new PlacementFollowing(core, chosen).start();
  await chosen.choosePlace(ROOMS);
  expect(chosen.snapshot()).toEqual({ place: ROOMS, roomId: "!r", isLastOpen: true });
  await core.setSetting("roomsPlacement", "HomeSection");
  // This move needs no listing from the host. The room is now chosen by its id, so isLastOpen is
  // gone.
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "!r" });
  stop();
});

test("a move out of Home is dropped when the reader opens another room meanwhile", async () => {
  const { core, host } = pair;
  host.keeps("roomsPlacement", "DirectMessages");
  const stop = new PlacementFollowing(core, chosen).start();
  await vi.waitFor(() => expect(core.setting("roomsPlacement").snapshot()).toBe("DirectMessages"));
  await chosen.chooseRoomIn(HOME, "!open");
  const held = host.holds("roomPlace");
  await core.setSetting("roomsPlacement", "Server");
  const waiting = await held;
  // Choosing a room does not move the run number on; the comparison of room ids is what stops the
  // move of "!open" to Rooms.
  await chosen.chooseRoom("!next");
  waiting.answer(inNoSpace);
  await settled();
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "!next" });
  stop();
});
