/*
 * Drives setSpaceProfile against stubbed rooms, homeserver and upload, and checks what the rooms
 * were asked to show. kimsGarden stands for one run of the app: what the operations write lands in
 * changes, in order, and the refusals decide how a write ends. A test that needs a restart builds
 * two runs over one Database, so that the second finds what the first left unfinished. The space
 * and its two channels are written one after another, so a change that reaches them all counts
 * three.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { OwnProfile } from "../../shared/core-port/people.ts";
import { answering } from "../../testing/answering.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { room, space } from "../../testing/records.ts";
import type { Content } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed, changesOf } from "../session/changes.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Network } from "../session/network.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { told } from "../told.ts";
import type { RoomProfiles } from "./room-profiles.ts";
import { spaceProfileOperations } from "./space-profiles.ts";

const [garden, beds, shed] = [space("Garden").spaceId, room("beds").roomId, room("shed").roomId];

/**
 * Entry n answers the n-th write of a run, whichever room it goes to; undefined or no entry means
 * that the room takes it. Held never settles, and Late settles after 50 ms.
 */
type Refusals = readonly (HomeserverError["kind"] | "Held" | "Late" | undefined)[];

/** Kim's space of two channels, in which the rooms answer a change with these refusals. */
function kimsGarden(
  refusals: Refusals = [],
  disk = new Database(":memory:", OWN_TABLES),
  avatarUrl = "mxc://x/kim",
  shown: Content = {},
) {
  const changes: Content[] = [];
  const upload = { begins: Promise.withResolvers<void>(), answer: Promise.withResolvers<string>() };
  const profiles: Partial<RoomProfiles> = {
    // Gives the fields that differ from the profile of everywhere, whatever room is asked: with
    // "Kim" both in shown and everywhere, the result is empty.
    ownIn: (_, everywhere: Content) =>
      Object.fromEntries(Object.entries(shown).filter(([field, value]) => value !== everywhere[field])),
    async set(_, change) {
      // Read before the push, so that the first write gets refusals[0].
      const kind = refusals[changes.length];
      changes.push(change);
      shown = { ...shown, ...change };
      if (kind === "Held") return new Promise(() => {});
      if (kind === "Late") return sleep(50);
      if (kind) throw new HomeserverError({ kind, message: "no" });
    },
  };
  // This name stays whatever is written, so "Kim of the Garden" chosen along with a picture is no
  // new name to setSpaceProfile.
  const rooms = { memberIn: () => ({ event: { content: { displayname: "Kim of the Garden" } } }) };
  const channels = [room("beds"), room("shed")].map((summary) => [summary.roomId, { membership: "join", summary }]);
  const children = [beds, shed].map((roomId) => ({ roomId, via: [], isSuggested: false }));
  const book = {
    entries: new Map(channels as never),
    // Without categories the writes go to the space itself, then to beds and shed.
    spaceOf: () => ({ spaceId: garden, displayName: "Garden", categories: [], children }),
  };
  const context = {
    userId: "@kim:x",
    rooms,
    own: disk,
    homeserver: answering({
      upload() {
        upload.begins.resolve();
        return upload.answer.promise;
      },
    }),
    turns: new Turns(),
    changes: new ChangeFeed(),
    vault: new Vault(new Uint8Array(32)),
    network: new Network(),
    synced: Promise.resolve(),
    closing: new AbortController().signal,
  } as unknown as SessionContext;
  const own = told<OwnProfile>({ displayName: "Kim", avatarIndex: 0, initials: "K", ...(avatarUrl && { avatarUrl }) });
  const { setSpaceProfile } = spaceProfileOperations(
    context,
    book as Partial<RoomBook> as RoomBook,
    profiles as RoomProfiles,
    own,
  );
  context.changes.publish({ ...changesOf(), missed: false });
  return {
    changes,
    upload,
    set: (name: string | undefined, kind: "Keep" | "Global") => setSpaceProfile(garden, name, { kind }),
    setPicture: async () =>
      setSpaceProfile(garden, undefined, {
        kind: "Set",
        bytes: await colourPicture(32, 32, "#287"),
        mimeType: "image/png",
      }),
  };
}

