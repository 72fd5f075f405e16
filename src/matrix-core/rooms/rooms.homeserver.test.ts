/*
 * Runs readers against a homeserver that the test setup provides, and checks what their lists,
 * rail and space trees show while other accounts act on the same rooms. Plain accounts such as
 * `ada` change things on the homeserver directly, and a reader hears of that by its sync, so such
 * steps are awaited with `until`; what a reader does itself can mostly be checked once its call is
 * through. Where requests are to fail, the account is made with a proxy's address, and `intercept`
 * answers in the homeserver's place. A restart is a second reader on the folder of a closed one.
 */
import { expect, inject, onTestFinished, test, vi } from "vitest";
import type { Rail, SpaceTree } from "../../shared/core-port/rooms.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { Phone } from "../../testing/phone.ts";
import { latest, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";

/**
 * Makes the account at the homeserver itself; one whose requests are to be counted or disturbed
 * gets the proxy's address instead.
 */
const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);

test("lists, the rail and a space's tree follow the account, and are there after a restart without a network", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  await ada.setDisplayName("Ada");
  const space = await ada.createRoom({ name: "Club", space: true, invite: [kim] });
  const games = await ada.createRoom({ name: "Games", space: true, invite: [kim], within: space });
  const general = await ada.createRoom({ name: "general", invite: [kim], within: space });
  const chess = await ada.createRoom({ name: "chess", invite: [kim], within: games });
  const open = await ada.createRoom({ name: "lobby", open: true, within: space });
  const alone = await ada.createRoom({ name: "Zebra", invite: [kim] });
  const dm = await ada.createRoom({ direct: true, invite: [kim] });
  // Two are left out on purpose: `open`, so that the tree has something to offer, and `dm`, so
  // that an invitation is waiting.
  for (const room of [space, games, general, chess, alone]) await kim.join(room);

  const reader = await syncedReader(kim);
  const lists = {
    byName: reader.list("roomsByName"),
    direct: reader.list("directMessages"),
    invitations: reader.list("invitations"),
    all: reader.list("conversations"),
  };
  // Of the three joined rooms that are no spaces, general lies in Club and chess in it through
  // Games, so `isOnItsOwn` holds for Zebra alone.
  expect(lists.byName.names()).toEqual(["Zebra"]);
  expect(lists.invitations.rows()).toMatchObject([{ displayName: "Ada", inviter: "Ada", isDm: true }]);

  await reader.acceptInvitation(dm);
  expect(lists.invitations.names()).toEqual([]);
  expect(lists.direct.rows()).toMatchObject([{ displayName: "Ada", partnerId: ada.userId, isGroupDm: false }]);
  expect(await reader.roomPlace(dm)).toEqual({ isDirect: true });
  expect(await reader.openDirectMessage(ada.userId)).toBe(dm);

  const tree = latest<SpaceTree>((take) => reader.followSpace(space, take));
  await until(tree, (now) => now?.joinable.length === 1);
  expect(tree()).toMatchObject({
    space: { displayName: "Club" },
    rooms: [{ displayName: "general" }],
    joinable: [{ roomId: open, displayName: "lobby" }],
    categories: [{ displayName: "Games", rooms: [{ displayName: "chess" }] }],
    editable: [],
  });
  expect(await reader.roomPlace(chess)).toEqual({
    isDirect: false,
    place: { spaceId: space, spaceName: "Club", categoryName: "Games" },
  });
  // A space leads to itself, a category to the space that it lies in, and a channel to nothing,
  // since it is no space.
  expect([await reader.spacePlace(space), await reader.spacePlace(games), await reader.spacePlace(chess)]).toEqual([
    space,
    space,
    undefined,
  ]);
  // Once joined, the lobby has to change sides: two rooms and nothing on offer, rather than
  // standing in both places.
  await reader.joinSpaceRoom(open, ["talvero.test"]);
  await until(tree, (now) => now?.rooms.length === 2 && now.joinable.length === 0);

  // One message in the conversation and two in general, the second of which mentions Kim. So Club
  // counts one mention though two messages are unread, and the rooms outside of spaces, which is
  // Zebra alone, have nothing unread.
  await ada.say(dm, "hello");
  await ada.say(general, "one");
  await ada.say(general, "two", { "m.mentions": { user_ids: [kim.userId] } });
  const rail = await until(
    reader.rail,
    (now) => now?.spaces[0]?.unreadMentions === 1 && now.directMessages.length === 1,
  );
  expect(rail).toMatchObject({
    spaces: [{ displayName: "Club", hasUnread: true }],
    directMessages: [
      { room: { displayName: "Ada", unreadMessages: 1 }, latest: { preview: "hello", senderName: "Ada" } },
    ],
    rooms: { roomCount: 1, hasUnread: false, unreadMentions: 0 },
  });
  expect(tree()?.rooms.find((room) => room.roomId === general)).toMatchObject({ unreadMessages: 2, unreadMentions: 1 });

  // What is on offer follows the join rule: cellar is joinable while it is open, and no more once
  // one has to be invited. The attic comes after that, so a list with the attic alone shows that
  // both changes have arrived.
  const cellar = await ada.createRoom({ name: "cellar", open: true, within: space });
  await until(tree, (now) => now?.joinable.length === 1);
  await ada.putState(cellar, "m.room.join_rules", "", { join_rule: "invite" });
  await ada.createRoom({ name: "attic", open: true, within: space });
  await until(tree, (now) => now?.joinable.length === 1 && now.joinable[0]?.displayName === "attic");
  // The ban takes the lobby out of the rooms, which leaves general, and must not put it on offer,
  // where the attic stays alone. Without the ban Kim could enter again, so the lobby is offered
  // beside the attic.
  await new Phone(ada).moderate("ban", open, kim.userId);
  await until(tree, (now) => now?.rooms.length === 1 && now.joinable.length === 1);
  await new Phone(ada).moderate("unban", open, kim.userId);
  await until(tree, (now) => now?.joinable.length === 2);

  // The second reader is opened on the same folder and never synced. What it shows can therefore
  // come only from what the first one kept there.
  const { folder } = reader.context;
  const before = { rail: reader.rail(), all: lists.all.rows(), place: await reader.roomPlace(chess) };
  await reader.close();
  const again = plainReader(kim, folder);
  expect({ rail: again.rail(), all: again.list("conversations").rows(), place: await again.roomPlace(chess) }).toEqual(
    before,
  );
  // The tree also has rooms that Kim isn't in, so what is merely on offer has to outlast the
  // restart as well.
  expect(latest<SpaceTree>((take) => again.followSpace(space, take))()).toEqual(tree());
});

