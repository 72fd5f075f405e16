/*
 * Tests places from the plain rules up to the store and the opener that use them. The later tests
 * share one paired core, and script its host: an answer may be given at once, held back or
 * refused, which fixes the order in which things arrive. They then compare the store's snapshot
 * with the choice made, and in places also the requests that reached the host, since what is shown
 * and what is remembered can differ.
 */
import { expect, test, vi } from "vitest";
import type { Place, RoomListing } from "../../../shared/core-port/rooms.ts";
import type { RoomsPlacement } from "../../../shared/core-port/settings.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { room, space } from "../../../testing/records.ts";
import { OpeningRequests } from "../opening-requests.ts";
import type { RememberedPlaces } from "../page-records.ts";
import { LeftTexts } from "../timeline/left-texts.ts";
import { ChosenPlaceStore } from "./chosen-place-store.ts";
import { HOME, isSamePlace, listTitleOf, placeOfListing, ROOMS, withoutRoom, withRoom } from "./places.ts";
import { type Jump, RoomOpener, type ThreadToOpen } from "./room-opener.ts";

// The opener reads document.activeElement whenever it has to wait for a room. Null means that
// nothing has the keyboard.
vi.stubGlobal("document", { activeElement: null });
vi.stubGlobal("HTMLElement", class {});
const pair = pairedCore();
const inSpace = (spaceId: string): Place => ({ kind: "Space", spaceId });
const listedIn = (spaceId: string): RoomListing => ({ isDirect: false, place: { spaceId, spaceName: spaceId } });

// A space decides before anything else, and a direct room goes Home even where there is a Rooms
// place. An unread placement gives the same place as "Server".
test.each<[RoomListing, RoomsPlacement | undefined, Place]>([
  [{ isDirect: true }, "Server", HOME],
  [{ isDirect: false }, undefined, ROOMS],
  [{ isDirect: false }, "Server", ROOMS],
  [{ isDirect: false }, "DirectMessages", HOME],
  [{ isDirect: false }, "HomeSection", HOME],
  [listedIn("!s"), "HomeSection", inSpace("!s")],
])("a room listed as %o under the placement %s", (listing, placement, place) => {
  expect(placeOfListing(listing, placement)).toEqual(place);
});

test("each place remembers its own room", () => {
  const places: RememberedPlaces = { shown: HOME, homeRoomId: "!h", spaceRooms: new Map([["!s", "!a"]]) };
  const full = withRoom(withRoom(places, ROOMS, "!r"), inSpace("!t"), "!b");
  expect(full).toEqual({
    ...places,
    roomsRoomId: "!r",
    spaceRooms: new Map([
      ["!s", "!a"],
      ["!t", "!b"],
    ]),
  });
  expect(withoutRoom(full, HOME)).toEqual({ shown: HOME, roomsRoomId: "!r", spaceRooms: full.spaceRooms });
  expect(withoutRoom(full, inSpace("!s"))).toEqual({ ...full, spaceRooms: new Map([["!t", "!b"]]) });
  // Both helpers copy the map before they change it. Had they written to the shared one, "!t"
  // would show up here.
  expect(places.spaceRooms).toEqual(new Map([["!s", "!a"]]));
  expect([isSamePlace(HOME, HOME), isSamePlace(inSpace("!s"), inSpace("!t")), isSamePlace(HOME, ROOMS)]).toEqual([
    true,
    false,
    false,
  ]);
  // Without a rail the name of a space is unknown, and the title is empty rather than the id.
  expect(listTitleOf(inSpace("!s"), undefined)).toBe("");
});