test("a name that no room of a space took counts as refused, and nobody waits for each room without a network", async () => {
  const write = async (...refusals: Refusals) => {
    const { set, changes } = kimsGarden(refusals);
    return [await set("Bo", "Keep").catch((error: HomeserverError) => error.kind), changes.length];
  };
  expect(await write()).toEqual([[], 3]);
  expect(await write(undefined, "Forbidden")).toEqual([[beds], 3]);
  // The space took it and beds fails for want of a network: shed counts as refused without a try,
  // hence two writes.
  expect(await write(undefined, "Network")).toEqual([[beds, shed], 2]);
  // The first failure already counts all three rooms as refused, so the change fails instead of
  // giving a list.
  expect(await write("Network")).toEqual(["Network", 1]);
  expect(await write("Forbidden", "Forbidden", "Forbidden")).toEqual(["Forbidden", 3]);
});

test("another picture for a space takes no nickname away that the reader has in one of its channels", async () => {
  const { set, changes } = kimsGarden();
  await set("Kim of the Garden", "Global");
  await set("Kim of the Garden", "Keep");
  // The first call brings the name that the space shows already, so it writes the picture alone.
  // Keep writes the name even then.
  expect(changes).toEqual([
    ...Array(3).fill({ avatar_url: "mxc://x/kim" }),
    ...Array(3).fill({ displayname: "Kim of the Garden" }),
  ]);
});

test("a picture that one space alone showed is taken off there by the next start, also where there is no other", async () => {
  const disk = new Database(":memory:", OWN_TABLES);
  // Not awaited, as the write to the space hangs for good. That leaves the errand unfinished on
  // the disk, as an app that ends midway does.
  void kimsGarden(["Held"], disk, "").set("Kim of the Garden", "Global");
  const { changes } = kimsGarden([], disk, "");
  // With no picture everywhere, Global notes null, which contentOf turns into undefined for the
  // room. toStrictEqual tells that from a field that is missing; toEqual would not.
  await vi.waitFor(() => expect(changes).toStrictEqual(Array(3).fill({ avatar_url: undefined })));
});

test("the name of everywhere comes to all rooms of a space that had another one, though the app ends after the first", async () => {
  const disk = new Database(":memory:", OWN_TABLES);
  const shown = { displayname: "Kim of the Garden" };
  void kimsGarden([undefined, "Held"], disk, undefined, shown).set("Kim", "Keep");
  // The space took the name before the end, so ownIn is empty now where it gave "Kim of the
  // Garden" before. isDecision has to see that the errand's own write made this difference, or the
  // channels would keep the old name.
  const { changes } = kimsGarden([], disk, undefined, { displayname: "Kim" });
  // What a run has written is known to that run alone, so the space is asked again: three writes,
  // not two.
  await vi.waitFor(() => expect(changes).toEqual(Array(3).fill({ displayname: "Kim" })));
});

test.each([
  ["another name for the space leaves it a picture", "Keep", "mxc://x/new"],
  ["the picture of everywhere takes the place of one", "Global", "mxc://x/kim"],
] as const)("%s that is still on its way up", async (_, kind, picture) => {
  const { set, setPicture, upload, changes } = kimsGarden();
  const saving = setPicture();
  // The other choice has to come after setPicture noted what the space showed, and before the
  // upload is answered.
  await upload.begins.promise;
  // Keep changes only the name that the space shows, so the picture still passes the comparison
  // after the upload. Global sets the picture of everywhere, which ownIn leaves out just as
  // before: the comparison would let the upload through, and it is pictures.drop that holds it
  // back.
  await set("Kim of the Garden", kind);
  upload.answer.resolve("mxc://x/new");
  await saving;
  // Later writes win field by field, which leaves what the rooms were told last.
  expect(Object.assign({}, ...changes)).toMatchObject({ avatar_url: picture });
});

test("a picture that is chosen while a name goes from room to room takes it along", async () => {
  const { set, changes } = kimsGarden(["Late"]);
  const naming = set("Kim of the Garden", "Keep");
  // Once a room has been asked, the name is in underWay, where withOthers finds it for the
  // picture.
  await vi.waitFor(() => expect(changes).toHaveLength(1));
  await Promise.all([naming, set("Kim of the Garden", "Global")]);
  // The picture's errand takes the place of the name's, so the name goes out alone just once, and
  // the space is written a second time.
  expect(changes.slice(1)).toEqual(Array(3).fill({ displayname: "Kim of the Garden", avatar_url: "mxc://x/kim" }));
});