test("a conversation is made once, closed until somebody writes, pinned, and left on another device", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  await ada.setDisplayName("Ada");
  const reader = await syncedReader(kim);
  const direct = reader.list("directMessages");

  // The second call starts before the first can have made anything, so looking for an existing
  // conversation would not be enough: both have to end in one room.
  const [dm, same] = await Promise.all([reader.openDirectMessage(ada.userId), reader.openDirectMessage(ada.userId)]);
  expect(same).toBe(dm);
  // Ada is only invited by now, yet the row is there with her name as soon as the call is through,
  // without a wait for the sync.
  expect(direct.rows()).toMatchObject([
    { roomId: dm, displayName: "Ada", partnerId: ada.userId, isDm: true, isPinned: false },
  ]);
  await reader.setRoomPinned(dm, true);
  expect(direct.rows()).toMatchObject([{ isPinned: true }]);
  await reader.setRoomPinned(dm, false);

  // Closing takes the conversation off the list, but Kim stays in the room; otherwise Ada's
  // message could not bring it back. Her joining doesn't count as unread, so the number is 1.
  await reader.closeDirectMessage(dm);
  expect(direct.names()).toEqual([]);
  await ada.join(dm);
  await ada.say(dm, "are you there?");
  await until(direct.rows, (rows) => rows[0]?.unreadMessages === 1);
  const rail = latest<Rail>((take) => reader.followRail(take));
  const total = latest(reader.followUnreadTotal);
  expect([rail()?.directMessages.length, total()]).toEqual([1, 1]);
  // This time a message is still unread as the conversation is closed, and the rail and the total
  // have to let go of it together with the list.
  await reader.closeDirectMessage(dm);
  expect([rail()?.directMessages.length, total()], "closed, it waits nowhere").toEqual([0, 0]);
  expect(await reader.openDirectMessage(ada.userId)).toBe(dm);
  expect(direct.rows()).toMatchObject([{ roomId: dm }]);
  await reader.closeDirectMessage(dm);
  // Asking for the place of a closed conversation is enough to list it again, without anybody
  // having written.
  await reader.roomPlace(dm);
  expect(direct.rows(), "whoever opens it sees where they are").toMatchObject([{ roomId: dm }]);
  // Closing has to work on a conversation that is back just for a look, too: the book calls
  // `closeAgain` whenever a step brings the account data of a closing.
  await reader.closeDirectMessage(dm);
  expect(direct.names()).toEqual([]);
  // Puts the conversation back on the list, so that it is the one row left at the end, when the
  // group has gone.
  await reader.roomPlace(dm);

  // The blanks around the name are to be cut off: the row says "Trip".
  const { roomId: group } = await reader.createGroup([ada.userId, (await person("ben")).userId], "  Trip ");
  expect(direct.rows()[0]).toMatchObject({ roomId: group, displayName: "Trip", isGroupDm: true });
  await until(direct.rows, (rows) => rows[0]?.groupMemberIds.length === 2);
  // Kim's plain account leaves here, as another device would, so the reader learns of it by the
  // sync alone.
  await kim.leave(group);
  await until(direct.names, (names) => names.length === 1);
});

