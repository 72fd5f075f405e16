/*
 * Holds what the reader offers and reports about rights, privacy, invitations and deletion against
 * what a running homeserver really accepts. Accounts made for each test act directly on the
 * homeserver, while a reader for one of them syncs and is asked. What others do reaches the reader
 * with a later sync, so the tests wait for its copy of the room before they rely on it. Where
 * requests have to be counted, failed or left unanswered, the reader's account goes through a
 * proxy, and the others mostly go straight to the homeserver.
 */
import { isDeepStrictEqual } from "node:util";
import { expect, inject, onTestFinished, test, vi } from "vitest";
import type { Role } from "../../shared/core-port/people.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { Phone } from "../../testing/phone.ts";
import { type PlainReader, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import { errandsDone } from "../session/errands.ts";

const ROLES: readonly Role[] = ["Member", "Moderator", "Admin"];
const LEVELS = "m.room.power_levels";

/** Something that a reader may be offered, and the request behind it. */
interface Attempt {
  readonly what: string;
  readonly offered: boolean;
  readonly run: () => Promise<void>;
}

/**
 * Asks for all offers before anything is run. They hold for the room as it stands now, so the
 * caller has to put the room back after an attempt that went through.
 */
async function attemptsOf(reader: PlainReader, room: string, others: readonly TestAccount[]): Promise<Attempt[]> {
  const { canRename } = await reader.roomCapabilities(room);
  // The name is not put back between readers; with the user id in it, it is a real change for each
  // of them.
  const name = `club of ${reader.context.userId}`;
  const attempts: Attempt[] = [
    {
      what: "rename",
      offered: canRename,
      run: () => reader.updateRoomSettings(room, { name, picture: { kind: "Keep" } }),
    },
  ];
  for (const { action, needed, choices } of await reader.roomPermissions(room)) {
    // The role that applies already is left out, as choosing it would change nothing. Where the
    // level is none of the three roles, all three are tried.
    for (const role of ROLES.filter((one) => one !== needed.role)) {
      const offered = choices.some((choice) => choice.role === role);
      attempts.push({ what: `${action}: ${role}`, offered, run: () => reader.setActionRole(room, action, role) });
    }
  }
  for (const { userId } of others) {
    const { role: held, choices } = await reader.personPermissions(room, userId);
    for (const role of ROLES.filter((one) => one !== held.role)) {
      const offered = choices.some((choice) => choice.role === role);
      attempts.push({ what: `${userId}: ${role}`, offered, run: () => reader.setPersonRole(room, userId, role) });
    }
    const { canKick, canBan, outranks } = await reader.personRights(room, userId);
    // Two things are needed: a level that allows kicking at all, and one above that of the person
    // concerned.
    attempts.push({ what: `kick ${userId}`, offered: canKick && outranks, run: () => reader.kick(room, userId) });
    attempts.push({ what: `ban ${userId}`, offered: canBan && outranks, run: () => reader.ban(room, userId) });
  }
  return attempts;
}

// Makers of rooms of version 12 stand above all levels, and have none of their own.
test.each([
  ["11", 150],
  ["12", undefined],
])(
  "in a room of version %s each role is offered what the homeserver lets it do, and nothing else",
  async (version, makersLevel) => {
    const names = ["maker", "admin", "moderator", "helper", "member"];
    const accounts = await Promise.all(names.map((name) => newAccount(inject("homeserver"), name)));
    const [maker, admin, moderator, helper, member] = accounts as [
      TestAccount,
      TestAccount,
      TestAccount,
      TestAccount,
      TestAccount,
    ];
    // JSON drops a key whose value is undefined, so in version 12 the maker is not named among the
    // users at all. The helper's 30 lies between a plain member and the moderator's 50, which
    // tries a level that is no role.
    const { room_id: room } = await maker.call<{ room_id: string }>("POST", "/createRoom", {
      preset: "public_chat",
      room_version: version,
      power_level_content_override: {
        users: { [maker.userId]: makersLevel, [admin.userId]: 100, [moderator.userId]: 50, [helper.userId]: 30 },
      },
    });
    for (const one of accounts.slice(1)) await one.join(room);
    const path = `/rooms/${encodeURIComponent(room)}`;
    // Read back from the homeserver, which has filled in the rest by now: this is what is restored
    // after an attempt, and what the reader's copy is compared with.
    const levels = await maker.call<object>("GET", `${path}/state/${LEVELS}/`);

    for (const account of accounts) {
      const reader = await syncedReader(account);
      const { rooms } = reader.context;
      const number = rooms.ensure(room);
      await reader.context.loadMembers(room);
      // The admin and the helper are tried on all three, and each of these three on the other two.
      const others = [maker, moderator, member].filter((one) => one !== account);
      for (const { what, offered, run } of await attemptsOf(reader, room, others)) {
        // A refusal counts as false, whoever it comes from, so that it can be compared with the
        // offer.
        const accepted = await run().then(
          () => true,
          () => false,
        );
        // A soft expectation lets the loop go on, so one run names all the attempts that differ.
        expect.soft(accepted, `${account.userId} does "${what}"`).toBe(offered);
        if (!accepted) continue;
        // The levels come first, then the people. Somebody who was banned can't join before the
        // ban is lifted, while somebody who was kicked can, as the room is public; for those still
        // in it, joining changes nothing.
        await maker.putState(room, LEVELS, "", levels);
        for (const one of others) {
          if (rooms.member(number, one.userId)?.membership === "ban") {
            await maker.call("POST", `${path}/unban`, { user_id: one.userId });
          }
          await one.join(room);
        }
        // The next attempt must not start from a copy that still shows the last one, so this waits
        // until the reader itself has seen people and levels return.
        const isBack = () =>
          others.every(({ userId }) => rooms.member(number, userId)?.membership === "join") &&
          isDeepStrictEqual(rooms.stateContent(number, LEVELS), levels);
        await until(isBack, (now) => now);
      }
      await reader.close();
    }
  },
);

// A join rule that lets in the members of a space exists from room version 8 on. A channel of
// version 5 can therefore only be opened to anyone.
test.each([
  ["11", "SpaceMembers", true],
  ["5", "Anyone", false],
] as const)("a channel of version %s opens to %s", async (version, openTo, isForMembersOnly) => {
  const [owner, member, stranger] = (await Promise.all(
    ["owner", "member", "stranger"].map((name) => newAccount(inject("homeserver"), name)),
  )) as [TestAccount, TestAccount, TestAccount];
  const space = await owner.createRoom({ name: "Club", space: true, open: true });
  await member.join(space);
  const { room_id: room } = await owner.call<{ room_id: string }>("POST", "/createRoom", { room_version: version });
  await owner.list(room, space);
  const reader = await syncedReader(owner);
  expect(await reader.roomPrivacy(room)).toEqual({ isPrivate: true, openTo, isListed: false, canChange: true });
  await expect(member.join(room)).rejects.toThrow("403");
  await reader.setRoomPrivate(room, false);
  expect(await reader.roomPrivacy(room)).toEqual({
    isPrivate: false,
    openTo,
    isListed: openTo === "Anyone",
    canChange: true,
  });
  await member.join(room);
  const joining = stranger.join(room);
  // The stranger is not in the space: version 11 has to turn them away, and version 5 to let them
  // in, where a refusal would fail the test by itself.
  await (isForMembersOnly ? expect(joining).rejects.toThrow("403") : joining);
});

test("whether a channel may be deleted is told without its members, unless one of them stands as high", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  // Kim alone goes through the proxy, so Ada's requests are not counted.
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), newAccount(inject("homeserver"), "ada")]);
  const room = await kim.createRoom({ name: "club", open: true });
  await ada.join(room);
  const reader = await syncedReader(kim);
  let lists = 0;
  proxy.intercept((_, path) => {
    if (path.includes("/members")) lists += 1;
    return undefined;
  });
  // The array is filled from left to right, so `lists` is read after the answer has come. Nobody
  // else has a high level yet, and the levels alone settle it.
  expect([await reader.mayDeleteChannel(room), lists]).toEqual([true, 0]);
  await reader.setPersonRole(room, ada.userId, "Admin");
  // Now it matters whether Ada is still in the room, and that takes the list of members.
  expect([await reader.mayDeleteChannel(room), lists]).toEqual([false, 1]);
  await ada.leave(room);
  await expect.poll(() => reader.mayDeleteChannel(room)).toBe(true);
});

