/*
 * Drives the room and space operations of synced readers against a running homeserver and compares
 * what their lists, trees and lookups come to hold. A change goes out through one reader or by a
 * plain call, and its effect is looked up in that reader, in another member's or on the
 * homeserver. What comes by the sync takes a while, so such steps wait with `until` or
 * `expect.poll` before they compare. Within a test the rooms and memberships of earlier steps
 * carry over, so their order matters. Where an answer has to be a certain one, a proxy gives it in
 * the homeserver's place.
 */
import { expect, inject, onTestFinished, test } from "vitest";
import type { SpaceTree } from "../../shared/core-port/rooms.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { latest, syncedReader } from "../../testing/plain-reader.ts";
import { uniqueName, until } from "../../testing/plain-session.ts";
import { errandsDone } from "../session/errands.ts";
import { takeOwnState } from "../sync/own-step.ts";
import { linkTo } from "./links.ts";

const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);

test("a space grows channels and categories, which its members join and a moderator moves, closes and deletes", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const [owner, guest] = await Promise.all([syncedReader(kim), syncedReader(ada)]);
  guest.keepChannelsJoined();
  const space = await owner.createSpace(" Club ", "for everybody");
  const general = await owner.createChannel(space, "general", "SpaceMembers");
  const staff = await owner.createChannel(space, "staff", "Invited");
  const games = await owner.createCategory(space, "Games");
  const chess = await owner.createChannel(space, "chess", "SpaceMembers", games);
  const tree = latest<SpaceTree>((take) => owner.followSpace(space, take));
  const shape = (now: SpaceTree | undefined) => [
    now?.rooms.map((room) => room.displayName),
    now?.categories.map((category) => [category.displayName, category.rooms.map((room) => room.displayName)]),
  ];
  expect(shape(tree())).toEqual([["general", "staff"], [["Games", ["chess"]]]]);
  expect(tree()?.editable).toHaveLength(3);
  expect(tree()?.rooms.map((room) => room.isPrivate)).toEqual([false, true]);
  const bytes = await colourPicture(64, 64, "#287");
  await owner.updateRoomSettings(space, { picture: { kind: "Set", bytes, mimeType: "image/png" } });
  expect(tree()?.space.avatarUrl).toMatch(/^mxc:/);

  // Whoever is invited where people land comes to the space, and to the channels that are open to its members.
  const landing = await owner.landingChannel(space);
  expect(landing).toBe(general);
  // The link made for general leads to the space instead. `isOpen` goes by the space too: it is
  // true here and turns false below, once the space is private.
  const link = await owner.inviteLink(general);
  expect(link).toEqual({ address: await owner.roomLink(space), isOpen: true });
  expect(await guest.previewRoom(link.address)).toMatchObject({ displayName: "Club", isSpace: true });
  await owner.invite(general, ada.userId);
  const invitations = guest.list("invitations");
  await until(invitations.names, (names) => names.includes("Club"));
  // Timed from before the acceptance, so that a wait which ran into its limit is told from one
  // that ended with a channel; 3000 ms is also the value of `FIRST_CHANNEL_LIMIT_MS` in
  // arrivals.ts.
  const began = performance.now();
  await guest.acceptInvitation(space);
  const seen = latest<SpaceTree>((take) => guest.followSpace(space, take));
  // They find a channel there, unless a busy homeserver takes longer over it than anybody would wait.
  if (performance.now() - began < 3000) expect(seen()?.rooms).toHaveLength(1);
  await until(seen, (now) => now?.rooms.length === 1 && now.categories[0]?.rooms.length === 1);
  expect(shape(seen())).toEqual([["general"], [["Games", ["chess"]]]]);
  expect((await guest.roomPlace(chess))?.place).toMatchObject({ spaceName: "Club", categoryName: "Games" });
  await guest.leaveRoom(chess);
  await owner.createChannel(space, "cards", "SpaceMembers", games);
  // Both counts are needed: one joined channel was there before too, namely chess. One joined and
  // one joinable is reached when cards has come in by itself and chess, which the guest left, has
  // stayed out.
  await until(seen, (now) => now?.categories[0]?.rooms.length === 1 && now.categories[0].joinable.length === 1);
  expect(shape(seen())).toEqual([["general"], [["Games", ["cards"]]]]);
  const [left] = seen()?.categories[0]?.joinable ?? [];
  await guest.joinSpaceRoom(left?.roomId ?? "", left?.via ?? []);

  await owner.setRoomPrivate(space, true);
  expect((await owner.inviteLink(general)).isOpen).toBe(false);

  // What no place takes is not left behind.
  await expect(guest.createChannel(space, "mine", "SpaceMembers")).rejects.toMatchObject({ kind: "Forbidden" });
  await expect(owner.createChannel(space, "lost", "SpaceMembers", general)).rejects.toMatchObject({
    kind: "InvalidSetting",
  });
  // The guest's conversations are looked at, not the tree, because a room that was made before the
  // space refused it would turn up there.
  await until(guest.list("conversations").names, (names) => !names.includes("mine"));

  // The second move starts from where the first one began, as the reader saw it.
  const arts = await owner.createCategory(space, "Arts");
  // Both moves name games as the origin, though chess may have reached Arts when the second one
  // runs. The later target has to win: Arts ends up empty, and chess stands once, as the third
  // channel outside categories.
  await Promise.all([owner.moveChannel(chess, games, arts), owner.moveChannel(chess, games, space)]);
  await until(tree, (now) => now?.rooms.length === 3);
  expect(shape(tree())).toEqual([
    ["general", "staff", "chess"],
    [
      ["Games", ["cards"]],
      ["Arts", []],
    ],
  ]);
  // Empty content takes a child out of a space, as Matrix counts none without `via`. With Arts
  // gone from the tree, it is no place that chess could move to.
  await kim.putState(space, "m.space.child", arts, {});
  await until(tree, (now) => now?.categories.length === 1);
  await expect(owner.moveChannel(chess, space, arts)).rejects.toMatchObject({ kind: "InvalidSetting" });

  expect(await owner.roomPrivacy(chess)).toMatchObject({ isPrivate: false, openTo: "SpaceMembers", canChange: true });
  // `openTo` is the same before and after: going private keeps whom the room is open to otherwise,
  // and only `isPrivate` changes.
  await owner.setRoomPrivate(chess, true);
  expect(await owner.roomPrivacy(chess)).toMatchObject({ isPrivate: true, openTo: "SpaceMembers", canChange: true });
  expect(await guest.roomPrivacy(chess)).toMatchObject({ canChange: false });
  // A room may be open to the members of several spaces, also of such as its moderators aren't in.
  const joinRule = `/rooms/${encodeURIComponent(general)}/state/m.room.join_rules/`;
  const allow = [space, "!elsewhere:talvero.test"].map((room_id) => ({ type: "m.room_membership", room_id }));
  await kim.call("PUT", joinRule, { join_rule: "restricted", allow });
  await until(tree, (now) => now?.rooms[0]?.isPrivate === false);
  // Going private and back has to restore both spaces in `allow`. A rule rebuilt from the owner's
  // own spaces would lose the second one, which the owner is not in.
  for (const isPrivate of [true, false]) await owner.setRoomPrivate(general, isPrivate);
  expect(await kim.call("GET", joinRule)).toEqual({ join_rule: "restricted", allow });

  await owner.updateRoomSettings(chess, { name: "go", topic: "black first", picture: { kind: "Keep" } });
  expect(await owner.roomSettings(chess)).toMatchObject({ name: "go", displayName: "go", topic: "black first" });
  expect(await guest.mayDeleteChannel(chess)).toBe(false);
  expect(await owner.mayDeleteChannel(chess)).toBe(true);
  await expect(guest.deleteChannel(chess)).rejects.toThrow(/^DeleteChannelFailed: JoinRule: /);
  await owner.deleteChannel(chess);
  await until(tree, (now) => now?.rooms.length === 2);
  // The guest knows chess by its new name, go. That it vanishes here shows that deleting reaches
  // the other members too, beyond unlisting the channel in the space.
  await until(
    () => guest.list("conversations").names(),
    (names) => !names.includes("go"),
  );
  expect(staff).not.toBe(general);
});