test("a group that was made counts as made whatever fails after it, and without a network the adding ends at once", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada, ben] = await Promise.all([newAccount(proxy.address, "kim"), person("ada"), person("ben")]);
  const reader = await syncedReader(kim);
  let failures = 0;
  // The count is compared for whatever path comes in. From the first request for `m.direct` on,
  // the requests after it get the 500 too, until `m.direct` is asked for a second time and the
  // count is 2.
  proxy.intercept((_, path) => {
    failures += path.endsWith("/m.direct") ? 1 : 0;
    return failures === 1 ? { status: 500, body: {} } : undefined;
  });
  // This has to resolve although noting the room as a direct conversation failed: the room exists
  // by then, and whoever was told of a failure would make a second one.
  const { roomId: group } = await reader.createGroup([ada.userId], "Trip");
  await until(reader.list("directMessages").names, (names) => names.includes("Trip"));
  const isInvitation = (path: string): boolean => path.includes("/state/m.room.member/");
  proxy.intercept((_, path) => (isInvitation(path) ? "Lost" : undefined));
  // Making the group has sent invitations through the same proxy, so what is counted starts here.
  // Two requests in all for two people mean that the adding doesn't keep trying while nothing gets
  // through.
  const before = proxy.requests.length;
  await expect(reader.addToGroup(group, [ben.userId, "@eve:nowhere.test"])).rejects.toMatchObject({ kind: "Network" });
  const sent = proxy.requests.slice(before).filter((request) => request.startsWith("PUT") && isInvitation(request));
  expect(sent).toHaveLength(2);
});

test("a closed conversation opens without a network too", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  const reader = await syncedReader(kim);
  const conversation = await reader.openDirectMessage(ada.userId);
  await reader.closeDirectMessage(conversation);
  // From here on the room has to be found in what the reader knows already, and listing it again
  // must not wait for an answer.
  proxy.disconnect();
  expect(await reader.openDirectMessage(ada.userId)).toBe(conversation);
});

test("a conversation with somebody who can't be invited, the reader too, leaves no empty room behind", async () => {
  const kim = await person("kim");
  const reader = await syncedReader(kim);
  const opening = reader.openDirectMessage("@eve:nowhere.test");
  await expect(opening).rejects.toMatchObject({ kind: "Forbidden" });
  await expect(reader.openDirectMessage(kim.userId)).rejects.toMatchObject({ message: "this is your own account" });
  // The homeserver is asked rather than the reader, whose lists could merely fail to show a room
  // that was left over.
  expect(await kim.call("GET", "/joined_rooms")).toEqual({ joined_rooms: [] });
});

test("a group is made with those who can be invited, and the reader hears who can't", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  const reader = await syncedReader(kim);
  const { roomId, refused } = await reader.createGroup([ada.userId, "@eve:nowhere.test", ben.userId], "Trip");
  expect(refused).toMatchObject([{ userId: "@eve:nowhere.test" }]);
  expect(reader.list("directMessages").rows()).toMatchObject([{ roomId, displayName: "Trip", isGroupDm: true }]);
  // Both can join, which shows that the refusal between them did not keep the later name from
  // being invited.
  await Promise.all([ada.join(roomId), ben.join(roomId)]);
  // With nobody to invite, the making fails as a whole, and its room has to go again: the
  // homeserver then names the first group alone.
  await expect(reader.createGroup(["@eve:nowhere.test", "@eve:else.test"], "")).rejects.toMatchObject({
    kind: "Forbidden",
  });
  expect(await kim.call("GET", "/joined_rooms")).toEqual({ joined_rooms: [roomId] });
});

