/*
 * Runs `ListFollowing` against a real `ChosenPlaceStore` and `LeftTexts`, with a scripted host
 * that answers the core's requests and feeds its lists. Each test starts the following, then
 * changes a setting, a list or the choice, and checks which place and room the store ends with.
 * Answers can be held back, which lets a test put a choice or the end of the following between a
 * question and its answer.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { Place, RoomListing } from "../../../shared/core-port/rooms.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { room, space } from "../../../testing/records.ts";
import { LeftTexts } from "../timeline/left-texts.ts";
import { ValueStore } from "../value-store.ts";
import { ChosenPlaceStore } from "./chosen-place-store.ts";
import { ListFollowing } from "./list-following.ts";
import { HOME, ROOMS } from "./places.ts";

const pair = pairedCore();
const garden = space("Garden");
const GARDEN: Place = { kind: "Space", spaceId: garden.spaceId };
const inNoSpace: RoomListing = { isDirect: false };

const holding = (...names: readonly string[]) => [
  { kind: "Reset" as const, values: names.map((roomId) => room(roomId, { roomId })) },
];

// Nobody writes anywhere.
vi.stubGlobal("document", { activeElement: null });
vi.stubGlobal("HTMLElement", class {});

let chosen: ChosenPlaceStore;
let leftTexts: LeftTexts;
/**
 * Built inside each test, since `beforeEach` replaces `chosen` and `leftTexts`. Nothing is coming
 * here, so no early words are held back for someone who still waits.
 */
const following = () =>
  new ListFollowing(pair.core, { chosenPlace: chosen, leftTexts }, { coming: new ValueStore(undefined) }, () => {});
beforeEach(async () => {
  const { core, host } = pair;
  const rooms = { roomCount: 1, hasUnread: false, unreadMentions: 0 };
  host
    .answers("rememberedPlaces", { shown: HOME, spaceRooms: {}, homeRoomId: "choir", roomsRoomId: "choir" })
    .answers("rememberPlace", undefined)
    .answers("rememberRoom", undefined)
    .answers("forgetHomeRoom", undefined)
    .answers("setSetting", undefined)
    .answers("spacePlace", (spaceId) => spaceId)
    .answers("removal", undefined)
    .starts("rail", { spaces: [garden], directMessages: [], rooms })
    .starts("directMessages", holding("ada", "bo"))
    .starts("conversations", holding("ada", "bo", "choir"))
    .starts("roomsByName", holding("choir"))
    .starts("spaceTree", { space: garden, rooms: [], joinable: [], categories: [], editable: [] });
  await pair.signIn("@kim:test");
  chosen = new ChosenPlaceStore(core);
  leftTexts = new LeftTexts(core);
  // The remembered places are read for a subscriber, and the choice is cleared when the last one
  // goes. This one stays, so a test can still read the snapshot after `stop()`.
  chosen.subscribe(() => {});
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "choir" }));
});

/** Waits until every answer that is under way has arrived. */
const settled = () => pair.core.rememberPlace(HOME);

test("a room outside the spaces moves with them between Home and a place of their own, however late that is read", async () => {
  const { core, host } = pair;
  host.answers("roomPlace", inNoSpace);
  // Held before `start()`, whose first look already subscribes to this setting.
  const reading = host.holds("setting", "roomsPlacement");
  const stop = following().start();
  const placement = await reading;
  await vi.waitFor(() => expect(core.rail.snapshot()).toBeDefined());
  await settled();
  placement.answer("DirectMessages");
  await settled();
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "choir" });

  // "choir" is missing from the direct messages but stands in the other two lists, so the
  // placement alone moves it: `Server` puts it in `ROOMS`, `DirectMessages` back in `HOME`.
  await core.setSetting("roomsPlacement", "Server");
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: ROOMS, roomId: "choir" }));
  await core.setSetting("roomsPlacement", "DirectMessages");
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "choir" });
  stop();
});

test("a late answer on a room that the lists lack leads nobody away who has opened another, nor after the end", async () => {
  const { host } = pair;
  host.keeps("roomsPlacement", "Server");
  // The holds are used up in order: the first takes the question about "choir", which Home lacks
  // under `Server`, the second the one about "gone".
  const [first, second] = [host.holds("roomPlace"), host.holds("roomPlace")];
  const stop = following().start();
  const late = await first;
  // "bo" is among the direct messages, so this choice asks nothing. It replaces the one that the
  // held answer belongs to, and `#find` drops an answer whose choice is no longer the current one.
  chosen.chooseRoom("bo");
  late.answer(inNoSpace);
  await settled();
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "bo" });

  chosen.chooseRoom("gone");
  const stopped = await second;
  // Stopping clears the followed choice, so the answer below, which would otherwise count the room
  // as gone, finds no match and changes nothing.
  stop();
  stopped.answer(undefined);
  await settled();
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "gone" });
  expect(host.sent("roomPlace")).toEqual([["choir"], ["gone"]]);
});

const tree = (...names: readonly string[]) => ({
  ...{ space: garden, joinable: [], categories: [], editable: [] },
  rooms: names.map((roomId) => room(roomId, { roomId })),
});

test("whoever has a channel open that another program upgrades goes on in the new one, and with their words", async () => {
  const { core, host } = pair;
  host.keeps("roomsPlacement", "Server").starts("spaceTree", tree("seeds", "tools"));
  const stop = following().start();
  chosen.chooseRoomIn(GARDEN, "seeds");
  await vi.waitFor(() => expect(core.spaceTree(garden.spaceId).snapshot()).toBeDefined());
  // Set before the new list is fed, because the loss of "seeds" from that list is what makes the
  // following ask.
  host.answers("roomPlace", { isDirect: false, goesOnIn: "new seeds" });
  const leave = leftTexts.follow(
    { roomId: "seeds" },
    () => ({ text: "half a sen", draft: "half" }),
    () => {},
  );
  // "tools" comes first here, so ending in "new seeds" shows that `goesOnIn` decided and not the
  // order of the list.
  host.feeds("spaceTree", tree("tools", "new seeds"), garden.spaceId);
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: GARDEN, roomId: "new seeds" }));
  // The words are given up only after the move, yet must reach the new room: `handOn` has to have
  // redirected them by then.
  leave();
  const left = ["seeds", "new seeds"].map((roomId) => leftTexts.take({ roomId }).text);
  expect(left).toEqual(["", "half a sen"]);
  stop();
});

test("a space's first channel opens once its list has come, and a channel that comes back to an empty one", async () => {
  const { core, host } = pair;
  host.keeps("roomsPlacement", "Server");
  const stop = following().start();
  chosen.choosePlace(GARDEN);
  expect(chosen.snapshot()).toEqual({ place: GARDEN });
  await vi.waitFor(() => expect(core.spaceTree(garden.spaceId).snapshot()).toBeDefined());
  host.feeds("spaceTree", tree("seeds"), garden.spaceId);
  await vi.waitFor(() => expect(chosen.snapshot()?.roomId).toBe("seeds"));

  chosen.openAfterLeaving("seeds");
  // The list still names the channel just left, and that must not open it again. Only a list
  // without it, fed below, makes its next appearance count as a return.
  host.feeds("spaceTree", tree("seeds"), garden.spaceId);
  await settled();
  expect(chosen.snapshot()?.roomId).toBeUndefined();
  host.feeds("spaceTree", tree(), garden.spaceId);
  host.feeds("spaceTree", tree("seeds"), garden.spaceId);
  await vi.waitFor(() => expect(chosen.snapshot()?.roomId).toBe("seeds"));
  stop();
});