test("whoever may not write in a room may not write there encrypted either", async () => {
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  const room = await kim.createRoom({ name: "news", open: true });
  await ada.join(room);
  const reader = await syncedReader(kim);
  await reader.setActionRole(room, "SendMessages", "Moderator");
  // A homeserver looks up the level by the type of the event, so a level set for plain messages
  // alone would leave encrypted ones open. The type serves as transaction id as well, which keeps
  // the two requests apart.
  for (const type of ["m.room.message", "m.room.encrypted"]) {
    const path = `/rooms/${encodeURIComponent(room)}/send/${type}/${type}`;
    await expect(ada.call("PUT", path, { msgtype: "m.text", body: "hello" })).rejects.toThrow("403");
  }
});

test("an invitation that was accepted is revoked no more: that would put the person out", async () => {
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  const room = await kim.createRoom({ name: "club" });
  const reader = await syncedReader(kim);
  const invited = async () => (await reader.invitedMembers(room)).map(({ person }) => person.userId);
  expect(await invited()).toEqual([]);
  await reader.invite(room, ada.userId);
  expect(await invited()).toEqual([ada.userId]);
  await ada.join(room);
  const membership = () => reader.context.rooms.member(reader.context.rooms.ensure(room), ada.userId)?.membership;
  // Until the join has arrived, the reader would still take Ada for invited. In Matrix an
  // invitation is taken back with the same request that kicks a member.
  await until(membership, (now) => now === "join");
  await expect(reader.revokeInvitation(room, ada.userId)).rejects.toMatchObject({ kind: "NotAllowed" });
  expect(await ada.call("GET", "/joined_rooms")).toEqual({ joined_rooms: [room] });
});