test("leaving a space leaves its channels, but neither those of another space nor what it only lists", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  const spaces = await Promise.all(
    ["First", "Second"].map((name) => ada.createRoom({ name, space: true, invite: [kim] })),
  );
  const [first = "", second = ""] = spaces;
  const shared = await ada.createRoom({ name: "shared", invite: [kim], within: first });
  const own = await ada.createRoom({ name: "own", invite: [kim], within: first });
  const category = await ada.createRoom({ name: "Category", space: true, invite: [kim], within: first });
  // These two stand in both spaces. They have to stay when First is left, since Second still lists
  // them.
  for (const room of [shared, category]) await ada.list(room, second);
  for (const room of [first, second, shared, own, category]) await kim.join(room);
  // Whoever leads the space lists in it what is Kim's.
  const club = await kim.createRoom({ name: "Kim's club", space: true });
  // This one lies a level deeper, in a space that First is about to list, so it would be found by
  // going down First's tree.
  const backroom = await kim.createRoom({ name: "backroom", within: club });
  const diary = await kim.createRoom({ name: "diary" });
  for (const room of [club, diary]) await ada.putState(first, "m.space.child", room, { via: ["talvero.test"] });
  const reader = await syncedReader(kim);
  const spaceNames = (): readonly string[] => reader.rail()?.spaces.map((space) => space.displayName) ?? [];

  proxy.intercept((_, path) => (path.endsWith("/leave") ? { status: 500, body: {} } : undefined));
  // Not awaited, because the next checks look at the time in between: `showLeft` has taken the
  // rooms off the lists, while the homeserver has let none of them go.
  const refused = reader.leaveSpace(first);
  // However long it takes, nobody sees the space any more, or is led to another of its channels.
  expect(new Set(spaceNames())).toEqual(new Set(["Second", "Kim's club"]));
  expect([await reader.spacePlace(first), await reader.roomPlace(own)]).toEqual([undefined, undefined]);
  await expect(refused).rejects.toMatchObject({ kind: "Server" });
  // After the refusal Kim is still in First, so the function that `showLeft` gave lists it again.
  expect(new Set(spaceNames())).toEqual(new Set(["First", "Second"]));

  // The next start goes on with it.
  proxy.intercept((_, path) => (path.endsWith("/leave") ? "Held" : undefined));
  // The leaving gets no answer, and closing the reader breaks it off halfway. The empty `catch`
  // keeps its rejection from counting as unhandled.
  reader.leaveSpace(first).catch(() => undefined);
  await reader.close();
  proxy.intercept(undefined);
  const again = plainReader(kim, reader.context.folder);
  // Two and not three, even before a sync: the new reader knows from the folder that First is
  // being left.
  expect(again.rail()?.spaces).toHaveLength(2);
  await again.sync();
  const joined = async (): Promise<string[]> =>
    (await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms")).joined_rooms;
  // Of the eight rooms that Kim was in, `first` and `own` alone are gone.
  const stay = new Set([second, shared, category, club, backroom, diary]);
  await vi.waitFor(async () => expect(new Set(await joined())).toEqual(stay));
});

