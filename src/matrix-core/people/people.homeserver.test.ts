/*
 * Runs whole readers against a real homeserver to see that what one account does reaches another.
 * A `TestAccount` acts on the homeserver directly, while a reader is the client under test for
 * such an account. `latest` gives the newest value that a follower was told and `until` waits for
 * one that fits, so a reader's own change can often be checked at once and somebody else's is
 * waited for. Where answers must be held, lost or refused, or the connection cut, the account's
 * address is that of a proxy.
 */
import { expect, inject, onTestFinished, test } from "vitest";
import { startHomeserver } from "../../../scripts/homeserver/homeserver.ts";
import type { MemberGroups, OwnProfile, OwnStatus, PersonPresence } from "../../shared/core-port/people.ts";
import { inBulk, newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { latest, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";

/**
 * Takes the homeserver that the tests share; accounts behind a proxy or on another homeserver are
 * made with `newAccount` directly.
 */
const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);

test("two people see each other's names, statuses and presence", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  // Matrix tells presence to people who share a room, so the two need this one before Kim can hear
  // of Ada.
  const dm = await ada.createRoom({ direct: true, invite: [kim] });
  const [first, second] = await Promise.all([syncedReader(kim), syncedReader(ada)]);
  await first.acceptInvitation(dm);

  // Each telling is about one person, so the newest one is kept under its id.
  const heard = new Map<string, PersonPresence>();
  first.followPresence((presence) => heard.set(presence.userId, presence));
  const ofAda = (): PersonPresence | undefined => heard.get(ada.userId);
  await until(ofAda, (presence) => presence?.state === "Online");
  const status = latest<OwnStatus>((take) => second.followOwnStatus(take));
  expect(status()).toMatchObject({
    supported: true,
    choice: "Online",
    panelLine: { kind: "Status", status: "Online" },
  });
  // A custom status may not be possible yet when the status is first told, so the test waits
  // before it sets one.
  await until(status, (now) => now?.canSetCustomStatus === true);

  // The blanks round the text are there to be trimmed.
  const away = { emoji: "🏖️", text: " at the sea " };
  await second.setCustomStatus(away);
  expect(status()).toMatchObject({ customStatus: { emoji: "🏖️", text: "at the sea" }, panelLine: { kind: "Custom" } });
  await until(
    ofAda,
    (presence) => presence?.customStatus?.text === "at the sea" && presence.customStatus.emoji === "🏖️",
  );
  // Nothing more is called after this. When the 1.5 seconds are over, the status must go from
  // Ada's own view and from Kim's.
  await second.setCustomStatus(away, Date.now() + 1500);
  await until(status, (now) => now?.customStatus === undefined);
  await until(ofAda, (presence) => presence?.customStatus === undefined);
  // The length is checked before anything is kept or sent, so a rejected status leaves the one in
  // force alone.
  await expect(second.setCustomStatus({ emoji: "", text: "x".repeat(300) })).rejects.toMatchObject({
    kind: "InvalidSetting",
  });

  second.setIdle(true);
  // Being idle changes only what is in effect. The choice stays, so `setIdle(false)` is enough to
  // go back to it.
  expect(status()).toMatchObject({ choice: "Online", effective: "Idle", panelDot: "Idle" });
  second.setIdle(false);
  await second.setStatus("Invisible");
  expect(status()).toMatchObject({ choice: "Invisible", panelDot: "Invisible" });
  // Others see somebody invisible as offline and are not told the difference.
  await until(ofAda, (presence) => presence?.state === "Offline", 20_000);

  // Makes sure that the name is not there yet, so that the matches below can only come from the
  // change.
  expect(await first.personCard(ada.userId)).not.toMatchObject({ displayName: "Ada Lovelace" });
  const profile = latest<OwnProfile>((take) => second.followOwnProfile(take));
  await second.setDisplayName("Ada Lovelace");
  expect(profile()).toMatchObject({ displayName: "Ada Lovelace", initials: "AL" });
  const friends = latest(first.followFriends);
  await until(friends, (now) => now?.[0]?.person.displayName === "Ada Lovelace");
  // A card can be asked for within a room or without one, and both must give the new name.
  for (const room of [dm, undefined]) {
    expect(await first.personCard(ada.userId, room)).toMatchObject({ displayName: "Ada Lovelace", isReader: false });
  }
  expect((await first.searchPeople(ada.userId))[0]).toMatchObject({ userId: ada.userId });
  // The directory gives all of the homeserver's people for its name.
  const listed = async (typed: string) => (await first.searchPeople(typed)).map(({ userId }) => userId);
  // Polled because the directory may take up a new name with a delay.
  await expect.poll(() => listed("love")).toContain(ada.userId);
  // Ada's name has no accent, so the search among known people has to look past the one that was
  // typed.
  expect(await listed("lóve"), "whom only the reader's rooms tell").toEqual([ada.userId]);
  expect(await listed("talv")).toEqual([]);
  expect(await first.knownPeople("lóve")).toMatchObject([{ userId: ada.userId }]);

  await first.ignore(ada.userId);
  const ignored = latest(first.followIgnored);
  // Checked without waiting: the list has to be right as soon as the call is through.
  expect(ignored()).toEqual([ada.userId]);
  await first.unignore(ada.userId);
  expect(ignored()).toEqual([]);
});