test("the remembered places show, and each place opens with the room last chosen there", async () => {
  const { core, host } = pair;
  // The host sends the rooms of the spaces as a plain object, while the page's records keep them
  // in a Map.
  host.answers("rememberedPlaces", { shown: inSpace("!s"), spaceRooms: { "!s": "!a" }, homeRoomId: "!h" });
  host.answers("rememberPlace", undefined).answers("rememberRoom", undefined).answers("forgetHomeRoom", undefined);
  const chosen = new ChosenPlaceStore(core);
  chosen.subscribe(() => {});
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: inSpace("!s"), roomId: "!a" }));
  chosen.chooseRoom("!b");
  chosen.choosePlace(HOME);
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "!h", isLed: true });
  chosen.dropRoom();
  // Home opens no other room by itself, so the place stands alone with the room that was left.
  expect(chosen.snapshot()).toEqual({ place: HOME, left: "!h" });
  chosen.choosePlace(inSpace("!s"));
  // "!b" was chosen here after the start, and has replaced the "!a" that the host had sent.
  expect(chosen.snapshot()).toEqual({ place: inSpace("!s"), roomId: "!b", isLed: true });
  // "!h" isn't the open room, so this must not disturb "!b".
  chosen.openAfterLeaving("!h");
  chosen.explore.show();
  // While the explore page shows, leaving the room behind it must not close that page.
  chosen.openAfterLeaving("!b");
  expect(chosen.explore.snapshot()).toBe(true);
  chosen.choosePlace(inSpace("!s"));
  chosen.openAfterLeaving("!b");
  expect(chosen.snapshot()).toEqual({ place: inSpace("!s"), left: "!b" });
  await core.rememberPlace(ROOMS); // What was sent before has arrived by then.
  // The slice cuts off the first reading and the test's own last request. Choosing the space that
  // is shown already adds no request, nor does leaving a room of a space.
  expect(host.requests.slice(1, -1).map(({ method }) => method)).toEqual([
    "rememberRoom",
    "rememberPlace",
    "forgetHomeRoom",
    "rememberPlace",
  ]);
});

test("a choice made before the remembered places arrive stands, also when the core can't keep it", async () => {
  const { core, host } = pair;
  // Held back, so that the choice below is made while nothing is known of the remembered places.
  const reading = host.holds("rememberedPlaces");
  host.refuses("rememberPlace", "Store");
  const chosen = new ChosenPlaceStore(core);
  chosen.subscribe(() => {});
  chosen.chooseRoomIn(inSpace("!s"), "!a");
  await vi.waitFor(() => expect(pair.logged.map(({ level }) => level)).toContain("warn"));
  // The answer contradicts the choice twice, with Home as the place shown and "!old" as the room
  // of the space. Neither may win.
  (await reading).answer({ shown: HOME, spaceRooms: { "!s": "!old", "!t": "!b" } });
  await core.rememberRoom(HOME, "!x").catch(() => {}); // The answer before it has arrived by then.
  expect(chosen.snapshot()).toEqual({ place: inSpace("!s"), roomId: "!a" });
  // The room was sent although the place was refused. The second entry is the test's own request.
  expect(host.sent("rememberRoom")).toEqual([
    [inSpace("!s"), "!a"],
    [HOME, "!x"],
  ]);
  // The other places have not forgotten their rooms.
  chosen.choosePlace(inSpace("!t"));
  // "!b" is known only from the late answer, which therefore was merged and not thrown away.
  expect(chosen.snapshot()).toEqual({ place: inSpace("!t"), roomId: "!b", isLed: true });
});

test("whoever goes Home before the remembered places arrive has Home's room remembered all the same", async () => {
  const { core, host } = pair;
  const reading = host.holds("rememberedPlaces");
  host.answers("rememberPlace", undefined).answers("forgetHomeRoom", undefined);
  const chosen = new ChosenPlaceStore(core);
  chosen.subscribe(() => {});
  chosen.choosePlace(HOME);
  (await reading).answer({ shown: inSpace("!s"), spaceRooms: {}, homeRoomId: "!h" });
  await core.rememberPlace(HOME); // The answer before it has arrived by then.
  // The first choice of Home came too early to know its room. This one finds "!h" in the answer
  // that has come since.
  chosen.choosePlace(HOME);
  expect(chosen.snapshot()).toEqual({ place: HOME, roomId: "!h", isLed: true });
  // Going Home without a room is not leaving one. A request to forget would have lost "!h" for the
  // next start.
  expect(host.sent("forgetHomeRoom")).toEqual([]);
});

test("of two quick choices the later one is remembered", async () => {
  const { core, host } = pair;
  host.answers("rememberedPlaces", { shown: HOME, spaceRooms: {} }).answers("rememberRoom", undefined);
  const chosen = new ChosenPlaceStore(core);
  chosen.subscribe(() => {});
  await vi.waitFor(() => expect(chosen.snapshot()).toBeDefined());
  // Holds up the first choice's request for its place, so that the second choice is made while
  // that is under way.
  const remembering = host.holds("rememberPlace");
  chosen.chooseRoomIn(inSpace("!s"), "!a");
  chosen.chooseRoom("!b");
  (await remembering).answer(undefined);
  await vi.waitFor(() => expect(host.sent("rememberRoom")).toHaveLength(2));
  // What the host hears last is what it keeps, so "!a" must not be sent after "!b".
  expect(host.sent("rememberRoom").at(-1)).toEqual([inSpace("!s"), "!b"]);
});