test("a space's own channels are joined by themselves, and nothing that its reader was ever out of", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  // Makes a channel that the space recommends to its members. The join rule given here takes the
  // place of the open one that the room was created with.
  const suggest = async (name: string, spaceId: string, joinRule: object): Promise<string> => {
    const roomId = await ada.createRoom({ name, open: true });
    await ada.putState(roomId, "m.room.join_rules", "", joinRule);
    await ada.putState(spaceId, "m.space.child", roomId, { via: ["talvero.test"], suggested: true });
    return roomId;
  };
  // The rule of a room that members of the given space may enter without an invitation.
  const openTo = (spaceId: string) => ({
    join_rule: "restricted",
    allow: [{ type: "m.room_membership", room_id: spaceId }],
  });
  const [club, other] = await Promise.all(
    ["Club", "Other"].map((name) => ada.createRoom({ name, space: true, open: true })),
  );
  if (club === undefined || other === undefined) throw new Error("no spaces");
  const left = await suggest("left", club, { join_rule: "public" });
  await kim.join(left);
  await kim.leave(left);
  // Now `left` has the same rule as `own` further down, and is recommended by the same space. That
  // Kim once left it is all that tells them apart.
  await ada.putState(left, "m.room.join_rules", "", openTo(club));
  await kim.join(other);
  const reader = await syncedReader(kim);
  reader.keepChannelsJoined();
  const open = await suggest("public", club, { join_rule: "public" });
  await suggest("another space's", club, openTo(other));
  const own = await suggest("own", club, openTo(club));
  const tree = latest<SpaceTree>((take) => reader.followSpace(club, take));
  const joined = (): readonly string[] => tree()?.rooms.map((room) => room.displayName) ?? [];

  await reader.joinSpaceRoom(club, ["talvero.test"]);
  await until(joined, (names) => names.includes("own"));
  // On offer remain `left`, "public" and "another space's". Kim could enter the last one too,
  // being in Other, but it is not the club's own, so nobody is put into it.
  await until(tree, (now) => now?.joinable.length === 3);
  // Leaving the club leaves `own` with it. That must not count as having left the channel itself,
  // or it would not be joined again on the way back.
  await reader.leaveSpace(club);
  await reader.joinSpaceRoom(club, ["talvero.test"]);
  await until(joined, (names) => names.includes("own"));
  await suggest("later", club, openTo(club));
  await until(joined, (names) => names.includes("later"));
  // The waits ask just for a name that has to be there; the number shows that nothing came in
  // besides "own" and "later".
  expect(joined()).toHaveLength(2);

  // Where a channel goes on in another room, a space lists that one in its place, and need not recommend it.
  await reader.joinSpaceRoom(open, ["talvero.test"]);
  await until(joined, (names) => names.includes("public"));
  const count = joined().length;
  // Upgrades a channel and then has the space list the new room, without recommending it, before
  // the empty content takes the old one off. For a moment the space lists both.
  const upgrade = async (channel: string): Promise<string> => {
    const path = `/rooms/${encodeURIComponent(channel)}/upgrade`;
    const { replacement_room: next } = await ada.call<{ replacement_room: string }>("POST", path, {
      new_version: "10",
    });
    await ada.putState(club, "m.space.child", next, { via: ["talvero.test"] });
    await ada.putState(club, "m.space.child", channel, {});
    return next;
  };
  // The new room has to take the old one's place and not stand beside it: the count stays at
  // three, which are "own", "later" and "public".
  const untilIn = (roomId: string) =>
    until(tree, (now) => {
      expect(now?.rooms).toHaveLength(count);
      return now?.rooms.some((room) => room.roomId === roomId) ?? false;
    });
  await untilIn(await upgrade(own));
  // Into a room that is open to anybody nobody is put.
  const next = await upgrade(open);
  await until(tree, (now) => now?.joinable.some(({ roomId }) => roomId === next) ?? false);
  // Though the new room is on offer, Kim is still in the old one, and goes on only by asking for
  // it with `joinNewRoom`.
  await untilIn(open);
  await reader.joinNewRoom(open);
  await untilIn(next);
});

test("a channel that its reader left on another device, or was put out of, stays left on the one that had left its space before", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const owner = await syncedReader(ada);
  const club = await owner.createSpace("Club", "");
  const boats = await owner.createChannel(club, "boats", "SpaceMembers");
  const darts = await owner.createChannel(club, "darts", "SpaceMembers");
  const chess = await owner.createChannel(club, "chess", "SpaceMembers");
  const reader = await syncedReader(kim);
  reader.keepChannelsJoined();
  await reader.joinRoom(club);
  const tree = latest<SpaceTree>((take) => reader.followSpace(club, take));
  await until(tree, (now) => now?.rooms.length === 3);
  // This leaves the three channels along with the space, and the device has to remember that they
  // were left for the space's sake.
  await reader.leaveSpace(club);
  await reader.close();

  // While that device is off, darts ends in a ban that is lifted, and boats is joined and left by
  // itself. All three channels now have Kim as somebody who is out; chess alone was not touched
  // since the space was left.
  await owner.ban(darts, kim.userId);
  await owner.unban(darts, kim.userId);
  for (const roomId of [club, boats]) await kim.join(roomId);
  await kim.leave(boats);
  const next = plainReader(kim, reader.context.folder);
  next.keepChannelsJoined();
  await next.sync();
  const again = latest<SpaceTree>((take) => next.followSpace(club, take));
  await until(again, (now) => now?.rooms.some(({ roomId }) => roomId === chess) ?? false);
  // Waiting for chess gives the others their chance to be joined wrongly; the count of one rules
  // them out.
  expect(again()?.rooms).toHaveLength(1);
});

