/*
 * Runs the moderation operations and a followed member list on an offline room whose homeserver is
 * a set of stubbed answers. The tests of changes look at what is shown while an answer is still
 * held back, then settle it and look again. The later ones put member events straight into the
 * room store and read back what is told of a join or an invitation.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { MemberGroups } from "../../shared/core-port/people.ts";
import { answering } from "../../testing/answering.ts";
import { offlineRoom } from "../../testing/offline-room.ts";
import { answer } from "../../testing/plain-session.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import type { Content, MatrixEvent } from "../matrix-event.ts";
import { moderationOperations } from "../rooms/moderation.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { takeOwnState } from "../sync/own-step.ts";
import { keepMembers } from "./members.ts";

test("whoever is kicked, banned or unbanned is off their list at once, and back when the homeserver refuses", async () => {
  const { context, roomId, close } = offlineRoom();
  onTestFinished(() => void close());
  const answers: ((error?: Error) => void)[] = [];
  // Each call parks its own settling function in `answers` and stays pending until the test uses
  // it.
  const held = (): Promise<object> =>
    new Promise((resolve, reject) => answers.push((error) => (error ? reject(error) : resolve({}))));
  // Waits until exactly one request is pending, since an operation may take some asynchronous
  // steps to get there, and then settles it: with an error it rejects, without one it resolves.
  // Within this test it hides the imported `answer`.
  const answer = async (error?: Error): Promise<void> => {
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    answers.pop()?.(error);
  };
  const stateContent = async () => ({ membership: context.rooms.memberIn(roomId, "@ada:test")?.membership });
  Object.assign(context, {
    homeserver: answering({ kick: held, ban: held, unban: held, stateContent }),
    // Following a list starts a read of all members. Here that read brings nothing, so the count
    // moves only through moderation.
    loadMembers: async () => undefined,
  });
  const trust: PersonTrust = {
    verificationOf: async () => "NotVerified",
    learn: async () => undefined,
    follow: () => () => undefined,
  };
  const lists: MemberGroups[] = [];
  // Only `entries` is filled; whatever else the list came to read of the book would be undefined
  // here.
  const book = { entries: new Map() } as Partial<RoomBook> as RoomBook;
  const follower = keepMembers(context, book, trust).follow(roomId, (list) => lists.push(list));
  onTestFinished(() => follower.close());
  // The newest list, counted over its role groups. `follow` tells one before it returns, so the
  // first count needs no waiting.
  const count = (): number | undefined => lists.at(-1)?.groups.flatMap(({ members }) => members).length;
  expect(count()).toBe(2);

  const moderation = moderationOperations(context, async () => undefined);
  // Kept as a promise: awaiting it here would never end, as its answer is given further down.
  const kick = moderation.kick(roomId, "@ada:test");
  // Changes are gathered for at least 100 ms before the list tells them, so a new count has to be
  // waited for.
  await vi.waitFor(() => expect(count()).toBe(1));
  await answer(new HomeserverError({ kind: "Forbidden", message: "no" }));
  await expect(kick).rejects.toMatchObject({ kind: "Forbidden" });
  await vi.waitFor(() => expect(count()).toBe(2));

  const ban = moderation.ban(roomId, "@ada:test");
  await vi.waitFor(() => expect(count()).toBe(1));
  await answer();
  await ban;
  const banned = async () => (await moderation.bannedMembers(roomId)).map(({ person }) => person.userId);
  expect(await banned()).toEqual(["@ada:test"]);

  const unban = moderation.unban(roomId, "@ada:test");
  // The request is still held at this point, so the empty list can't come from an answer.
  expect(await banned()).toEqual([]);
  await answer(new HomeserverError({ kind: "Forbidden", message: "no" }));
  await expect(unban).rejects.toMatchObject({ kind: "Forbidden" });
  expect(await banned()).toEqual(["@ada:test"]);
});

test("somebody stands in their new role at once, and in the old one when the homeserver refuses", async () => {
  const { context, roomId, close } = offlineRoom();
  onTestFinished(() => void close());
  // Typed `never` because this write is only ever rejected.
  const refusal = Promise.withResolvers<never>();
  // Ada has no entry here, which is why she is a Member again once the write is refused.
  const levels = { users: { "@kim:test": 100 } };
  Object.assign(context, {
    homeserver: answering({ stateContent: async () => levels, putState: () => refusal.promise }),
  });
  const moderation = moderationOperations(context, async () => undefined);
  const roleOf = async () => (await moderation.personPermissions(roomId, "@ada:test")).role.role;
  const change = moderation.setPersonRole(roomId, "@ada:test", "Moderator");
  expect(await roleOf()).toBe("Moderator");
  refusal.reject(new HomeserverError({ kind: "Forbidden", message: "no" }));
  await expect(change).rejects.toMatchObject({ kind: "Forbidden" });
  expect(await roleOf()).toBe("Member");
});

// The join itself is `$0` with the time 1000 + 0. From five names later it is still found; from
// thirty no day is told, rather than 1030, which is only the time of the newest name.
test.each([
  [5, { joinedAtMs: 1000 }],
  [30, {}],
])("after %d new names somebody's join is told by its own day, or not at all", async (names, account) => {
  const { context, room, roomId, close } = offlineRoom();
  onTestFinished(() => void close());
  // One link of a chain: it carries the membership before it and, in `replaces_state`, the id of
  // the event that it replaced. `$0` has neither, which marks it as the start.
  const change = (at: number): MatrixEvent => ({
    event_id: `$${at}`,
    type: "m.room.member",
    state_key: "@ada:test",
    sender: "@ada:test",
    origin_server_ts: 1000 + at,
    content: { membership: "join", displayname: `Ada ${at}` },
    ...(at > 0 && { unsigned: { prev_content: { membership: "join" }, replaces_state: `$${at - 1}` } }),
  });
  context.rooms.setState(room, change(names));
  // The number in the id makes the event again: `$4` gives `change(4)`.
  const event = async (_: string, eventId: string) => change(Number(eventId.slice(1)));
  Object.assign(context, { homeserver: { ...context.homeserver, event } });
  expect(await moderationOperations(context, async () => undefined).memberAccount(roomId, "@ada:test")).toEqual(
    account,
  );
});

test("whoever invites people under a moderator's name is told apart, also where few members are known so far", async () => {
  const { context, room, roomId, close } = offlineRoom();
  onTestFinished(() => void close());
  const [mira, raider] = ["@mira:test", "@raider:test"];
  const member = (person: string, sender: string, content: Content): MatrixEvent => ({
    ...{ event_id: `$${person}`, type: "m.room.member", state_key: person, sender, origin_server_ts: 0, content },
  });
  const called = { membership: "join", displayname: "Mira Holm" };
  const invited = member("@ben:test", raider, { membership: "invite" });
  // The two who share a name come with this answer only; the test puts neither of them into the
  // store itself.
  answer(context, { members: async () => [member(mira, mira, called), member(raider, raider, called), invited] });
  takeOwnState(context, roomId, "m.room.power_levels", "", { users: { [mira]: 50 } });
  const joined = member("@ada:test", "@ada:test", { membership: "join" });
  // The join was sent by Ada herself, so whoever invited her can be told only from the sender of
  // the event that it replaced.
  const invitation = { prev_content: { membership: "invite" }, prev_sender: raider };
  context.rooms.setState(room, { ...joined, unsigned: invitation });

  const moderation = moderationOperations(context, async () => undefined);
  const { invitedBy } = await moderation.memberAccount(roomId, "@ada:test");
  const [waiting] = await moderation.invitedMembers(roomId);
  expect(invitedBy?.displayName).toBe("Mira Holm (@raider:test)");
  expect(waiting?.by?.displayName).toBe("Mira Holm (@raider:test)");
});