test("a status counts at once and reaches others also where the homeserver takes only one in ten seconds", async () => {
  // Started for this test alone and stopped at its end, apart from the homeserver that the others
  // share.
  const { address, stop } = await startHomeserver("Own");
  onTestFinished(stop);
  const [kim, ada] = await Promise.all([newAccount(address, "kim"), newAccount(address, "ada")]);
  const dm = await ada.createRoom({ direct: true, invite: [kim] });
  const [first, second] = await Promise.all([syncedReader(kim), syncedReader(ada)]);
  await first.acceptInvitation(dm);
  const heard = new Map<string, PersonPresence>();
  first.followPresence((presence) => heard.set(presence.userId, presence));
  const ofAda = (): string | undefined => heard.get(ada.userId)?.customStatus?.text;
  const status = latest<OwnStatus>((take) => second.followOwnStatus(take));

  for (const text of ["at the sea", "at home", "at work"]) {
    await second.setCustomStatus({ emoji: "", text });
    expect(status()?.customStatus?.text).toBe(text);
    // Only the first text is waited for. The next two follow while the limit may still hold, so
    // others may never hear of "at home"; what counts is that the last one arrives.
    if (text === "at the sea") await until(ofAda, (now) => now === text);
  }
  await until(ofAda, (now) => now === "at work");
  await second.setCustomStatus();
  expect(status()?.customStatus).toBeUndefined();
  await second.close();
  // The clearing has not got through by the time the reader is closed, so it is left to the next
  // start.
  expect(ofAda()).toBe("at work");
  // The same folder is opened again, so the cleared status must come from the disk: it is checked
  // before the first sync.
  const next = plainReader(ada, second.context.folder);
  expect(latest<OwnStatus>((take) => next.followOwnStatus(take))()?.customStatus).toBeUndefined();
  await next.sync();
  await until(ofAda, (now) => now === undefined);
});