// Where the fault passes, the channel has to be joined in the end. Where the homeserver never
// describes spaces, it is enough that the channel is on offer.
test.each([
  ["fails at first to describe it and to let them in", "rooms"],
  ["has yet to say what they are", "rooms"],
  ["describes no spaces", "joinable"],
] as const)("a newcomer finds a space's channels though the homeserver %s", async (fault, place) => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  // The guest alone goes through the proxy, so the faults don't disturb the owner, who sets up the
  // space.
  const [owner, guest] = await Promise.all([
    syncedReader(await person("kim")),
    syncedReader(await newAccount(proxy.address)),
  ]);
  guest.keepChannelsJoined();
  const space = await owner.createSpace("Club", "");
  const general = await owner.createChannel(space, "general", "SpaceMembers");
  const asked = () => proxy.requests.filter((request) => request.endsWith("/hierarchy")).length;
  let joins = 0;
  proxy.intercept((_method, path) => {
    // In all three cases the first join of the channel gets a 502, so a single attempt would leave
    // the guest outside.
    if (path.endsWith(`/join/${encodeURIComponent(general)}`)) {
      joins += 1;
      return joins === 1 ? { status: 502, body: "<html>" } : undefined;
    }
    if (!path.endsWith("/hierarchy")) return undefined;
    if (fault === "describes no spaces") return { status: 404, body: { errcode: "M_UNRECOGNIZED" } };
    if (fault === "has yet to say what they are") {
      // The first three answers name the channel, but neither its name nor its join rule, and
      // leave out the space itself.
      const rooms = [{ room_id: general, num_joined_members: 1, children_state: [] }];
      return asked() <= 3 ? { status: 200, body: { rooms } } : undefined;
    }
    // The first request gets the 504 and the second is lost. From the third on the index finds
    // nothing, and `undefined` lets the request through.
    return ([{ status: 504, body: "<html>" }, "Lost"] as const)[asked() - 1];
  });
  await guest.joinRoom((await owner.inviteLink(space)).address);
  const tree = latest<SpaceTree>((take) => guest.followSpace(space, take));
  await until(tree, (now) => now?.[place][0]?.roomId === general);
});

test("an invitation that is withdrawn before the reader declines it counts as declined", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const room = await ada.createRoom({ name: "Club", invite: [kim] });
  const reader = await syncedReader(kim);
  const invitations = reader.list("invitations");
  expect(invitations.names()).toEqual(["Club"]);
  await ada.call("POST", `/rooms/${encodeURIComponent(room)}/kick`, { user_id: kim.userId });
  await until(invitations.names, (names) => names.length === 0);
  // It is enough that this doesn't fail: there is no invitation left to decline, which is what the
  // reader wanted.
  await reader.declineInvitation(room);
});

test("whoever is put out of a room is told by whom, and whoever has left it nothing", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  await ada.setDisplayName("Ada");
  const [club, choir] = await Promise.all(["Club", "Choir"].map((name) => ada.createRoom({ name, open: true })));
  await kim.join(club ?? "");
  await kim.join(choir ?? "");
  const reader = await syncedReader(kim);
  expect(await reader.removal(club ?? "")).toBeUndefined();
  await ada.call("POST", `/rooms/${encodeURIComponent(club ?? "")}/kick`, { user_id: kim.userId });
  await kim.leave(choir ?? "");
  // Both ends have to have arrived before the questions are put, or a missing answer for Choir
  // would prove nothing.
  await until(reader.list("roomsByName").names, (names) => names.length === 0);
  // The answer is given once: asking uses it up, so the second question gets nothing.
  expect(await reader.removal(club ?? "")).toEqual({ by: "Ada", roomName: "Club" });
  expect(await reader.removal(club ?? ""), "told before").toBeUndefined();
  expect(await reader.removal(choir ?? "")).toBeUndefined();
});