test("remembered places that can't be read are those of a first run", async () => {
  // No answer is scripted for the remembered places, so reading them fails and the store begins on
  // Home without a room.
  const chosen = new ChosenPlaceStore(pair.core);
  const remove = chosen.subscribe(() => {});
  await vi.waitFor(() => expect(chosen.snapshot()).toEqual({ place: HOME }));
  remove();
  // With its last subscriber gone the store has no snapshot to give.
  expect(chosen.snapshot()).toBeUndefined();
});

test("of two openings the later one wins, whichever answer comes first", async () => {
  const { core, host } = pair;
  host.answers("rememberPlace", undefined).answers("rememberRoom", undefined);
  const chosen = new ChosenPlaceStore(core);
  const [jumps, threads] = [new OpeningRequests<Jump>(), new OpeningRequests<ThreadToOpen>()];
  const opener = new RoomOpener(core, chosen, jumps, threads, new LeftTexts(core));
  // A jump from before, which the later opening has to clear away.
  jumps.ask({ roomId: "!old", eventId: "$old" });

  const [first, second] = [host.holds("roomPlace"), host.holds("roomPlace")];
  const opened = [opener.open("!a", "$1")];
  // Waits until the first opening has asked, so that the second held answer surely belongs to
  // "!b".
  const { answer } = await first;
  opened.push(opener.openThread({ roomId: "!b", threadRootId: "$2" }));
  (await second).answer(listedIn("!s"));
  // This answer would put "!a" on Home, but the opener waits for "!b" by now and gives false for
  // the first opening.
  answer({ isDirect: true });
  expect(await Promise.all(opened)).toEqual([false, true]);
  expect(chosen.snapshot()).toEqual({ place: inSpace("!s"), roomId: "!b" });
  // Opening a thread asks for no jump, which clears "$old", and "$1" was never asked for. The
  // thread is given out once, to its own room, and is gone afterwards.
  expect([jumps.snapshot(), threads.take("!a"), threads.take("!b"), threads.snapshot()]).toEqual([
    undefined,
    undefined,
    { roomId: "!b", threadRootId: "$2" },
    undefined,
  ]);

  // The host knows no place for this room, so the opening fails and "!b" stays open.
  host.answers("roomPlace", undefined);
  expect(await opener.open("!gone")).toBe(false);
  expect(chosen.snapshot()?.roomId).toBe("!b");
});

test("a room that several places list opens in the one that is shown", async () => {
  const { core, host } = pair;
  host.answers("rememberPlace", undefined).answers("rememberRoom", undefined);
  await pair.signIn("@kim:test");
  const spaces = [space("One"), space("Two")];
  const shared = { rooms: [room("shared", { roomId: "!a" })], joinable: [], categories: [], editable: [] };
  host
    .starts("rail", { spaces, directMessages: [], rooms: { roomCount: 0, hasUnread: false, unreadMentions: 0 } })
    .starts("spaceTree", (spaceId) => ({ ...shared, space: { ...space("One"), spaceId } }));
  const stops = [
    core.rail.subscribe(() => {}),
    ...spaces.map(({ spaceId }) => core.spaceTree(spaceId).subscribe(() => {})),
  ];
  // The opener finds the place in these snapshots. If it came before them it would ask the host
  // for the room's place, which has no answer here.
  await vi.waitFor(() => {
    for (const { spaceId } of spaces) expect(core.spaceTree(spaceId).snapshot()?.rooms).toHaveLength(1);
    expect(core.rail.snapshot()?.spaces).toHaveLength(2);
  });
  const chosen = new ChosenPlaceStore(core);
  const [jumps, threads] = [new OpeningRequests<Jump>(), new OpeningRequests<ThreadToOpen>()];
  const opener = new RoomOpener(core, chosen, jumps, threads, new LeftTexts(core));
  // The second space goes first: by the order of the rail alone, "!a" would open in the first one.
  for (const { spaceId } of spaces.toReversed()) {
    chosen.choosePlace(inSpace(spaceId));
    expect(await opener.open("!a", "$message")).toBe(true);
    expect(chosen.snapshot()?.place).toEqual(inSpace(spaceId));
  }
  for (const stop of stops) stop();
});
