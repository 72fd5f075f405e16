/*
 * Tests reading and writing profiles against a homeserver played in memory, where uploads, writes
 * and answers can be slowed down or made to fail. The tests change those settings while operations
 * are under way, then compare what the homeserver holds with what the reader is shown. They cover
 * the order of overlapping changes, answers that come late, an empty profile, lost and refused
 * writes, and a remembered name that has to be read again.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { OwnProfile } from "../../shared/core-port/people.ts";
import { answering } from "../../testing/answering.ts";
import { colourPicture } from "../../testing/pictures.ts";
import type { Content } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed, changesOf, roomChange } from "../session/changes.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Network } from "../session/network.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { openProfiles, profileOperations } from "./profiles.ts";
import { keepRoomProfiles } from "./room-profiles.ts";

/** Kim's profile on a homeserver where the way of each request can be made longer. */
function kimsProfile() {
  const database = new Database(":memory:", SESSION_TABLES);
  const way: { answer: Promise<void>; upload: number; write: number; failure?: "Network" | "Refused" } = {
    answer: Promise.resolve(),
    upload: 0,
    write: 0,
  };
  let profile: Content = { displayname: "Kim" };
  const homeserver = answering({
    async profile() {
      // Taken before the wait, so a delayed answer carries the profile as it was when asked. A
      // late answer can thus be out of date, which one of the tests needs.
      const answer = profile;
      await way.answer;
      // A profile without any field is answered like one that does not exist.
      if (Object.keys(answer).length === 0) throw new HomeserverError({ kind: "NotFound", message: "no profile" });
      return answer;
    },
    async upload() {
      await sleep(way.upload);
      return "mxc://x/picture";
    },
    async setProfileField(field, value) {
      await sleep(way.write);
      // The two failures differ here: with "Network" the value is stored and just the answer is
      // lost, with "Refused" nothing is stored. Both throw afterwards.
      if (way.failure !== "Refused") profile = { ...profile, [field]: value };
      if (way.failure) throw new HomeserverError({ kind: way.failure, message: "no answer" });
    },
  });
  const context = {
    userId: "@kim:x",
    database,
    rooms: new RoomStore(database),
    changes: new ChangeFeed(),
    homeserver,
    own: new Database(":memory:", OWN_TABLES),
    vault: new Vault(new Uint8Array(32)),
    network: new Network(),
    turns: new Turns(),
    synced: Promise.resolve(),
    closing: new AbortController().signal,
  } as Partial<SessionContext> as SessionContext;
  const trust = {
    verificationOf: async () => "NotVerified" as const,
    learn: async () => undefined,
    follow: () => () => undefined,
  };
  const features = { presence: true, profileFields: true, canChangeName: true, canChangeAvatar: true };
  // Opens the profile services over the one context, so a test can change the homeserver's
  // settings or profile before anything is read.
  const open = () =>
    profileOperations(context, openProfiles(context), keepRoomProfiles(context), trust, () => features);
  const setProfile = (next: Content): void => {
    profile = next;
  };
  return { context, way, open, profile: () => profile, setProfile };
}

test("of two changes to the own profile the later one stays, however long the first one takes", async () => {
  const { way, open, profile } = kimsProfile();
  const { operations, own } = open();
  Object.assign(way, { upload: 60, write: 60 });
  const first = [operations.setAvatar(await colourPicture(8, 8, "red")), operations.setDisplayName("Kimberly")];
  await sleep(10);
  // From here on writes take no time. If they were sent as soon as asked for, "Kim Bell" would
  // land after about 10 ms and "Kimberly" after 60 ms, and the earlier name would win. The picture
  // is at risk in the same way, since its upload alone takes 60 ms.
  way.write = 0;
  await Promise.all([...first, operations.setDisplayName("Kim Bell"), operations.removeAvatar()]);
  // A removed picture is written as an empty string; the field itself stays.
  expect(profile()).toEqual({ displayname: "Kim Bell", avatar_url: "" });
  expect(own.value).toMatchObject({ displayName: "Kim Bell" });
});

test("a name that was read before the reader wrote another one doesn't come back", async () => {
  const { way, open } = kimsProfile();
  const { promise: late, resolve: answer } = Promise.withResolvers<void>();
  way.answer = late;
  const { operations, own } = open();
  const names: OwnProfile["displayName"][] = [];
  own.follow(({ displayName }) => names.push(displayName));
  // Gives the first read time to start and to get stuck on the late answer. The setting is
  // replaced only afterwards, so later reads are answered at once while that one still waits.
  await sleep(10);
  way.answer = Promise.resolve();
  await operations.setDisplayName("Kimberly");
  // Releases the old answer, which still says "Kim". The list of names must not grow by it.
  answer();
  await sleep(20);
  expect(names).toEqual(["Kimberly"]);
  expect(await operations.personCard("@kim:x")).toMatchObject({ displayName: "Kimberly" });
});

test("who has neither a name nor a picture yet can give themselves one", async () => {
  const { open, setProfile } = kimsProfile();
  setProfile({});
  const { operations, own } = open();
  // Without a name the reader is shown as "kim", the first part of the user id.
  await vi.waitFor(() => expect(own.value).toMatchObject({ displayName: "kim" }));
  await operations.setDisplayName("Kim");
  expect(own.value).toMatchObject({ displayName: "Kim" });
});

test("a name is saved where only the homeserver's answer was lost", async () => {
  const { way, open } = kimsProfile();
  const { operations, own } = open();
  way.failure = "Network";
  // The write throws although the homeserver has stored the name, so the operation has to succeed
  // all the same. In the refused case below the name was not stored, and the error must reach the
  // caller.
  await operations.setDisplayName("Kimberly");
  expect(own.value).toMatchObject({ displayName: "Kimberly" });
  way.failure = "Refused";
  await expect(operations.setDisplayName("Kim Bell")).rejects.toMatchObject({ kind: "Refused" });
});

test("a person's new name is known as soon as one of their rooms has it", async () => {
  const { context, open, setProfile } = kimsProfile();
  const { operations } = open();
  const nameOfAda = async () => (await operations.personCard("@ada:x")).displayName;
  setProfile({ displayname: "Ada" });
  expect(await nameOfAda()).toBe("Ada");
  setProfile({ displayname: "Ada Lovelace" });
  // The homeserver already has the longer name, but the card still shows the one read before, as
  // nothing has told of a change.
  expect(await nameOfAda()).toBe("Ada");
  // The event carries no content, so the new name cannot come from it. It can only make the
  // remembered profile be read again.
  const state = [{ type: "m.room.member", state_key: "@ada:x" }];
  context.changes.publish(changesOf(roomChange({ room: 1, roomId: "!a:x", state })));
  expect(await nameOfAda()).toBe("Ada Lovelace");
});