test("a muted room, an upgraded one and one that was read elsewhere ask for nothing", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const room = await ada.createRoom({ name: "old", open: true });
  await kim.join(room);
  const reader = await syncedReader(kim);
  const byName = reader.list("roomsByName");
  const [, newest = ""] = await ada.chatter(room, 2);
  await until(byName.rows, (rows) => rows[0]?.unreadMessages === 2);
  // Kim's plain account reads the room, as another device would. The receipt is for the newer of
  // the two messages and so covers both.
  await kim.call("POST", `/rooms/${encodeURIComponent(room)}/receipt/m.read/${encodeURIComponent(newest)}`, {});
  await until(byName.rows, (rows) => rows[0]?.isUnread === false);

  const { replacement_room: successor } = await ada.call<{ replacement_room: string }>(
    "POST",
    `/rooms/${encodeURIComponent(room)}/upgrade`,
    { new_version: "11" },
  );
  // Tried again until the sync has brought the upgrade; before that the reader knows of no room
  // that follows, and the call fails as it does for the successor below.
  await vi.waitFor(async () => expect(await reader.joinNewRoom(room)).toBe(successor));
  await until(byName.rows, (rows) => rows.length === 1 && rows[0]?.roomId === successor);
  expect(await reader.joinNewRoom(room), "once more").toBe(successor);
  await expect(reader.joinNewRoom(successor), "where no room follows").rejects.toMatchObject({ kind: "NotFound" });
  // Whoever follows a link or a search there finds it in its list again.
  expect(await reader.roomPlace(room)).toEqual({ isDirect: false, goesOnIn: successor });
  expect(byName.rows()).toHaveLength(2);
  // This changes the lists alone: Kim has been in both rooms all the while, which is why leaving
  // the successor has to leave the old one too.
  reader.goOnIn(successor);
  expect(byName.rows()).toHaveLength(1);
  // Whoever leaves it leaves the old one too, which would be back on the list.
  await reader.leaveRoom(successor);
  expect((await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms")).joined_rooms).toEqual([]);
  expect(byName.rows()).toHaveLength(0);
});

test("a join whose answer never comes is one all the same, once the sync has the room", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  const lobby = await ada.createRoom({ name: "lobby", open: true });
  const club = await ada.createRoom({ name: "club", invite: [kim] });
  const reader = await syncedReader(kim);
  /** What stands before the homeserver gives up on it, which goes on. */
  const giveUpOn = (roomId: string): void =>
    proxy.intercept((_, path) => {
      if (!path.includes("/join/")) return undefined;
      // Taken away at the first join, because Kim's own account uses the same proxy and its join
      // 300 ms later would be caught as well.
      proxy.intercept(undefined);
      setTimeout(() => void kim.join(roomId), 300);
      return { status: 504, body: "<h1>Gateway Timeout</h1>" };
    });
  giveUpOn(lobby);
  // The reader was answered with a 504, and still has to report the join as done once the room
  // turns up.
  expect(await reader.joinRoom(lobby)).toEqual({ roomId: lobby, isSpace: false });
  giveUpOn(club);
  await reader.acceptInvitation(club);
  expect(reader.list("roomsByName").names()).toEqual(["club", "lobby"]);
});

test("whoever writes to somebody writes to them, though the account's data name a room with somebody else", async () => {
  const [kim, ben, eve] = await Promise.all([person("kim"), person("ben"), person("eve")]);
  // Of a room with a name the homeserver tells only those who said something last.
  const room = await kim.createRoom({ name: "Ben", direct: true, invite: [eve] });
  await eve.join(room);
  // Kim alone speaks here, so that Eve isn't among those that the homeserver tells of, and the
  // reader can't see at once who is in the room.
  for (let message = 1; message <= 10; message += 1) await kim.say(room, "hello?");
  // Puts the room under Ben's name, though Eve is the other one in it. Whoever went by this would
  // send Eve what was meant for Ben.
  await kim.call("PUT", `/user/${encodeURIComponent(kim.userId)}/account_data/m.direct`, { [ben.userId]: [room] });
  const reader = await syncedReader(kim);
  expect(await reader.openDirectMessage(ben.userId)).not.toBe(room);
});