// Rooms of version 6 cannot be open to just the members of a space, as the `restricted` join rule
// came with version 8. So the channel is made as version 9 where that is on offer, and is
// otherwise public, so that members still get in.
test.each([
  ["can make newer ones", { "6": "stable", "9": "stable" }],
  ["has no others", { "6": "stable" }],
])("a space's members come to its channels where the homeserver makes old rooms and %s", async (_, available) => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const owner = await syncedReader(kim);
  const versions = { default: "6", available };
  // Answers the question for capabilities alone; `undefined` lets a request through to the
  // homeserver. It has to be set before the channel is made, whose version and join rule depend on
  // it.
  proxy.intercept((_method, path) =>
    path.endsWith("/capabilities")
      ? { status: 200, body: { capabilities: { "m.room_versions": versions } } }
      : undefined,
  );
  const channel = await owner.createChannel(await owner.createSpace("Club", ""), "general", "SpaceMembers");
  const state = (type: string) => kim.call("GET", `/rooms/${encodeURIComponent(channel)}/state/${type}`);
  if ("9" in available) expect(await state("m.room.create")).toMatchObject({ room_version: "9" });
  else expect(await state("m.room.join_rules")).toEqual({ join_rule: "public" });
});

test("whoever leads a space leads the channels in it, its maker too, who stands above all levels", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  // Made by a plain call to fix version 12, in which the creator stands above all levels and must
  // not be listed in `users`. Kim's lead is thus nowhere in the power levels, which name ada with
  // 100 and ben with 50.
  const { room_id: space } = await kim.call<{ room_id: string }>("POST", "/createRoom", {
    name: "Club",
    room_version: "12",
    preset: "public_chat",
    creation_content: { type: "m.space" },
    power_level_content_override: { users: { [ada.userId]: 100, [ben.userId]: 50 } },
  });
  await Promise.all([ada.join(space), ben.join(space)]);
  // Each leader makes a channel in turn: kim's has to give ada 100, and ada's has to give kim 100,
  // though the space's levels don't mention kim.
  for (const [maker, ...others] of [
    [kim, ada],
    [ada, kim],
  ] as const) {
    const reader = await syncedReader(maker);
    const channel = await reader.createChannel(space, "general", "SpaceMembers");
    await errandsDone(reader.context.own, 10_000);
    const { users } = await maker.call<{ users: Record<string, number> }>(
      "GET",
      `/rooms/${encodeURIComponent(channel)}/state/m.room.power_levels/`,
    );
    expect(users).toMatchObject({ [others[0].userId]: 100, [ben.userId]: 50 });
  }
});