test("people who leave and people who come while a channel is deleted don't keep it alive", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada, ben] = await Promise.all([
    newAccount(proxy.address, "kim"),
    newAccount(inject("homeserver"), "ada"),
    newAccount(inject("homeserver"), "ben"),
  ]);
  const room = await kim.createRoom({ name: "club", open: true });
  await ada.join(room);
  // The list as it was with Ada and without Ben, kept to be served later as an outdated answer.
  const before = await kim.call<object>("GET", `/rooms/${encodeURIComponent(room)}/members`);
  await ada.leave(room);
  await ben.join(room);
  const reader = await syncedReader(kim);
  let lists = 0;
  proxy.intercept((_, path) => {
    if (!path.includes("/members")) return undefined;
    lists += 1;
    // The first list names somebody who has gone and lacks somebody who has come. Ben can be found
    // only by asking again, and Ada's absence must not stop the deletion.
    return lists === 1 ? { status: 200, body: before } : undefined;
  });
  await reader.deleteChannel(room);
  expect(await ben.call("GET", "/joined_rooms")).toEqual({ joined_rooms: [] });
});

test("a channel that is deleted goes nowhere after it has left its space", async () => {
  const reader = await syncedReader(await newAccount(inject("homeserver"), "kim"));
  const space = await reader.createSpace("Club", "");
  const channel = await reader.createChannel(space, "chess", "SpaceMembers");
  const places: Promise<unknown>[] = [];
  reader.followSpace(space, (tree) => {
    // The place is asked for at the very moment when the space is told without the channel, not
    // after the deletion has ended.
    if (tree.rooms.length === 0) places.push(reader.roomPlace(channel));
  });
  await reader.deleteChannel(channel);
  expect(places).not.toHaveLength(0);
  // The space may be told without rooms more than once; as a set, all the answers have to be the
  // same undefined.
  expect(new Set(await Promise.all(places))).toEqual(new Set([undefined]));
});

test("a room that was opened counts as open, though it can't be listed in the directory yet", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club" });
  const reader = await syncedReader(kim);
  // The directory fails while the join rule goes through, so the room is open but not listed.
  proxy.intercept((_, path) => (path.includes("/directory/list/") ? { status: 500, body: {} } : undefined));
  await reader.setRoomPrivate(room, false);
  expect(await reader.roomPrivacy(room)).toMatchObject({ isPrivate: false, isListed: false });
  proxy.intercept(undefined);
  // Nothing is asked of the reader again: it has to make up for the listing by itself once the
  // directory answers.
  await vi.waitFor(async () => expect(await reader.roomPrivacy(room)).toMatchObject({ isListed: true }));

  // Nor does a private one stay listed where the app ends between the two.
  const path = `/directory/list/room/${encodeURIComponent(room)}`;
  proxy.intercept((method, asked) => (method === "PUT" && asked.includes("join_rules") ? "Unanswered" : undefined));
  // Not awaited, as no answer will come; the catch takes the rejection that may follow when the
  // reader closes.
  reader.setRoomPrivate(room, true).catch(() => undefined);
  const rule = `/rooms/${encodeURIComponent(room)}/state/m.room.join_rules`;
  // The rule has reached the homeserver though its answer was held back, so closing now ends the
  // app after the rule and before the listing.
  await vi.waitFor(async () => expect(await kim.call("GET", rule)).toMatchObject({ join_rule: "invite" }));
  await reader.close();
  proxy.intercept(undefined);
  // The same folder stands for the next start of the app, which has to finish what the last one
  // left.
  await plainReader(kim, reader.context.folder).sync();
  await vi.waitFor(async () => expect(await kim.call("GET", path)).toEqual({ visibility: "private" }));
});

test("a room that was closed again before it could be listed is not listed by the next start", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club" });
  const reader = await syncedReader(kim);
  proxy.intercept((_, path) => (path.includes("/directory/list/") ? { status: 500, body: {} } : undefined));
  await reader.setRoomPrivate(room, false);
  await reader.close();
  // Another device closes the room while the reader is off, so the listing that is still due no
  // longer fits the rule.
  await new Phone(kim).setState(room, "m.room.join_rules", { join_rule: "invite" });
  proxy.intercept(undefined);
  const next = plainReader(kim, reader.context.folder);
  await next.sync();
  // The room is unlisted already, so a look at the directory before the errands are done would
  // prove nothing.
  await errandsDone(next.context.own, 30_000);
  const listing = await kim.call("GET", `/directory/list/room/${encodeURIComponent(room)}`);
  expect(listing).toEqual({ visibility: "private" });
});