test("members stand in the groups of their roles, and a moderator can do what the role allows", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  const room = await kim.createRoom({ name: "club", open: true });
  await ben.setDisplayName("Ben Okri");
  for (const guest of [ada, ben]) await guest.join(room);
  const reader = await syncedReader(kim);
  const members = latest<MemberGroups>((take) => reader.followMembers(room, take));
  const shape = () => members()?.groups.map(({ role, members }) => [role, members.map((member) => member.userId)]);
  // A list begins with the members known so far, so the test waits for both groups and for both
  // guests in the second.
  await until(shape, (groups) => groups?.length === 2 && groups[1]?.[1]?.length === 2);
  expect(shape()).toEqual([
    ["Admin", [kim.userId]],
    ["Member", [ada.userId, ben.userId]],
  ]);
  expect(members()?.groups[0]?.members[0]).toMatchObject({ isCrowned: true, isReader: true });

  await reader.setPersonRole(room, ada.userId, "Moderator");
  // One person in each now: Kim as Admin, Ada as Moderator, Ben as Member.
  await until(shape, (groups) => groups?.length === 3);
  expect(await reader.personRights(room, ada.userId)).toEqual({
    canKick: true,
    canBan: true,
    outranks: true,
    moderates: true,
  });
  expect(await reader.personPermissions(room, ada.userId)).toMatchObject({ role: { role: "Moderator" } });
  const guest = await syncedReader(ada);
  expect(await guest.personRights(room, kim.userId)).toMatchObject({ outranks: false });
  // Ada stands below Kim, so there is no role that she could give her.
  expect((await guest.personPermissions(room, kim.userId)).choices).toEqual([]);
  // A moderator can't raise somebody to a role above their own.
  await expect(guest.setPersonRole(room, ben.userId, "Admin")).rejects.toMatchObject({ kind: "Forbidden" });

  await reader.setActionRole(room, "PinMessages", "Member");
  // The right to pin is kept under the event type `m.room.pinned_events`, so the stored power
  // levels contain "pinned" once the change is there.
  await until(
    () => reader.context.rooms.stateContent(reader.context.rooms.ensure(room), "m.room.power_levels"),
    (now) => JSON.stringify(now).includes("pinned"),
  );
  const rows = await reader.roomPermissions(room);
  expect(rows.find((row) => row.action === "PinMessages")?.needed).toEqual({ role: "Member" });
  expect(rows.find((row) => row.action === "BanMembers")).toMatchObject({ needed: { role: "Moderator" } });

  expect((await reader.memberAccount(room, ben.userId)).joinedAtMs).toBeGreaterThan(0);
  await reader.kick(room, ben.userId);
  // Ben is already out through the kick; a ban also takes somebody who is not in the room.
  await reader.ban(room, ben.userId, "too loud");
  // Ben was the last plain member, and a role without members gets no group, so three become two.
  await until(shape, (groups) => groups?.length === 2);
  const banned = { userId: ben.userId, displayName: "Ben Okri" };
  expect(await reader.bannedMembers(room)).toMatchObject([
    { person: banned, by: { userId: kim.userId }, reason: "too loud" },
  ]);
  // Somebody banned can be neither kicked nor banned again. After the unban he is still outside,
  // so a ban is possible and a kick is not.
  expect(await reader.personRights(room, ben.userId)).toMatchObject({ canKick: false, canBan: false });
  await reader.unban(room, ben.userId);
  expect(await reader.personRights(room, ben.userId)).toMatchObject({ canKick: false, canBan: true });
  expect(await reader.personCard(ben.userId, room)).toMatchObject(banned);
});

test("who came into a room or left it while the reader's machine slept shows in the open member list", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(proxy.close);
  // Only Kim goes through the proxy, so the guests can go on while her connection is cut.
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club", open: true });
  // More than a sync tells of by itself.
  const [ada, ...others] = await inBulk(8, () => person("guest"));
  const late = others.pop();
  const [leaver] = others;
  for (const guest of [ada, ...others]) await guest?.join(room);
  const reader = await syncedReader(kim);
  const members = latest<MemberGroups>((take) => reader.followMembers(room, take));
  const there = () => members()?.groups.flatMap((group) => group.members.map(({ userId }) => userId));
  // Kim, Ada and the six others: of the eight guests the one taken out by `pop` has not joined
  // yet.
  await until(there, (now) => now?.length === 8);
  proxy.disconnect();
  await late?.join(room);
  await leaver?.leave(room);
  // Sixty messages on top of the join and the leave are more than one sync hands over, so it comes
  // back with a gap. The list learns of both only if it is read again.
  await ada?.chatter(room, 60);
  proxy.connect();
  await until(there, (now) => now?.includes(late?.userId ?? "") === true && !now.includes(leaver?.userId ?? ""));
});