test("a room is found by its address and in the directory, and joined; the switcher finds what the reader has", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  await ada.setDisplayName("Ada Lovelace");
  const name = uniqueName("Harbour");
  const room = await ada.createRoom({ name, topic: "ships", open: true });
  await ada.call("PUT", `/directory/list/room/${encodeURIComponent(room)}`, { visibility: "public" });
  const reader = await syncedReader(kim);

  const page = await reader.searchDirectory(name);
  expect(page.rooms).toMatchObject([{ roomId: room, name, topic: "ships", isJoined: false, joinedCount: 1 }]);
  expect(() => reader.checkRoomAddress("harbour")).toThrow(expect.objectContaining({ kind: "InvalidAddress" }));
  await expect(reader.previewRoom("#nothing:talvero.test")).rejects.toMatchObject({ kind: "NotFound" });
  const link = `https://matrix.to/#/${room}?via=talvero.test`;
  expect(await reader.previewRoom(link)).toMatchObject({ displayName: name, memberCount: 1, isSpace: false });
  expect(await reader.linkedRoom(link)).toEqual({});
  expect(await reader.joinRoom(link)).toEqual({ roomId: room, isSpace: false });
  const joined = { roomId: room, isSpace: false };
  expect(await reader.linkedRoom(link)).toEqual({ joined });
  // The slash in the event's id has to survive being put into a link and read from it. No such
  // event was sent, so the message is told from the link alone.
  expect(await reader.linkedRoom(linkTo(room, [], "$a/b"))).toEqual({
    joined,
    message: { roomId: room, eventId: "$a/b" },
  });
  const dock = await ada.createRoom({ name: "Dock", open: true });
  const address = `#${name.toLowerCase().replace(" ", "-")}:talvero.test`;
  await ada.call("PUT", `/directory/room/${encodeURIComponent(address)}`, { room_id: dock });
  // A homeserver of somebody's own lets them say so in any room.
  takeOwnState(reader.context, room, "m.room.canonical_alias", "", { alt_aliases: [address] });
  // The room claims the address, but the directory gives it to the other room, which the reader is
  // not in, so the link must not lead to the claimant. Once the directory has no such address, the
  // claim alone still counts for nothing.
  expect(await reader.linkedRoom(linkTo(address))).toEqual({});
  await ada.call("DELETE", `/directory/room/${encodeURIComponent(address)}`);
  expect(await reader.linkedRoom(linkTo(address))).toEqual({});
  expect(await reader.roomLink(room)).toBe(`https://matrix.to/#/${encodeURIComponent(room)}?via=talvero.test`);
  expect(await reader.sharedRooms(ada.userId)).toMatchObject([{ roomId: room, name }]);

  const space = await reader.createSpace("Café", "");
  const kinds = async (text: string) => {
    const { scope, term, entries } = await reader.switchResults(text);
    const names = entries.map((entry) => {
      if (entry.kind === "Person") return entry.person.displayName;
      return entry.kind === "Room" ? entry.room.displayName : entry.space.displayName;
    });
    return [scope, term, names];
  };
  // The first sign narrows the search and is cut from the term: `*` for spaces, `@` for people,
  // `#` for text channels. Accents don't count, so cafe finds Café, while `#caf` finds nothing, as
  // Café is a space.
  expect(await kinds("harb")).toEqual(["Everything", "harb", [name]]);
  expect(await kinds("*")).toEqual(["Spaces", "", ["Café"]]);
  expect(await kinds("cafe")).toEqual(["Everything", "cafe", ["Café"]]);
  expect(await kinds("@love")).toEqual(["People", "love", ["Ada Lovelace"]]);
  expect(await kinds("#caf")).toEqual(["TextChannels", "caf", []]);

  await reader.setSpaceProfile(space, "Captain", { kind: "Keep" });
  expect(await reader.spaceProfile(space)).toMatchObject({ name: "Captain", nameDiffersFromGlobal: true });
  const deck = await reader.createChannel(space, "deck", "SpaceMembers");
  await expect.poll(() => reader.readerName(deck)).toMatchObject({ name: "Captain" });
  await reader.setRoomNickname(room, "Sailor");
  expect(await reader.readerName(room)).toEqual({ name: "Sailor", differsFromGlobal: true });
  await reader.setRoomNickname(room);
  expect((await reader.readerName(room)).differsFromGlobal).toBe(false);

  const category = await reader.createCategory(space, "Decks");
  await reader.invite(space, ada.userId);
  await ada.join(space);
  await ada.join(category);
  // Without this wait the category could be missing from the shared rooms only because the reader
  // had not heard yet that ada is in it.
  await expect.poll(() => reader.memberAccount(category, ada.userId)).toHaveProperty("joinedAtMs");
  const shared = await reader.sharedRooms(ada.userId);
  expect(shared.map((one) => one.name).sort(), "a category is no space of its own").toEqual(["Café", name]);
  expect(await reader.sharedRoomCount(ada.userId), "a space is no room").toBe(1);
});

test("a room of another server can be joined though that tells nothing of it", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const reader = await syncedReader(await newAccount(proxy.address, "kim"));
  const [roomId, alias] = ["!dock:elsewhere.test", "#dock:elsewhere.test"];
  const face = { roomId, isSpace: false, topic: "" };
  expect(await reader.previewRoom(linkTo(roomId, ["elsewhere.test"]))).toMatchObject({ ...face, displayName: roomId });
  for (const [status, errcode] of [
    [404, "M_NOT_FOUND"],
    [400, "M_UNKNOWN"],
  ] as const) {
    // The address is resolved but the summary refused, once as not found and once with an
    // unspecific error. Both count as nothing told, and the address that was asked for becomes the
    // name, not the room's id.
    proxy.intercept((_, path) => {
      if (path.includes("/directory/room/")) return { status: 200, body: { room_id: roomId, servers: [] } };
      return path.includes("/room_summary/") ? { status, body: { errcode, error: "not here" } } : undefined;
    });
    expect(await reader.previewRoom(alias)).toMatchObject({ ...face, displayName: alias });
  }
});
