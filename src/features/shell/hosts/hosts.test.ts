/*
 * Checks what the shell's hosts work out before a dialog or a conversation comes up, without
 * drawing anything: where a problem report leads, what an invitation says of a space or a room,
 * and how a room's settings find the room to invite to. The tests share one paired core, whose
 * host is told what to answer or refuse. Before each test `beforeEach` signs in, builds new page
 * stores and waits until Home is the chosen place.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { Toast } from "../../../common/controls/toasts/use-toast.ts";
import { PageStores } from "../../../common/core/page-stores.ts";
import type { RoomsPlacement } from "../../../shared/core-port/settings.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { gardenTree, rail, rooms, spaces } from "../../../testing/stories.ts";
import { openReport } from "./report-opening.ts";
import { inviteRoomOf } from "./room-settings-host.tsx";
import { subjectOfRoom, subjectOfSpace } from "./subject-reading.ts";

const pair = pairedCore();
const { spaceId } = spaces.garden;
const HOME = { kind: "Home" } as const;

// Nobody writes anywhere.
vi.stubGlobal("document", { activeElement: null });

let stores: PageStores;
beforeEach(async () => {
  const { core, host } = pair;
  host.answers("rememberPlace", undefined).answers("rememberRoom", undefined);
  host.answers("rememberedPlaces", { shown: HOME, spaceRooms: {} }).keeps("roomsPlacement", "Server");
  await pair.signIn("@mara:talvero.test");
  stores = new PageStores(core);
  // The store is subscribed to before its snapshot is awaited, and each test then begins from a
  // place that has been read.
  stores.chosenPlace.subscribe(() => {});
  await vi.waitFor(() => expect(stores.chosenPlace.snapshot()).toEqual({ place: HOME }));
});

test("a problem report opens its conversation with the debug text in the box, and sends nothing", async () => {
  const { core, host } = pair;
  host.answers("openReportConversation", "!reports").answers("roomPlace", { isDirect: true });
  const closeSettings = vi.fn();
  const toasts: Toast[] = [];
  const { seeds, opener } = stores;
  const report = (debugInformation: () => Promise<string>) =>
    openReport({ diagnostics: { debugInformation }, core, seeds, opener, closeSettings }, (toast) =>
      toasts.push(toast),
    );

  await report(() => Promise.reject(new Error("no log folder")));
  expect(toasts).toEqual([
    { kind: "Failure", text: "The conversation with Talvero Feedback could not be opened: no log folder." },
  ]);
  // The debug text is read before anything else happens. When that fails, no conversation has been
  // asked for, no seed is left and the settings stay open; the toast is all the reader gets.
  expect([host.sent("openReportConversation"), seeds.snapshot(), closeSettings.mock.calls]).toEqual([
    [],
    undefined,
    [],
  ]);

  await report(async () => "Talvero 0.1.0");
  // The seed is filed under the conversation's id: the text for its box, and the debug text as a
  // file beside it.
  const seed = seeds.take("!reports");
  expect(seed?.markdown).toBe("!new-issue ");
  expect([seed?.files[0]?.name, await seed?.files[0]?.text()]).toEqual([
    "Talvero debug information.txt",
    "Talvero 0.1.0",
  ]);
  expect(closeSettings).toHaveBeenCalledTimes(1);
  expect(stores.chosenPlace.snapshot()).toEqual({ place: HOME, roomId: "!reports" });
});

test("invitations name the space and the channel in which people land, whatever can't be read", async () => {
  const { core, host, logged } = pair;
  const { chosenPlace } = stores;
  host.starts("rail", rail).starts("spaceTree", gardenTree).answers("landingChannel", rooms.welcome.roomId);
  host.refuses("roomSettings", "Network");
  const ends = [core.rail.subscribe(() => {}), core.spaceTree(spaceId).subscribe(() => {})];
  // A snapshot is undefined until its first value has come, so this waits for both the rail and
  // the tree before any subject is read.
  await vi.waitFor(() => expect([core.rail.snapshot(), core.spaceTree(spaceId).snapshot()]).not.toContain(undefined));
  const landing = { roomId: rooms.welcome.roomId, name: "Rooftop Garden", landing: "welcome", isPrivate: false };
  expect(await subjectOfSpace(core, spaceId)).toEqual(landing);

  expect(await subjectOfRoom(core, chosenPlace, rooms.committee)).toEqual({
    roomId: rooms.committee.roomId,
    name: "committee",
    isPrivate: true,
  });
  // With the garden as the chosen place, inviting to welcome, its landing channel, comes to the
  // same subject as inviting to the space itself.
  chosenPlace.choosePlace({ kind: "Space", spaceId });
  expect(await subjectOfRoom(core, chosenPlace, rooms.welcome)).toEqual(landing);

  host.answers("landingChannel", "!unlisted");
  host.answers("roomPrivacy", { isPrivate: true, openTo: "SpaceMembers", isListed: false, canChange: true });
  // What has no known name goes by its id, the space as well as its landing channel, and here the
  // channel counts as private, as `roomPrivacy` answers.
  expect(await subjectOfSpace(core, "!unknown")).toMatchObject({
    name: "!unknown",
    landing: "!unlisted",
    isPrivate: true,
  });
  host.refuses("landingChannel", "Network");
  // Without a landing channel the invitation falls back to the space's own id and names no
  // `landing`.
  expect(await subjectOfSpace(core, spaceId)).toEqual({ roomId: spaceId, name: "Rooftop Garden", isPrivate: false });
  // A refused read doesn't fail the subject. It leaves a warning, and the whole test comes to
  // three of them.
  expect(logged.filter(({ level }) => level === "warn")).toHaveLength(3);
  for (const end of ends) end();
});

test.each<[RoomsPlacement, "conversations" | "roomsByActivity"]>([
  ["DirectMessages", "conversations"],
  ["HomeSection", "roomsByActivity"],
])("an invitation from a room's settings knows a private room that is listed under %s", async (placement, list) => {
  const { core, host } = pair;
  const choir = { ...rooms.choir, isPrivate: true };
  host.answers("setSetting", undefined).starts(list, [{ kind: "Reset", values: [choir] }]);
  // The placement is set before the list is followed, since it decides which list holds the
  // private room: `conversations` for DirectMessages, `roomsByActivity` for HomeSection.
  await core.setSetting("roomsPlacement", placement);
  const end = core[list].subscribe(() => {});
  await vi.waitFor(() => expect(core[list].snapshot()).toHaveLength(1));
  const asked = { roomId: choir.roomId, spaceId: undefined };
  expect(inviteRoomOf(core, asked, "Town choir")).toMatchObject({ isPrivate: true });
  // A room that is in no list keeps the name it was handed and counts as not private.
  expect(inviteRoomOf(core, { ...asked, roomId: "!x" }, "X")).toEqual({
    roomId: "!x",
    displayName: "X",
    isPrivate: false,
  });
  end();
});