test("who somebody is can be told while the homeserver keeps its answers to itself", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  await ada.setDisplayName("Ada Lovelace");
  const [left, shared] = await Promise.all(["left", "shared"].map((name) => kim.createRoom({ name, open: true })));
  for (const room of [left, shared]) await ada.join(room ?? "");
  // Ada is now in one common room only, but Kim's reader is still asked about her in the room that
  // she left.
  await ada.leave(left ?? "");
  const reader = await syncedReader(kim);
  // These requests hang instead of failing, so the names have to come from what the reader knows
  // without them.
  proxy.intercept((_, path) => (/mutual_rooms|profile/.test(path) ? "Held" : undefined));
  const start = performance.now();
  // Asked side by side, so their waits overlap and the limit below holds for the slowest one, not
  // for the sum.
  const [thatRoom, noRoom, rooms] = await Promise.all([
    reader.personCard(ada.userId, left),
    reader.personCard(ada.userId),
    reader.sharedRooms(ada.userId),
  ]);
  expect([thatRoom.displayName, noRoom.displayName]).toEqual(["Ada Lovelace", "Ada Lovelace"]);
  expect(rooms.map(({ roomId }) => roomId)).toEqual([shared]);
  expect(performance.now() - start).toBeLessThan(20_000);
});

test("somebody whom the homeserver put out is gone, also where its answer was lost", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  const room = await kim.createRoom({ name: "club", open: true });
  await ada.join(room);
  const reader = await syncedReader(kim);
  // The kick is carried out but its answer never arrives, so the reader has to find out in another
  // way that Ada is gone.
  proxy.intercept((_, path) => (path.endsWith("/kick") ? "Lost" : undefined));
  await reader.kick(room, ada.userId);
  expect(await reader.personRights(room, ada.userId)).toMatchObject({ canKick: false });
  const refusal = { status: 403, body: { errcode: "M_FORBIDDEN", error: "You can't" } };
  // Ada must be back in the room, or the second kick would have nobody to put out.
  await ada.join(room);
  // A clear refusal has to reach the caller as one, unlike the lost answer before it.
  proxy.intercept((_, path) => (path.endsWith("/kick") ? refusal : undefined));
  await expect(reader.kick(room, ada.userId)).rejects.toMatchObject({ kind: "Forbidden" });
});

test("a person is offered the spaces that they are not in", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const [here, there] = await Promise.all(["here", "there"].map((name) => kim.createRoom({ name, space: true })));
  await kim.invite(here ?? "", ada);
  // Ada is in this space already, so only the other one may be offered.
  await ada.join(here ?? "");
  const reader = await syncedReader(kim);
  expect(await reader.spacesToInviteTo(ada.userId)).toEqual([there]);
  await reader.invite(there ?? "", ada.userId);
  // An invitation that she has not answered yet is enough to take the space off the offer.
  expect(await reader.spacesToInviteTo(ada.userId)).toEqual([]);
});

test.each([
  ["keeps profiles from strangers", 403, "M_FORBIDDEN"],
  ["has no answer from theirs", 502, "M_UNKNOWN"],
])("somebody is found by their whole id also where the homeserver %s", async (_, status, errcode) => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const reader = await syncedReader(await newAccount(proxy.address, "kim"));
  const refusal = { status, body: { errcode, error: "Profile isn't available" } };
  proxy.intercept((_, path) => (path.includes("/profile/") ? refusal : undefined));
  expect(await reader.searchPeople("@hermit:talvero.test")).toMatchObject([{ displayName: "hermit" }]);
});
