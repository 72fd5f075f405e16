/*
 * Drives a reader against a homeserver through a proxy that can lose, hold, delay or refuse
 * requests, and checks that what was asked for still comes about once, or gives way to a later
 * decision. Many tests arm the proxy, start an act, wait until the awaited request arrives, and
 * then either let the act go on or close the reader and open another on the same folder. That
 * shared folder carries unfinished work from one run to the next. Outcomes are often read by
 * direct account calls as well, since the reader's own lists may run ahead of the homeserver.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, inject, onTestFinished, test, vi } from "vitest";
import type { SpaceTree } from "../../shared/core-port/rooms.ts";
import { coreFolder } from "../../testing/core-run.ts";
import { newAccount, type Registration, TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { Phone } from "../../testing/phone.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { latest, type PlainReader, plainReader, syncedReader } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import { CLOSED_CONVERSATION } from "../events/own-data.ts";
import { errandsDone } from "../session/errands.ts";

/**
 * Such an account talks to the homeserver itself and not to the proxy, so no interceptor touches
 * its requests. That lets other people act while the reader is cut off.
 */
const person = (name: string): Promise<TestAccount> => newAccount(inject("homeserver"), name);

/** A reader whose way to the homeserver the test can cut, and somebody to invite. */
async function readerBehindProxy() {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  // Registered before the accounts are made, so that the proxy is closed even when one of the next
  // steps throws.
  onTestFinished(() => proxy.close());
  // Only the first account is made at the proxy's address. Its direct calls therefore pass the
  // proxy as well, and an interceptor with a broad pattern would catch the test's own requests
  // along with the reader's.
  const [kim, ada] = await Promise.all([newAccount(proxy.address, "kim"), person("ada")]);
  return { proxy, kim, ada, reader: await syncedReader(kim) };
}

/** Lets the first request of a kind fail, and says when it came. */
function failFirst(
  proxy: HomeserverProxy,
  wanted: RegExp,
  how: "Lost" | "Held" | "Late" | "Refused" | "Unanswered",
): Promise<void> {
  // The promise settles when the first matching request arrives at the proxy, not when that
  // request has been dealt with. A test that awaits it knows that the act has got that far and can
  // then close the reader or change something behind its back.
  return new Promise((came) => {
    let isOver = false;
    proxy.intercept((method, path) => {
      // The pattern is tried on the method, a space and the decoded path, so it can start with a
      // method and contain a plain room id. An id such as "!a:b.test" is sent as "!a%3Ab.test" and
      // would not match undecoded.
      if (isOver || !wanted.test(`${method} ${decodeURIComponent(path)}`)) return undefined;
      // Set before the answer is chosen, so that exactly one request is hit. When the client
      // repeats the same request, the interceptor returns undefined for it and it goes through,
      // which is what lets a retry succeed.
      isOver = true;
      came();
      return how === "Refused" ? { status: 502, body: "bad gateway" } : how;
    });
  });
}

/**
 * Spaces and categories are rooms too and count here. A space with one category and one channel
 * gives 3, and a room that was made twice by mistake shows as one too many.
 */
const joined = async (account: TestAccount): Promise<number> =>
  (await account.call<{ joined_rooms: string[] }>("GET", "/joined_rooms")).joined_rooms.length;
/** The homeserver gives the same answer for a while to whoever asks the same. */
let asked = 0;
/**
 * The sync carries no position from an earlier one, so it tells of every invitation that is still
 * open and not just of new ones. The counter makes the timeouts 1, 2, 3 and so on, across all
 * tests of the run. The result is sorted, so expectations with several rooms have to be sorted
 * too.
 */
const invitedTo = async (account: TestAccount): Promise<string[]> => {
  asked += 1;
  const { rooms } = await account.call<{ rooms?: { invite?: object } }>("GET", `/sync?timeout=${asked}`);
  return Object.keys(rooms?.invite ?? {}).sort();
};
/** Starts the reader's next run, and waits until it has finished what the one before left. */
async function nextRun({ proxy, kim, reader }: Awaited<ReturnType<typeof readerBehindProxy>>): Promise<PlainReader> {
  // The interceptor goes first, or it would also catch the requests of the new run. The new reader
  // gets the folder of the closed one and with it the work left there, so the earlier reader has
  // to be closed before this is called.
  proxy.intercept(undefined);
  const next = plainReader(kim, reader.context.folder);
  await next.sync();
  await errandsDone(next.context.own, 30_000);
  return next;
}
/**
 * Gives a function that returns the latest tree when called. It can be handed to a wait that asks
 * repeatedly, or be called on the spot to see what is shown at this very moment.
 */
const treeOf = (reader: PlainReader, space: string) => latest<SpaceTree>((take) => reader.followSpace(space, take));
/** Invites somebody to a channel, and so to its space; completes once they have heard of both. */
async function inviteToStaff(host: TestAccount, guest: PlainReader) {
  const owner = await syncedReader(host);
  const space = await owner.createSpace("Club", "");
  const staff = await owner.createChannel(space, "staff", "Invited");
  await owner.invite(staff, guest.context.userId);
  // One call to invite brings two invitations, to the channel and to its space. Waiting for both
  // in the guest's own list matters, as a test that went on after the first would have the guest
  // answer before the second is known to them.
  await until(guest.list("invitations").names, (names) => names.length === 2);
  return { space, staff };
}

// Each row gives a name for the title, the request whose answer gets lost, and the act. All three
// acts must complete normally although the homeserver made the room and the reader was never told
// so.
test.each<[string, RegExp, (reader: PlainReader, friend: string) => Promise<unknown>]>([
  ["space", /createRoom/, (reader) => reader.createSpace("Club", "")],
  ["conversation", /createRoom/, (reader, friend) => reader.openDirectMessage(friend)],
  ["group", /createRoom/, (reader, friend) => reader.createGroup([friend], "Trip")],
])("a %s whose answer is lost is found, and not made twice", async (_, request, make) => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  void failFirst(proxy, request, "Lost");
  await make(reader, ada.userId);
  // A reader that simply asked again would be in 2 rooms here. The check after it makes sure that
  // no nameless row is left over from the attempt whose answer went missing.
  expect(await joined(kim)).toBe(1);
  expect(reader.list("conversations").names()).not.toContain("Empty Room");
});

test("a room that the homeserver is yet making as the app ends is finished, and not made twice", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const lost = failFirst(proxy, /createRoom/, "Lost");
  // The reader is closed while this is under way, so the call may reject with nobody waiting. The
  // empty handler keeps that from counting as an unhandled rejection, which would fail the test
  // run. The same pattern stands wherever an act is cut off by closing.
  reader.openDirectMessage(ada.userId).catch(() => undefined);
  await lost;
  await reader.close();
  const next = await nextRun(run);
  // Counted before the conversation is asked for again, so the one room is the work of the
  // leftover errand. The next call then has to return that room, and the single invitation proves
  // that both are the same. The roles show that the steps after the making were carried out too.
  expect(await joined(kim)).toBe(1);
  const roomId = await next.openDirectMessage(ada.userId);
  expect(await invitedTo(ada)).toEqual([roomId]);
  expect([await next.personPermissions(roomId, ada.userId), await next.personPermissions(roomId, kim.userId)]).toEqual([
    expect.objectContaining({ role: { role: "Admin" } }),
    expect.objectContaining({ role: { role: "Admin" } }),
  ]);
});

test("a channel of which the homeserver had heard nothing yet as the app ended is made by the next start", async () => {
  const run = await readerBehindProxy();
  const { proxy, reader } = run;
  const space = await reader.createSpace("Club", "");
  // The request that is stopped here comes before the one that makes the channel. The homeserver
  // therefore knows nothing of the channel, and the next run has only what was stored in the
  // folder to make it from.
  const held = failFirst(proxy, /capabilities$/, "Held");
  reader.createChannel(space, "chess", "SpaceMembers").catch(() => undefined);
  await held;
  await reader.close();
  const tree = treeOf(await nextRun(run), space);
  await until(tree, (now) => now?.rooms.some(({ displayName }) => displayName === "chess") === true);
});

test("everybody who is added to a conversation is invited, though the app closes at once", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const people = await Promise.all([person("ben"), person("cleo"), person("dora")]);
  const { roomId } = await reader.createGroup([ada.userId], "Trip");
  // The first membership write is stopped, so none of the three has been invited through it when
  // the reader closes. The expectation is one list per person, each with this room alone, which
  // also rules out a second group.
  const held = failFirst(proxy, /PUT .*m\.room\.member/, "Held");
  reader
    .addToGroup(
      roomId,
      people.map(({ userId }) => userId),
    )
    .catch(() => undefined);
  await held;
  await reader.close();
  await nextRun(run);
  expect(await Promise.all(people.map(invitedTo))).toEqual(people.map(() => [roomId]));
  expect(await joined(kim)).toBe(1);
});

test("a channel goes with the space that is left while it is made", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  // Delays the write that puts the channel into its space, which opens a gap in which the channel
  // exists but has no place yet. The space is left in that gap.
  const late = failFirst(proxy, /PUT .*m\.space\.child/, "Late");
  const making = reader.createChannel(space, "chess", "SpaceMembers");
  making.catch(() => undefined);
  await late;
  // The channel is made before the space is left.
  const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 3000 };
  const wait = { status: 429, body };
  const isHeldUp = (path: string): boolean => decodeURIComponent(path).endsWith(`${space}/leave`);
  const began = Date.now();
  // Only the space's own leave is turned away, and only for 2500 ms after this point. A client
  // that waits the 3000 ms it is told to wait finds the way free on its next attempt.
  proxy.intercept((_, path) => (isHeldUp(path) && Date.now() - began < 2500 ? wait : undefined));
  await reader.leaveSpace(space);
  // The making has to fail, as the space it was meant for is gone. The count of 0 then shows that
  // the channel which had already been made was left along with the space and does not stay behind
  // on its own.
  await expect(making).rejects.toMatchObject({ kind: "NotFound" });
  expect(await joined(kim)).toBe(0);
});

test("a room that was made although the reader heard of a failure is taken for their next try", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  // Losing the answer alone would not be enough, since the sync would soon tell the reader of the
  // new space. With the sync held as well, the reader can't find out that the room exists and has
  // to report a network failure.
  proxy.intercept((_, path) => (path.endsWith("/createRoom") ? "Lost" : path.endsWith("/sync") ? "Held" : undefined));
  await expect(reader.createSpace("Club", "")).rejects.toMatchObject({ kind: "Network" });
  proxy.intercept(undefined);
  // Taking the interceptor off changes nothing for a sync that is already being held. Breaking the
  // connection and restoring it makes the reader ask anew, and that answer brings the space.
  proxy.disconnect();
  proxy.connect();
  await until(reader.rail, (rail) => rail?.spaces.length === 1);
  expect(await joined(kim)).toBe(1);
});

test("whoever asks again for a group that was made, though its answer was lost, gets that one", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const bytes = await colourPicture(64, 64, "#287");
  // Kept as a function because it is called twice with the same people, name and picture. The
  // second call has to be recognised as the same wish and lead to the group from the first, so the
  // reader ends up in 1 room and not in 2.
  const make = () => reader.createGroup([ada.userId], "Trip", { bytes, mimeType: "image/png" });
  proxy.intercept((_, path) => (path.endsWith("/createRoom") ? "Lost" : path.endsWith("/sync") ? "Held" : undefined));
  await expect(make()).rejects.toMatchObject({ kind: "Network" });
  proxy.intercept(undefined);
  proxy.disconnect();
  proxy.connect();
  await make();
  await errandsDone(reader.context.own, 30_000);
  expect(await joined(kim)).toBe(1);
});

test("whoever asks again for a conversation that lost the network at its invitation gets that one", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  // An invitation may go out as a membership write or through the invite endpoint, so the pattern
  // accepts both. Once it is reached, the network is cut, which leaves a room that exists and has
  // nobody invited.
  const held = failFirst(proxy, /PUT .*m\.room\.member|\/invite$/, "Held");
  const opening = reader.openDirectMessage(ada.userId);
  void held.then(proxy.disconnect);
  await expect(opening).rejects.toMatchObject({ kind: "Network" });
  proxy.connect();
  const roomId = await reader.openDirectMessage(ada.userId);
  expect(await joined(kim)).toBe(1);
  expect(await invitedTo(ada)).toEqual([roomId]);
});

test("a conversation whose person was not invited yet as the app ended is gone on with", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const held = failFirst(proxy, /\/invite$|PUT .*m\.room\.member/, "Held");
  reader.openDirectMessage(ada.userId).catch(() => undefined);
  await held;
  await reader.close();
  proxy.intercept(undefined);
  // The usual helper is not used here, because it waits until the leftover work is finished. This
  // test asks for the conversation again while that work may still be open, so that the new wish
  // and the old errand meet.
  const next = plainReader(kim, reader.context.folder);
  await next.sync();
  const roomId = await next.openDirectMessage(ada.userId);
  await errandsDone(next.context.own, 30_000);
  expect(await joined(kim)).toBe(1);
  expect(await invitedTo(ada)).toEqual([roomId]);
});

test("whoever asks again for a conversation that is being given up, as nobody could be invited, stays in the one they get", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  // Refusing the invitation makes the opening fail, and refusing the leave keeps the reader from
  // getting rid of the room at once. That clean-up is still pending when the reader asks again,
  // and it must not take them out of the conversation they are then given.
  const answers = /\/(invite|leave)$|PUT .*m\.room\.member/;
  proxy.intercept((method, path) =>
    answers.test(`${method} ${decodeURIComponent(path)}`) ? { status: 502, body: "bad gateway" } : undefined,
  );
  await expect(reader.openDirectMessage(ada.userId)).rejects.toMatchObject({ kind: "Server" });
  proxy.intercept(undefined);
  const roomId = await reader.openDirectMessage(ada.userId);
  await errandsDone(reader.context.own, 30_000);
  const { joined_rooms } = await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  expect(joined_rooms).toEqual([roomId]);
  expect(await invitedTo(ada)).toEqual([roomId]);
});

test("a conversation is one at once, however long the homeserver takes to mark it and to let its person lead it", async () => {
  const run = await readerBehindProxy();
  const { proxy, ada, reader } = run;
  // Both the mark as a direct conversation and the change of roles stay unanswered for the whole
  // first run. What the list shows right after the opening can therefore not come from the
  // homeserver, and the role that is checked at the end must have been set by the second run.
  proxy.intercept((_, path) => (/m\.direct$|power_levels/.test(path) ? "Held" : undefined));
  const roomId = await reader.openDirectMessage(ada.userId);
  expect(reader.list("conversations").rows()).toMatchObject([{ partnerId: ada.userId, isDm: true }]);
  await reader.close();
  const next = await nextRun(run);
  expect(await next.personPermissions(roomId, ada.userId)).toMatchObject({ role: { role: "Admin" } });
});

test("a space is left although one of its channels can't be yet", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  const isOfChess = (path: string): boolean => decodeURIComponent(path).endsWith(`${chess}/leave`);
  proxy.intercept((_, path) => (isOfChess(path) ? { status: 500, body: { errcode: "M_UNKNOWN" } } : undefined));
  const leaving = reader.leaveSpace(space);
  // The count falls from 2 to 1 while the channel's leave still fails, so the space was left
  // without waiting for the channel. Only then is the interceptor removed, and the act completes
  // once the channel is left too.
  await vi.waitFor(async () => expect(await joined(kim)).toBe(1));
  proxy.intercept(undefined);
  await leaving;
  expect(await joined(kim)).toBe(0);
});

test("a channel under deletion stands on nobody's list outside of its space, however long it takes", async () => {
  const { proxy, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  for (const roomId of [space, chess]) await ada.join(roomId);
  // Collects every count of rooms outside a space that either rail reports, not just the last one.
  // If the channel showed up there for a moment, the set would hold a 1 next to the 0 and the
  // comparison with [0] would fail.
  const onTheirOwn = new Set<number>();
  for (const one of [reader, await syncedReader(ada)]) {
    one.followRail(({ rooms }) => void onTheirOwn.add(rooms.roomCount));
  }
  let isClosing = false;
  // Slows down each kick and refuses the first write of power levels once. Both stretch the time
  // in which the channel is half deleted, which is when it could slip out of its space in
  // somebody's list.
  proxy.intercept((method, path) => {
    if (path.endsWith("/kick")) return "Late";
    if (isClosing || method !== "PUT" || !path.includes("power_levels")) return undefined;
    isClosing = true;
    return { status: 502, body: "bad gateway" };
  });
  await reader.deleteChannel(chess);
  await vi.waitFor(async () => expect(await joined(ada)).toBe(1));
  expect([...onTheirOwn]).toEqual([0]);
});

const placesOf = async (kim: TestAccount, channel: string, places: readonly string[]): Promise<readonly boolean[]> =>
  Promise.all(
    places.map(async (place) => {
      const path = `/rooms/${encodeURIComponent(place)}/state/m.space.child/${encodeURIComponent(channel)}`;
      // A place counts where the child event has a "via" entry. Taking a channel out writes empty
      // content, and a place that never had it has no such event, so the request fails and the
      // fallback object stands in. Both cases give false.
      return "via" in (await kim.call<object>("GET", path).catch(() => ({})));
    }),
  );
interface Club {
  readonly reader: PlainReader;
  readonly space: string;
  readonly games: string;
  readonly chess: string;
}
/**
 * Matches writes to the child list of the space itself and not to that of a category. For a move
 * from the space to a category this hits the step that takes the channel out of its old place.
 */
const inSpace = ({ space }: Club): RegExp => new RegExp(`PUT .*${space}/state/m\\.space\\.child`);

// Three acts, each with a refused and a held request, make six cases. The number is how many rooms
// the reader is in afterwards, and the booleans say whether the space and the category list the
// channel. After a move these are 3 and [false, true]; after a deletion 2, the space and the
// category, and [false, false].
test.each<[string, "Refused" | "Held", (club: Club) => RegExp, (club: Club) => Promise<void>, number, boolean[]]>(
  (["Refused", "Held"] as const).flatMap((how) => [
    [
      "moved",
      how,
      inSpace,
      ({ reader, space, games, chess }) => reader.moveChannel(chess, space, games),
      3,
      [false, true],
    ],
    ["deleted", how, inSpace, ({ reader, chess }) => reader.deleteChannel(chess), 2, [false, false]],
    ["left", how, ({ space }) => new RegExp(`${space}/leave`), ({ reader, space }) => reader.leaveSpace(space), 0, []],
  ]),
)("a channel is %s whole where a later request is %s", async (_, how, request, act, left, places) => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const space = await reader.createSpace("Club", "");
  const games = await reader.createCategory(space, "Games");
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  for (const room of [space, chess]) await ada.join(room);
  const club = { reader, space, games, chess };
  const failed = failFirst(proxy, request(club), how);
  const acting = act(club);
  // A refused request is one the running reader can repeat, so its act is simply awaited. A held
  // one never gets on in this run, so the reader is closed and the next run has to complete the
  // act.
  if (how === "Refused") await acting;
  else {
    acting.catch(() => undefined);
    await failed;
    await reader.close();
    await nextRun(run);
  }
  expect(await joined(kim)).toBe(left);
  // Nobody is asked for the places after the whole space was left, as the reader is then in none
  // of the rooms.
  if (left > 0) expect(await placesOf(kim, chess, [space, games])).toEqual(places);
});

test("whoever comes back to a space while its homeserver can't let them go stays there", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  await reader.createChannel(space, "chess", "SpaceMembers");
  const isOfSpace = (path: string): boolean => decodeURIComponent(path).endsWith(`${space}/leave`);
  proxy.intercept((_, path) => (isOfSpace(path) ? { status: 502, body: "bad gateway" } : undefined));
  const leaving = reader.leaveSpace(space);
  leaving.catch(() => undefined);
  // The return must not come before the leave was tried, or the test would only show an ordinary
  // join. Once a request for the space's leave is on record, its repetition is what the join
  // competes with.
  await vi.waitFor(() => expect(proxy.requests.filter(isOfSpace)).not.toEqual([]));
  await reader.joinRoom(space);
  proxy.intercept(undefined);
  // The leave that was overtaken ends with an error and doesn't report success. Of the two rooms
  // one remains, and the rail names it as the space, so the channel had already been left when the
  // reader came back.
  await expect(leaving).rejects.toMatchObject({ kind: "Failed" });
  await errandsDone(reader.context.own, 10_000);
  expect(await joined(kim)).toBe(1);
  expect(reader.rail()?.spaces).toHaveLength(1);
});

test("whoever joins a channel again while a slow homeserver takes their farewell is in it", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const roomId = await ada.createRoom({ open: true });
  await reader.joinSpaceRoom(roomId, ["talvero.test"]);
  const late = failFirst(proxy, /\/leave$/, "Late");
  reader.leaveRoom(roomId).catch(() => undefined);
  await late;
  await reader.joinSpaceRoom(roomId, ["talvero.test"]);
  // Gives the delayed leave time to arrive before the count. Checked right after the join, the
  // reader would be in the room even if the old leave was about to put them out.
  await sleep(1500);
  expect(await joined(kim)).toBe(1);
  expect(reader.list("conversations").names()).toHaveLength(1);
});

test("whoever comes back to a room before the next start has gone on with leaving it is in it at once, and stays", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const room = await reader.createRoom("attic", "");
  const held = failFirst(proxy, /\/leave$/, "Held");
  reader.leaveRoom(room).catch(() => undefined);
  await held;
  await reader.close();
  const next = plainReader(kim, reader.context.folder);
  // The join comes before the first sync of the new run, so the reader acts before this run has
  // heard anything from the homeserver. The leftover leave has to notice the newer wish without
  // that help.
  await next.joinSpaceRoom(room, []);
  await next.sync();
  await errandsDone(next.context.own, 10_000);
  expect(await joined(kim)).toBe(1);
});

test("whoever comes back on another device while the app that leaves their space is closed stays there", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const owner = await syncedReader(ada);
  const space = await owner.createSpace("Club", "");
  const staff = await owner.createChannel(space, "staff", "Invited");
  await ada.invite(staff, kim);
  for (const room of [space, staff]) await kim.join(room);
  await until(treeOf(reader, space), (tree) => tree?.rooms.length === 1);
  const held = failFirst(proxy, new RegExp(`${space}/leave`), "Held");
  reader.leaveSpace(space).catch(() => undefined);
  await held;
  await reader.close();
  // Nobody can be invited to a room they are in, so this call would fail if the reader had not
  // left the channel before the space's leave was held. The return is made by direct calls and is
  // unknown to the closed reader. The final 2 are the space and the channel, both kept.
  await ada.invite(staff, kim);
  await kim.join(staff);
  await nextRun(run);
  expect(await joined(kim)).toBe(2);
});

test("whoever is invited back before the next start has gone on with leaving their space has that invitation", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const { space, staff } = await inviteToStaff(ada, reader);
  await reader.acceptInvitation(staff);
  const held = failFirst(proxy, new RegExp(`${space}/leave`), "Held");
  reader.leaveSpace(space).catch(() => undefined);
  await held;
  await reader.close();
  await ada.invite(staff, kim);
  await nextRun(run);
  // The leaving is completed, hence 0 joined rooms, but the invitation that came after it has to
  // stay open. Leaving the channel once more as part of the old errand would decline it.
  expect([await joined(kim), await invitedTo(kim)]).toEqual([0, [staff]]);
});

test("whoever declines to go on in a room that was upgraded twice stays in what they have", async () => {
  const { kim, ada, reader } = await readerBehindProxy();
  const { room_id: first } = await ada.call<{ room_id: string }>("POST", "/createRoom", { preset: "private_chat" });
  // The upgrade call answers with the id of the room that takes over. Using it twice gives a chain
  // of three rooms, of which the reader is in the first two and declines the third. Neither of the
  // two may be left because of that.
  const upgrade = async (roomId: string): Promise<string> => {
    const path = `/rooms/${encodeURIComponent(roomId)}/upgrade`;
    return (await ada.call<{ replacement_room: string }>("POST", path, { new_version: "10" })).replacement_room;
  };
  const invited = async (roomId: string): Promise<void> => {
    await ada.invite(roomId, kim);
    await until(reader.list("invitations").rows, (rows) => rows.some((row) => row.roomId === roomId));
  };
  await invited(first);
  await reader.acceptInvitation(first);
  const second = await upgrade(first);
  await invited(second);
  await reader.acceptInvitation(second);
  const third = await upgrade(second);
  await invited(third);
  await reader.declineInvitation(third);
  const { joined_rooms } = await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  expect(joined_rooms.sort()).toEqual([first, second].sort());
  expect(await invitedTo(kim)).toEqual([]);
});

test("whoever comes back to a channel is in it though the homeserver asks them to wait, and tells of their farewell meanwhile", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  await ada.join(space);
  // The role can only be given once the reader's own store knows that the person is in the space.
  // The right to kick them turns true at that point and serves as the signal.
  await vi.waitFor(async () => expect((await reader.personRights(space, ada.userId)).canKick).toBe(true));
  await reader.setPersonRole(space, ada.userId, "Admin");
  const channel = await reader.createChannel(space, "chess", "SpaceMembers");
  await ada.join(channel);
  const wait = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 1500 } };
  let joins = 0;
  // Every leave is delayed, while the first join gets a 429 with a wait of 1500 ms and later joins
  // pass. The old leave can thus reach the homeserver before the join is repeated, and the reader
  // still has to end up in the channel.
  proxy.intercept((_, path) => {
    if (path.endsWith("/leave")) return "Late";
    if (!path.includes("/join/")) return undefined;
    joins += 1;
    return joins === 1 ? wait : undefined;
  });
  reader.leaveSpace(space).catch(() => undefined);
  await vi.waitFor(() => expect(proxy.requests.some((request) => request.endsWith("/leave"))).toBe(true));
  await reader.joinSpaceRoom(channel, []);
  expect(await new Phone(kim).membership(channel, kim.userId)).toBe("join");
});

test("a deletion that the app's end broke off is not finished once somebody was let in again", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  await kim.invite(staff, ada);
  await ada.join(staff);
  // The reader's own leave is stopped, the step after the member was put out: inviting that person
  // again below works only if they are no longer in the channel. With somebody newly let in, the
  // next run has to drop the deletion, so the reader stays in 2 rooms and the invitation remains.
  const held = failFirst(proxy, new RegExp(`${staff}/leave`), "Held");
  reader.deleteChannel(staff).catch(() => undefined);
  await held;
  await reader.close();
  await kim.invite(staff, ada);
  await nextRun(run);
  expect(await joined(kim)).toBe(2);
  expect(await invitedTo(ada)).toEqual([staff]);
});

test("a space that was joined a moment ago is left whole, with a channel of which nobody has heard yet", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const owner = await syncedReader(ada);
  const space = await owner.createSpace("Club", "");
  const chess = await owner.createChannel(space, "chess", "SpaceMembers");
  reader.keepChannelsJoined();
  // The automatic join of the channel is delayed and still on its way when the space is left. The
  // pause after the leave lets it land, so a count of 0 means that this late join was undone or
  // left as well.
  const joining = failFirst(proxy, new RegExp(`/join/${chess}`), "Late");
  await reader.joinRoom(space);
  await joining;
  await reader.leaveSpace(space);
  await sleep(1500);
  await vi.waitFor(async () => expect(await joined(kim)).toBe(0));
});

test("a space is left whole though another device goes on joining its channels meanwhile", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const owner = await syncedReader(ada);
  const space = await owner.createSpace("Club", "");
  const chess = await owner.createChannel(space, "chess", "SpaceMembers");
  const boats = await owner.createChannel(space, "boats", "SpaceMembers");
  for (const roomId of [space, chess]) await kim.join(roomId);
  await until(treeOf(reader, space), (tree) => tree?.rooms.length === 1);
  // The first leave is slowed down so that another device can join a second channel in the middle
  // of the act. That channel was not among the joined ones when the leaving began, yet it has to
  // be left too.
  const leaving = failFirst(proxy, /leave/, "Late");
  const left = reader.leaveSpace(space);
  await leaving;
  await kim.join(boats);
  await left;
  expect(await joined(kim)).toBe(0);
  // Whoever comes back finds all of it again.
  reader.keepChannelsJoined();
  await reader.joinRoom(space);
  await until(treeOf(reader, space), (tree) => tree?.rooms.length === 2);
});

test("a channel that two people move in the same moment stands in one place", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const [one, other] = [await syncedReader(kim), await syncedReader(ada)];
  const space = await one.createSpace("Club", "");
  const places = [await one.createCategory(space, "Games"), await one.createCategory(space, "Evenings")];
  const chess = await one.createChannel(space, "chess", "SpaceMembers");
  for (const room of [space, ...places, chess]) {
    await ada.join(room);
    await one.setPersonRole(room, ada.userId, "Admin");
  }
  // The second reader has to know both categories and the channel before it can move anything.
  // Starting earlier would test a missing tree and not two competing moves.
  await until(treeOf(other, space), (tree) => tree?.categories.length === 2 && tree.rooms.length === 1);
  await Promise.all([one, other].map((reader, index) => reader.moveChannel(chess, space, places[index] ?? "")));
  // Two moves at once may leave the channel in both categories for a moment. The pause gives the
  // readers time to notice and settle it, so the check does not pass on a passing state. Which of
  // the two moves wins is left open; just one of the three places may list the channel.
  await sleep(3500);
  const listed = () => placesOf(kim, chess, [space, ...places]);
  await vi.waitFor(async () => expect((await listed()).filter(Boolean)).toHaveLength(1));
});

/** A space with a channel, and two categories to move it to. */
async function spaceWithCategories(reader: PlainReader) {
  const space = await reader.createSpace("Club", "");
  const [games, evenings] = [
    await reader.createCategory(space, "Games"),
    await reader.createCategory(space, "Evenings"),
  ];
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  // The reader is given back along with the ids, so the result can be passed on wherever the
  // space, one category and the channel are needed together, as for the request pattern.
  return { reader, space, games, evenings, chess };
}

test("a channel that is moved on while its first move has to wait stands in one place", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const club = await spaceWithCategories(reader);
  const { space, games, evenings, chess } = club;
  const failed = failFirst(proxy, inSpace(club), "Refused");
  const moved = reader.moveChannel(chess, space, games);
  await failed;
  // Both moves run together: the first still has to take the channel out of the space, while the
  // second already moves it from one category to the other. Each has to complete, and no entry may
  // be left behind in the space or in the first category.
  await Promise.all([moved, reader.moveChannel(chess, games, evenings)]);
  expect(await placesOf(kim, chess, [space, games, evenings])).toEqual([false, false, true]);
});

test("a channel that is moved on as the app ends comes to where it was moved last", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, reader } = run;
  const club = await spaceWithCategories(reader);
  const { space, games, evenings, chess } = club;
  const places = () => placesOf(kim, chess, [space, games, evenings]);
  const unanswered = failFirst(proxy, inSpace(club), "Unanswered");
  reader.moveChannel(chess, space, games).catch(() => undefined);
  await unanswered;
  reader.moveChannel(chess, space, evenings).catch(() => undefined);
  // The reader got no answer, but the places show that the write took effect, as the space no
  // longer lists the channel. The second move was asked for in the meantime and is still undone
  // here, so the next run has to bring it about.
  await vi.waitFor(async () => expect(await places()).toEqual([false, true, false]));
  await reader.close();
  await nextRun(run);
  expect(await places()).toEqual([false, false, true]);
});

test("a channel that the phone moves back while it has yet to leave its old place stays there", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const games = await reader.createCategory(space, "Games");
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  const leaving = inSpace({ reader, space, games, chess });
  const held = Promise.withResolvers<void>();
  // Each attempt to take the channel out of the space is answered with a wait of 2000 ms until the
  // interceptor is removed. The promise tells when the first attempt was made; resolving it again
  // later has no effect.
  proxy.intercept((method, path) => {
    if (!leaving.test(`${method} ${decodeURIComponent(path)}`)) return undefined;
    held.resolve();
    return { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 2000 } };
  });
  const moved = reader.moveChannel(chess, space, games);
  await held.promise;
  proxy.intercept(undefined);
  // Empties the entry in the category, as another device would that moves the channel back. If the
  // waiting step went on regardless, it would remove the entry in the space as well and the
  // channel would stand nowhere.
  await kim.putState(games, "m.space.child", chess, {});
  await moved;
  await vi.waitFor(async () => expect(await placesOf(kim, chess, [space, games])).toEqual([true, false]));
});

test("of what two moderators decide in the same moment both holds", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const [one, other] = [await syncedReader(kim), await syncedReader(ada)];
  const room = await one.createRoom("club", "");
  await kim.invite(room, ada);
  await ada.join(room);
  await one.setPersonRole(room, ada.userId, "Admin");
  // The second reader has to see their own new level in the power levels before they may change
  // them. Their change also builds on that content, so an older copy would test something else.
  await until(
    () => other.context.rooms.stateContent(other.context.rooms.ensure(room), "m.room.power_levels"),
    (levels) => JSON.stringify(levels).includes(ada.userId),
  );
  // Both settings live in the same state event, and a write replaces the whole of it. A reader
  // that wrote back an outdated copy would wipe out the other's change. The expected levels are 50
  // for the moderator's setting and 100 for the admin's.
  await Promise.all([
    one.setActionRole(room, "SendMessages", "Moderator"),
    other.setActionRole(room, "CreateInvite", "Admin"),
  ]);
  const path = `/rooms/${encodeURIComponent(room)}/state/m.room.power_levels/`;
  await vi.waitFor(async () =>
    expect(await kim.call("GET", path)).toMatchObject({ events: { "m.room.message": 50 }, invite: 100 }),
  );
});

test("a conversation that the app's end accepts without an answer stands among the conversations", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const roomId = await ada.createRoom({ invite: [kim], direct: true });
  await until(reader.list("invitations").names, (names) => names.length === 1);
  // The join reaches the homeserver without the reader hearing of it, and the sync can't tell them
  // either. Reconnecting puts an end to the sync that was already running, so the next one falls
  // under this rule.
  proxy.intercept((_, path) => (path.includes("/join/") ? "Lost" : path.endsWith("/sync") ? "Held" : undefined));
  proxy.disconnect();
  proxy.connect();
  reader.acceptInvitation(roomId).catch(() => undefined);
  await vi.waitFor(async () => expect(await joined(kim)).toBe(1));
  await reader.close();
  const next = await nextRun(run);
  // Being in the room is not enough. The next run also has to mark it as a direct conversation
  // with the person who invited, or the row would carry no partner.
  await until(next.list("directMessages").rows, (rows) => rows[0]?.partnerId === ada.userId);
});

test("a name for a space comes to all of its channels though the app ends meanwhile", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, reader } = run;
  const space = await reader.createSpace("Club", "");
  const chess = await reader.createChannel(space, "chess", "SpaceMembers");
  // Stops the name at the channel's own membership event. The new name then has to be read twice
  // after the restart, from the reader and from the homeserver, since the reader alone might show
  // a name that never went out.
  const held = failFirst(proxy, new RegExp(`PUT .*${chess}/state/m\\.room\\.member`), "Held");
  reader.setSpaceProfile(space, "Queen", { kind: "Keep" }).catch(() => undefined);
  await held;
  await reader.close();
  const next = await nextRun(run);
  expect(await next.readerName(chess)).toMatchObject({ name: "Queen" });
  expect(await kim.call("GET", `/rooms/${encodeURIComponent(chess)}/state/m.room.member/${kim.userId}`)).toMatchObject({
    displayname: "Queen",
  });
});

test("what follows from an answer to an invitation, or from one that is refused, is done though it fails at first", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  void failFirst(proxy, /\/leave$/, "Refused");
  // The invitation is rejected, so the room made for it has to be given up, and the first leave of
  // it is refused. That clean-up goes on in the background while the rest of the test sets up the
  // second case.
  await expect(reader.openDirectMessage("@eve:nowhere.test")).rejects.toMatchObject({ kind: "Forbidden" });
  const { space, staff } = await inviteToStaff(ada, reader);
  void failFirst(proxy, new RegExp(`/join/${space}`), "Refused");
  await reader.acceptInvitation(staff);
  await errandsDone(reader.context.own, 30_000);
  const { joined_rooms } = await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  // Comparing whole sets checks both halves at once. The space is there although its first join
  // was refused, and the room of the failed conversation is absent, so its leave was repeated.
  expect(new Set(joined_rooms)).toEqual(new Set([space, staff]));
});

test("what the reader leaves, declines or takes away is gone although the answer is lost", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const attic = await reader.createRoom("attic", "");
  const club = await ada.createRoom({ name: "club", invite: [kim] });
  await until(reader.list("invitations").names, (names) => names.length === 1);
  await reader.setRoomPinned(attic, true);
  await reader.muteUntil(attic);
  // The order matters: the pin and the mute are taken away while the reader is still in the room,
  // and leaving it comes last. Each act has to complete without an error although its first answer
  // is lost, because the thing to be removed is in fact gone.
  const acts = [
    [/DELETE .*\/tags\//, () => reader.setRoomPinned(attic, false)],
    [/DELETE .*\/pushrules\//, () => reader.unmute(attic)],
    [/\/leave$/, () => reader.declineInvitation(club)],
    [/\/leave$/, () => reader.leaveRoom(attic)],
  ] as const;
  for (const [request, act] of acts) {
    const lost = failFirst(proxy, request, "Lost");
    await act();
    await lost;
  }
  expect(await joined(kim)).toBe(0);
});

test("a channel whose place in its space was not written comes there by itself, also over a restart", async () => {
  const { proxy, kim, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  void failFirst(proxy, /PUT .*m\.space\.child/, "Refused");
  await reader.createChannel(space, "general", "SpaceMembers");
  // Read at once and without a wait. The channel has to stand in the tree as soon as its making
  // completes, even though the first write of its place was refused.
  expect(treeOf(reader, space)()?.rooms).toMatchObject([{ displayName: "general" }]);

  const held = failFirst(proxy, /PUT .*m\.space\.child/, "Held");
  reader.createChannel(space, "chess", "SpaceMembers").catch(() => undefined);
  await held;
  await reader.close();
  proxy.intercept(undefined);
  const again = plainReader(kim, reader.context.folder);
  await again.sync();
  await until(treeOf(again, space), (tree) => tree?.rooms.length === 2);
  // The space and the two channels make 3. A restart that made the second channel again, and did
  // not just write its missing place, would give 4.
  expect(await joined(kim)).toBe(3);
});

test("an invitation counts once it is out to the channel and to its space, and goes on over a restart", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  // A room id goes into the pattern as it is, apart from "$", which would otherwise mean the end
  // of the text. Only the invitation to the space is matched, so the one to the channel gets
  // through.
  const toSpace = new RegExp(`POST .*${space.replaceAll("$", "\\$")}/invite`);
  void failFirst(proxy, toSpace, "Refused");
  await reader.invite(staff, ada.userId);
  expect(await invitedTo(ada)).toEqual([space, staff].sort());

  const ben = await person("ben");
  const held = failFirst(proxy, toSpace, "Held");
  reader.invite(staff, ben.userId).catch(() => undefined);
  await held;
  await reader.close();
  proxy.intercept(undefined);
  const again = plainReader(kim, reader.context.folder);
  await again.sync();
  // The new reader is only synced and never asked to invite anybody, so the second invitation must
  // come from the errand that the closed reader left.
  await vi.waitFor(async () => expect(await invitedTo(ben)).toHaveLength(2));

  // Whoever has declined meanwhile is left in peace.
  const cleo = await person("cleo");
  const second = failFirst(proxy, toSpace, "Held");
  again.invite(staff, cleo.userId).catch(() => undefined);
  await second;
  await cleo.leave(staff);
  await again.close();
  proxy.intercept(undefined);
  const last = plainReader(kim, reader.context.folder);
  await last.sync();
  // Inviting one more person gives the leftover invitation its chance to go out before the check.
  // An empty list then means that it was dropped, because the person had declined the channel in
  // the meantime.
  await last.invite(staff, (await person("dora")).userId);
  expect(await invitedTo(cleo)).toEqual([]);
});

test("whoever was sent away while an invitation was broken off, or waited, is not let in by what is left of it", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  const kick = () => kim.call("POST", `/rooms/${encodeURIComponent(staff)}/kick`, { user_id: ada.userId });

  // By another device, or by somebody else.
  const body = { errcode: "M_LIMIT_EXCEEDED", error: "Too Many Requests", retry_after_ms: 3000 };
  const isToSpace = (path: string) => path.endsWith("/invite") && decodeURIComponent(path).includes(space);
  proxy.intercept((_, path) => (isToSpace(path) ? { status: 429, body } : undefined));
  const inviting = reader.invite(staff, ada.userId);
  await vi.waitFor(async () => expect(await invitedTo(ada)).toEqual([staff]));
  // The kick has to fall between the two invitations. The channel's has arrived, and the first
  // attempt at the space's has been turned away and waits 3000 ms. When its turn comes again, the
  // person has been sent away and it must not go out.
  await vi.waitFor(() => expect(proxy.requests.filter(isToSpace)).not.toEqual([]));
  proxy.intercept(undefined);
  await kick();
  await inviting;
  expect(await invitedTo(ada)).toEqual([]);

  // In the next run nobody knows whether it went out.
  const lost = failFirst(proxy, /POST .*\/invite/, "Lost");
  reader.invite(staff, ada.userId).catch(() => undefined);
  await lost;
  await reader.close();
  // The homeserver did get the invitation although its answer was lost, which this wait confirms.
  // The person is then sent away while no reader runs, and the next run must neither repeat the
  // invitation nor go on with the one to the space.
  await vi.waitFor(async () => expect(await invitedTo(ada)).toEqual([staff]));
  await kick();
  await nextRun(run);
  expect(await invitedTo(ada)).toEqual([]);
});

test("what a moderator has decided comes about although the app ends first, unless somebody has decided otherwise since", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const eve = await person("eve");
  const space = await reader.createSpace("Club", "");
  await Promise.all([ada, eve].map((guest) => guest.join(space)));
  await vi.waitFor(async () => expect((await reader.personRights(space, eve.userId)).canKick).toBe(true));
  const decision = /ban$|PUT .*(join_rules|power_levels)/;
  proxy.intercept((method, path) => (decision.test(`${method} ${path}`.replace(/\/$/, "")) ? "Held" : undefined));
  // Marks how many requests had been made so far, so that just those belonging to the decisions
  // are counted. Four are expected: two bans, the join rules and the power levels.
  const before = proxy.requests.length;
  const decisions = [
    ...[ada, eve].map((guest) => reader.ban(space, guest.userId)),
    reader.setRoomPrivate(space, true),
    reader.setActionRole(space, "CreateInvite", "Moderator"),
  ];
  for (const one of decisions) one.catch(() => undefined);
  const asked = () => proxy.requests.slice(before).filter((one) => decision.test(one.replace(/\/$/, "")));
  await vi.waitFor(() => expect(asked()).toHaveLength(4));
  await reader.close();
  // Neither ban has reached the homeserver yet. Kicking and inviting one of the two again is a
  // later decision about that person alone, so the next run gives up that ban and still carries
  // out the other one, along with the privacy and the permission.
  await kim.call("POST", `/rooms/${encodeURIComponent(space)}/kick`, { user_id: ada.userId });
  await kim.invite(space, ada);
  const next = await nextRun(run);
  expect((await next.bannedMembers(space)).map(({ person }) => person.userId)).toEqual([eve.userId]);
  expect(await next.roomPrivacy(space)).toMatchObject({ isPrivate: true });
  expect(await next.roomPermissions(space)).toContainEqual(
    expect.objectContaining({ action: "CreateInvite", needed: { role: "Moderator" } }),
  );
});

test("what the reader decides before a start has heard of their last decision counts", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const room = await reader.createRoom("attic", "");
  await kim.invite(room, ada);
  const unheard = failFirst(proxy, /\/sync$/, "Held");
  // The join brings the waiting sync an answer, and the sync after it is the one that is held.
  // From here on the reader can't hear that their own change of the ignored people was taken.
  await ada.join(room);
  await unheard;
  await reader.ignore(ada.userId);
  await reader.close();
  const next = plainReader(kim, reader.context.folder);
  const held = failFirst(proxy, /ignored_user_list/, "Held");
  // Asked before the new run has synced and cut off again before it is written. The third run
  // finds a newer wish than the stored state knows of, and the empty list shows that the last
  // decision counts.
  next.unignore(ada.userId).catch(() => undefined);
  await held;
  await next.close();
  await nextRun(run);
  expect(await new Phone(kim).data("m.ignored_user_list")).toEqual({ ignored_users: {} });
});

test("what the reader decides in place of something that the app's end left without an answer counts", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const room = await reader.createRoom("attic", "");
  const level = async () => (await new Phone(kim).state(room, "m.room.power_levels"))?.users;
  const isWrite = (method: string, path: string): boolean => method === "PUT" && path.includes("power_levels");
  // The sync is held, and the write of the power levels takes effect without an answer, as the
  // level of 50 that is then read from the homeserver shows. The reader closes without knowing
  // whether the role was given.
  proxy.intercept((method, path) =>
    path.endsWith("/sync") ? "Held" : isWrite(method, path) ? "Unanswered" : undefined,
  );
  reader.setPersonRole(room, ada.userId, "Moderator").catch(() => undefined);
  await vi.waitFor(async () => expect(await level()).toMatchObject({ [ada.userId]: 50 }));
  await reader.close();
  const next = plainReader(kim, reader.context.folder);
  // The second run decides the opposite while the first decision is still unsettled, and is closed
  // before its write gets through. The third run has to end at 0. Going on with the older errand
  // last would bring back the 50.
  const asked = next.setPersonRole(room, ada.userId, "Member");
  asked.catch(() => undefined);
  const held = failFirst(proxy, /PUT .*power_levels/, "Held");
  await held;
  await next.close();
  await nextRun(run);
  expect(await level()).toMatchObject({ [ada.userId]: 0 });
});

test("what the reader decides again after the next start counts, though others had undone it meanwhile", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  await ada.join(space);
  await vi.waitFor(async () => expect((await reader.personRights(space, ada.userId)).canBan).toBe(true));
  const held = failFirst(proxy, /ban$/, "Held");
  reader.ban(space, ada.userId).catch(() => undefined);
  await held;
  await reader.close();
  const phone = new Phone(kim);
  // Another device carries out the ban and lifts it again, which would be reason enough to drop
  // the ban left from the first run. The reader then asks for the same ban anew before syncing,
  // and this fresh wish must not be dropped along with the old one.
  for (const step of ["ban", "unban"] as const) await phone.moderate(step, space, ada.userId);
  const next = plainReader(kim, reader.context.folder);
  const banned = next.ban(space, ada.userId);
  await next.sync();
  await banned;
  expect(await phone.membership(space, ada.userId)).toBe("ban");
});

test("a ban that still waits stands among the others, is lifted by its command, and then doesn't come", async () => {
  // The account itself is made directly at the homeserver, and only the core logs in through the
  // proxy. Direct calls of the test are therefore never held back by the rule for bans.
  const [proxy, kim, ada] = [await openHomeserverProxy(inject("homeserver")), await person("kim"), await person("ada")];
  onTestFinished(() => proxy.close());
  const house = await kim.createRoom({ open: true });
  await ada.join(house);
  const folder = coreFolder();
  onTestFinished(folder.remove);
  const core = await (await folder.open()).loginWithPassword(proxy.address, kim.userName, kim.password);
  const box = (await followRoom(core, house)).timeline.composer();
  const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 3000 };
  proxy.intercept((_, path) => (path.endsWith("/ban") ? { status: 429, body } : undefined));
  // Also somebody who never came.
  const people = [ada.userId, "@stranger:talvero.test"];
  const bans = people.map((userId) => core.ban(house, userId, "too loud"));
  await vi.waitFor(() => expect(proxy.requests.some((one) => one.endsWith("/ban"))).toBe(true));
  const by = expect.objectContaining({ userId: kim.userId });
  expect(await core.bannedMembers(house)).toEqual(
    expect.arrayContaining(
      people.map((userId) => ({ person: expect.objectContaining({ userId }), by, reason: "too loud" })),
    ),
  );
  // The homeserver still has this person in the room, as no ban has got through. The command is
  // nevertheless refused because the waiting ban already counts for the reader, who sees them as
  // gone.
  expect(await box.send(`/kick ${ada.userId}`)).toMatchObject({ kind: "Refused", reason: "NotInRoom" });
  expect(await box.send(`/unban ${ada.userId}`)).toMatchObject({ kind: "Moderate", userId: ada.userId });
  proxy.intercept(undefined);
  // The bans complete too, although they were lifted while they waited. The membership of "join"
  // shows that no ban went out after the interceptor was removed, since even a ban that was lifted
  // later would have put the person out.
  await Promise.all([...bans, ...people.map((userId) => core.unban(house, userId))]);
  expect(await new Phone(kim).membership(house, ada.userId)).toBe("join");
  expect(await core.bannedMembers(house)).toEqual([]);
});

test("what the reader did right before counts as nobody else's decision, though the sync tells of it only later", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const phone = new Phone(kim);
  const space = await reader.createSpace("Club", "");
  await ada.join(space);
  await vi.waitFor(async () => expect((await reader.personRights(space, ada.userId)).canBan).toBe(true));
  const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 1500 };
  // The interceptor reads this variable anew for every request. Assigning another pattern changes
  // what is turned away without replacing the rule that holds the sync. The first pattern is one
  // that no path here contains.
  let limited = /nothing/;
  const holdSync = async (): Promise<void> => {
    proxy.intercept((_, path) =>
      path.endsWith("/sync") ? "Held" : limited.test(path) ? { status: 429, body } : undefined,
    );
    proxy.disconnect();
    proxy.connect();
    // Leaves time for the reader to reconnect and for its new sync to be caught, so that what
    // follows is certainly not told to it.
    await sleep(500);
  };
  const asked = () => proxy.requests.some((one) => limited.test(one));

  await holdSync();
  await reader.ban(space, ada.userId);
  limited = /\/unban$/;
  const unbanning = reader.unban(space, ada.userId);
  await vi.waitFor(() => expect(asked()).toBe(true));
  // The sync may now tell of the ban while its lifting still waits. To the reader this is late
  // news of their own deed. Taken for somebody else's newer decision, it would make the unban give
  // way and leave the person banned.
  proxy.intercept(undefined);
  await unbanning;
  expect(await phone.membership(space, ada.userId)).toBe("leave");

  limited = /nothing/;
  await holdSync();
  await reader.ignore("@loud:talvero.test");
  limited = /ignored_user_list$/;
  reader.ignore("@louder:talvero.test").catch(() => undefined);
  await sleep(1000);
  await reader.close();
  await nextRun(run);
  // The second change was stored before the sync had told of the first. Both names have to be in
  // the list, so the next run must add to what the homeserver has and not write a list with the
  // later name alone.
  expect(await phone.data("m.ignored_user_list")).toEqual({
    ignored_users: { "@loud:talvero.test": {}, "@louder:talvero.test": {} },
  });
});

test("a ban counts after a kick whose answer was lost, also where the sync tells of that only while the ban waits", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const phone = new Phone(kim);
  const space = await reader.createSpace("Club", "");
  await ada.join(space);
  await vi.waitFor(() => expect(reader.context.rooms.memberIn(space, ada.userId)?.membership).toBe("join"));
  const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 7000 };
  let isLost = true;
  proxy.intercept((_, path) => {
    if (path.endsWith("/sync")) return "Held";
    if (path.endsWith("/ban")) return { status: 429, body };
    // While this is set, any request besides the sync and the ban loses its answer. The kick
    // therefore takes effect and still fails for the reader. It is cleared before the ban, so that
    // other requests work again.
    return isLost ? "Lost" : undefined;
  });
  proxy.disconnect();
  proxy.connect();
  await expect(reader.kick(space, ada.userId)).rejects.toThrow();
  isLost = false;
  const banning = reader.ban(space, ada.userId);
  await vi.waitFor(() => expect(proxy.requests.some((one) => one.endsWith("/ban"))).toBe(true));
  proxy.intercept(undefined);
  proxy.disconnect();
  proxy.connect();
  // The ban is told to wait 7000 ms, and this pause ends before that. The sync can thus tell of
  // the reader's own kick while the ban is still waiting, and the ban must not take the kick for a
  // decision by somebody else.
  await sleep(5500);
  await phone.setData("m.direct", {});
  await banning;
  expect(await phone.membership(space, ada.userId)).toBe("ban");
});

test("a role in a new channel counts, though the channel has yet to take over those of its space", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  await reader.setPersonRole(space, ada.userId, "Moderator");
  // Delays the requests for power levels, so the channel may still be taking over the roles of its
  // space when the next role is given. There the person is a moderator, with 50; the 100 shows
  // that the later choice for the channel was not overwritten.
  proxy.intercept((_, path) => (path.endsWith("/m.room.power_levels/") ? "Late" : undefined));
  const channel = await reader.createChannel(space, "chess", "SpaceMembers");
  await reader.setPersonRole(channel, ada.userId, "Admin");
  expect((await new Phone(kim).state(channel, "m.room.power_levels"))?.users).toMatchObject({ [ada.userId]: 100 });
});

test("what waits for the network gives way to what was decided on another device meanwhile", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  // A second client with the same login, but at the homeserver's own address. The reader's account
  // goes through the proxy, which is about to be disconnected, and could not act as another device
  // then.
  const registration = { user_id: kim.userId, access_token: kim.accessToken, device_id: kim.deviceId };
  const phone = new Phone(new TestAccount(inject("homeserver"), kim.password, registration));
  const roomId = await reader.openDirectMessage(ada.userId);
  await reader.closeDirectMessage(roomId);
  await sleep(1000);
  proxy.disconnect();
  await reader.openDirectMessage(ada.userId);
  await sleep(7000);
  // The time is taken after the reader asked to open the conversation, so closing it is the later
  // decision. Once the network is back, the waiting change has to give way, and the data must be
  // exactly what the other device wrote.
  const closed = { until: Date.now() };
  await phone.setData(CLOSED_CONVERSATION, closed, roomId);
  proxy.connect();
  await errandsDone(reader.context.own, 60_000);
  expect(await phone.data(CLOSED_CONVERSATION, roomId)).toEqual(closed);
});

test("how somebody stands is asked once before a ban, however slow the homeserver is", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const roomId = await ada.createRoom({ direct: true, invite: [kim] });
  await reader.joinSpaceRoom(roomId, []);
  const isAbout = (request: string): boolean => /^GET .*m\.room\.member/.test(request);
  proxy.intercept((method, path) => (isAbout(`${method} ${path}`) ? "Late" : undefined));
  const before = proxy.requests.length;
  await reader.ban(roomId, "@loud:talvero.test");
  // Counts only the requests made since the ban was asked for. The answer is slow, and a second
  // request would mean that one part of the code did not wait for what another part had already
  // asked.
  expect(proxy.requests.slice(before).filter(isAbout)).toHaveLength(1);
});

test("nobody is asked for in a new conversation, though the sync tells of it late", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const syncs = () => proxy.requests.filter((one) => one.endsWith("/sync")).length;
  const before = syncs();
  proxy.intercept((_, path) => (path.endsWith("/sync") ? "Late" : undefined));
  // Any change of account data gives the running sync an answer, after which the reader starts the
  // next one. That one falls under the delay, so the new conversation is opened while the sync
  // lags behind.
  await new Phone(kim).setData("io.talvero.test", {});
  await vi.waitFor(() => expect(syncs()).toBeGreaterThan(before));
  await reader.openDirectMessage(ada.userId);
  expect(proxy.requests.filter((one) => /^GET .*m\.room\.member/.test(one))).toEqual([]);
});

test("a ban that the app's end held up goes before what its moderator does next", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  await ada.join(space);
  await vi.waitFor(async () => expect((await reader.personRights(space, ada.userId)).canBan).toBe(true));
  const held = failFirst(proxy, /ban$/, "Held");
  reader.ban(space, ada.userId).catch(() => undefined);
  await held;
  await reader.close();

  // The homeserver has no room for the next deed until it has the ban.
  const wait = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 2000 } };
  const asked = Promise.withResolvers<void>();
  let isBanned = false;
  // Once a ban has come by, the flag stays set and everything passes. Until then each write of the
  // power levels is told to wait 2000 ms. If the change held up the leftover ban, neither would
  // ever get on, so completion proves that the ban went first.
  proxy.intercept((method, path) => {
    isBanned ||= path.endsWith("/ban");
    if (isBanned || method !== "PUT" || !path.includes("power_levels")) return undefined;
    asked.resolve();
    return wait;
  });
  const next = plainReader(kim, reader.context.folder);
  const change = next.setActionRole(space, "KickMembers", "Admin");
  change.catch(() => undefined);
  await asked.promise;
  await next.sync();
  await vi.waitFor(() => expect(isBanned).toBe(true));
  await change;
});

test("a ban that waits gives way only to whoever may lift it", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const [otto, kicked, invited, helped, forgiven, back] = (await Promise.all(
    ["otto", "kicked", "invited", "helped", "forgiven", "back"].map(person),
  )) as [TestAccount, TestAccount, TestAccount, TestAccount, TestAccount, TestAccount];
  const house = await kim.createRoom({ open: true });
  await Promise.all([ada, otto, kicked, helped, forgiven, back].map((guest) => guest.join(house)));
  await kim.invite(house, invited);
  await vi.waitFor(async () => expect((await reader.personRights(house, otto.userId)).outranks).toBe(true));
  await reader.setPersonRole(house, otto.userId, "Moderator");
  // Ordinary members may invite from now on. This is needed for the guest who is invited again by
  // somebody without the right to lift a ban.
  await reader.setActionRole(house, "CreateInvite", "Member");
  const guests = [kicked, invited, helped, forgiven, back];
  await reader.context.loadMembers(house);
  const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 2000 };
  proxy.intercept((_, path) => (path.endsWith("/ban") ? { status: 429, body } : undefined));
  const bans = guests.map(({ userId }) => reader.ban(house, userId));
  await vi.waitFor(() => expect(proxy.requests.some((one) => one.endsWith("/ban"))).toBe(true));
  const moderator = new Phone(otto);
  // Five ways back are tried while the bans wait. Being kicked by a moderator, having an older
  // invitation, or being invited anew by an ordinary member does not lift a ban, so these three
  // end as "ban". A ban that a moderator lifts, or a moderator's kick followed by their
  // invitation, does, so the last two end as "join".
  await moderator.moderate("kick", house, kicked.userId);
  await helped.leave(house);
  await ada.invite(house, helped);
  for (const step of ["ban", "unban"] as const) await moderator.moderate(step, house, forgiven.userId);
  for (const step of ["kick", "invite"] as const) await moderator.moderate(step, house, back.userId);
  // Everybody is in the room when the bans go on, so membership alone can't tell the cases apart.
  // What decides is who let them in again and when.
  await Promise.all(guests.map((guest) => guest.join(house)));
  proxy.intercept(undefined);
  await Promise.all(bans);
  const memberships = await Promise.all(guests.map(({ userId }) => new Phone(kim).membership(house, userId)));
  expect(memberships).toEqual(["ban", "ban", "ban", "join", "join"]);
});

test("a ban that waited over the app's end gives way to whoever has let them in again, though a gap hides that", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const otto = await person("otto");
  const house = await kim.createRoom({ open: true });
  await Promise.all([ada, otto].map((guest) => guest.join(house)));
  await vi.waitFor(async () => expect((await reader.personRights(house, otto.userId)).outranks).toBe(true));
  await reader.setPersonRole(house, otto.userId, "Moderator");
  const held = failFirst(proxy, /POST .*\/ban/, "Held");
  reader.ban(house, ada.userId).catch(() => undefined);
  await held;
  await reader.close();
  for (const step of ["ban", "unban"] as const) await new Phone(otto).moderate(step, house, ada.userId);
  await ada.join(house);
  // Fills the room with so much talk that the next sync leaves a gap in its history. The ban and
  // its lifting lie in that gap, and the reader sees just a person who is in the room. The old ban
  // has to be dropped all the same.
  await kim.chatter(house, 100);
  await nextRun(run);
  expect(await new Phone(kim).membership(house, ada.userId)).toBe("join");
});

test("people are kicked and banned in the order in which their moderator asked for it", async () => {
  const { proxy, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const raiders = await Promise.all(["one", "two", "three", "four", "five", "six"].map(person));
  for (const raider of raiders) await raider.join(space);
  // The homeserver is made to accept one kick or ban per second and to answer the others with the
  // time that is left. The six are asked for 200 ms apart, so they pile up, and a later one could
  // overtake an earlier one whose wait ends at a bad moment.
  let freeAt = 0;
  proxy.intercept((method, path) => {
    if (method === "GET" || !/\/(kick|ban)$/.test(path)) return undefined;
    const waitMs = freeAt - Date.now();
    if (waitMs > 0) return { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: waitMs } };
    freeAt = Date.now() + 1000;
    return undefined;
  });
  const verdicts: Promise<void>[] = [];
  for (const [index, { userId }] of raiders.entries()) {
    verdicts.push(index % 2 === 0 ? reader.kick(space, userId) : reader.ban(space, userId));
    await sleep(200);
  }
  await Promise.all(verdicts);
  // The time that the homeserver gave the membership event says when the verdict took effect. An
  // unknown event gives 0 and would sort to the front, so a missing verdict for a later person
  // breaks the order as well.
  const toldAt = ({ userId }: TestAccount): number =>
    reader.context.rooms.memberIn(space, userId)?.event.origin_server_ts ?? 0;
  expect(raiders.toSorted((a, b) => toldAt(a) - toldAt(b))).toEqual(raiders);
});

test("a revocation waits for the invitation that is on its way", async () => {
  const { proxy, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  const late = failFirst(proxy, new RegExp(`POST .*${space}/invite`), "Late");
  reader.invite(staff, ada.userId).catch(() => undefined);
  await late;
  // Sent while the invitation to the space is still travelling. If the revocation overtook it,
  // there would be nothing to take back yet, and the invitation would arrive afterwards and stay.
  await reader.revokeInvitation(staff, ada.userId);
  // By now it has arrived in any case.
  await sleep(1500);
  expect(await invitedTo(ada)).toEqual([]);
});

test("an invitation that waits for the homeserver's leave is taken back at once", async () => {
  const { proxy, ada, reader } = await readerBehindProxy();
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  const isToSpace = (path: string) => path.endsWith("/invite") && decodeURIComponent(path).includes(space);
  const body = { errcode: "M_LIMIT_EXCEEDED", error: "Too Many Requests", retry_after_ms: 25_000 };
  proxy.intercept((_, path) => (isToSpace(path) ? { status: 429, body } : undefined));
  reader.invite(staff, ada.userId).catch(() => undefined);
  await vi.waitFor(() => expect(proxy.requests.filter(isToSpace)).not.toEqual([]));
  const began = performance.now();
  await reader.revokeInvitation(staff, ada.userId);
  // The invitation was told to wait 25 seconds. Ending in less than 10 shows that the revocation
  // does not sit out that wait but cancels what has not gone out.
  expect(performance.now() - began).toBeLessThan(10_000);
  expect(await invitedTo(ada)).toEqual([]);
});

test("what is left of a revocation puts out nobody who has joined or was invited again", async () => {
  const run = await readerBehindProxy();
  const { proxy, ada, reader } = run;
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  await reader.invite(staff, ada.userId);
  const ofStaff = new RegExp(`POST .*${staff}/kick`);
  proxy.intercept((method, path) =>
    ofStaff.test(`${method} ${decodeURIComponent(path)}`) ? { status: 502, body: "bad gateway" } : undefined,
  );
  reader.revokeInvitation(staff, ada.userId).catch(() => undefined);
  // The revocation worked in the space and is refused in the channel, where it remains to be
  // repeated. The new invitation then has to end that errand, or its next attempt would take away
  // the channel's invitation once more.
  await vi.waitFor(async () => expect(await invitedTo(ada)).toEqual([staff]));
  await reader.invite(staff, ada.userId);
  expect(await invitedTo(ada)).toEqual([space, staff].sort());

  const held = failFirst(proxy, /POST .*\/kick/, "Held");
  reader.revokeInvitation(staff, ada.userId).catch(() => undefined);
  await held;
  await reader.close();
  // Both invitations are accepted after the reader closed with its kick unsent. A kick also puts
  // out people who have joined, so the next run has to look at how the person stands before it
  // goes on.
  await Promise.all([ada.join(staff), ada.join(space)]);
  await nextRun(run);
  expect(await joined(ada)).toBe(2);
});

test("an invitation and its revocation count although their answers are lost, and go out once", async () => {
  const { proxy, ada, reader } = await readerBehindProxy();
  const room = await reader.createRoom("attic", "");
  for (const [request, invited] of [
    [/POST .*\/invite$/, [room]],
    [/POST .*\/kick$/, []],
  ] as const) {
    void failFirst(proxy, request, "Lost");
    if (invited.length > 0) await reader.invite(room, ada.userId);
    else await reader.revokeInvitation(room, ada.userId);
    expect(await invitedTo(ada)).toEqual(invited);
    // Losing the answer must not lead to a second request. The whole record can be searched, since
    // each of the two patterns belongs to one round only.
    expect(proxy.requests.filter((one) => request.test(one))).toHaveLength(1);
  }
  expect(await reader.invitedMembers(room)).toEqual([]);
});

test("a closed conversation that is opened stays open, though the homeserver fails at that first", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const roomId = await reader.openDirectMessage(ada.userId);
  const list = reader.list("conversations");
  await reader.closeDirectMessage(roomId);
  expect(list.names()).toEqual([]);
  const refused = failFirst(proxy, /PUT .*closed_conversation/, "Refused");
  // The same room is returned at once although the write that reopens it is refused the first
  // time. The data on the homeserver is compared after the errands are done, where empty content
  // stands for a conversation that is no longer closed.
  expect(await reader.openDirectMessage(ada.userId)).toBe(roomId);
  await refused;
  await errandsDone(reader.context.own, 30_000);
  expect(list.names()).toHaveLength(1);
  expect(await new Phone(kim).data("io.talvero.closed_conversation", roomId)).toEqual({});
});

test("a conversation opens although its invitation has to wait for minutes", async () => {
  const { proxy, ada, reader } = await readerBehindProxy();
  const body = { errcode: "M_LIMIT_EXCEEDED", error: "Too Many Requests", retry_after_ms: 300_000 };
  proxy.intercept((method, path) =>
    method === "PUT" && path.includes("/state/m.room.member/") ? { status: 429, body } : undefined,
  );
  // The invitation is put off by 300000 ms, which is 5 minutes, and the opening completes
  // regardless. Asking again while the invitation still waits has to lead to the same room.
  const roomId = await reader.openDirectMessage(ada.userId);
  expect(reader.list("directMessages").rows()).toMatchObject([{ roomId, partnerId: ada.userId }]);
  expect(await reader.openDirectMessage(ada.userId)).toBe(roomId);
});

test("whoever accepts the invitation to a channel comes to its space too", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const guest = await syncedReader(ada);
  const { space, staff } = await inviteToStaff(kim, guest);
  await guest.acceptInvitation(staff);
  expect(await guest.roomPlace(staff)).toMatchObject({ place: { spaceId: space } });
  expect(guest.list("invitations").names()).toEqual([]);
});

test("whoever accepts the invitation to a channel comes to its space too, though the app ends meanwhile", async () => {
  const run = await readerBehindProxy();
  const { proxy, ada, reader } = run;
  const { space, staff } = await inviteToStaff(ada, reader);
  // The join of the channel is stopped before it reaches the homeserver, so the next run has both
  // joins ahead of it. The place in the space and the empty list of invitations show that it
  // finished the whole answer.
  const held = failFirst(proxy, new RegExp(`/join/${staff}`), "Held");
  reader.acceptInvitation(staff).catch(() => undefined);
  await held;
  await reader.close();
  const next = await nextRun(run);
  expect(await next.roomPlace(staff)).toMatchObject({ place: { spaceId: space } });
  expect(next.list("invitations").names()).toEqual([]);
});

test("a conversation that the app's end broke off is not made again once it was left on another device", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const held = failFirst(proxy, /PUT .*m\.room\.member/, "Held");
  reader.openDirectMessage(ada.userId).catch(() => undefined);
  await held;
  await reader.close();
  const { joined_rooms } = await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  // At this point the reader is in a single room, the conversation whose invitation was held.
  // Leaving it on another device counts as giving it up, so the next run may neither make a new
  // room nor invite the person.
  await kim.leave(joined_rooms[0] ?? "");
  await nextRun(run);
  expect([await joined(kim), await invitedTo(ada)]).toEqual([0, []]);
});

test("what is left of a revocation or a new name gives way to what was done since on another device", async () => {
  const run = await readerBehindProxy();
  const { proxy, kim, ada, reader } = run;
  const space = await reader.createSpace("Club", "");
  await reader.invite(space, ada.userId);
  const nameIn = `/rooms/${encodeURIComponent(space)}/state/m.room.member/${kim.userId}`;
  // Everything that changes something is held, while reads and the sync go on. Both acts thus get
  // as far as their writes, a kick and a membership event, and the wait below closes the reader
  // only when both have been tried.
  proxy.intercept((method, path) => (method === "GET" || path.endsWith("/sync") ? undefined : "Held"));
  reader.revokeInvitation(space, ada.userId).catch(() => undefined);
  reader.setSpaceProfile(space, "Queen", { kind: "Keep" }).catch(() => undefined);
  await vi.waitFor(() => expect(proxy.requests.filter((one) => /PUT .*member|kick$/.test(one))).toHaveLength(2));
  await reader.close();
  proxy.intercept(undefined);
  await kim.call("POST", `/rooms/${encodeURIComponent(space)}/kick`, { user_id: ada.userId });
  await kim.invite(space, ada);
  await kim.call("PUT", nameIn, { membership: "join", displayname: "King" });
  await nextRun(run);
  expect(await invitedTo(ada)).toEqual([space]);
  expect(await kim.call("GET", nameIn)).toMatchObject({ displayname: "King" });
});

test("whoever is in a channel already can be invited to its space", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const reader = await syncedReader(kim);
  const space = await reader.createSpace("Club", "");
  const staff = await reader.createChannel(space, "staff", "Invited");
  await kim.invite(staff, ada);
  await ada.join(staff);
  await reader.invite(staff, ada.userId);
  // The channel is missing from the list because the person is in it already. The call must not
  // fail on that part and has to send the other invitation, the one to the space.
  expect(await invitedTo(ada)).toEqual([space]);
});

test("the link of a new space lets anybody in, and one to invited people lets in the group that it is sent to", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  const reader = await syncedReader(kim);
  const space = await reader.createSpace("Club", "");
  expect(await reader.roomPrivacy(space)).toMatchObject({ isPrivate: false, openTo: "Anyone", isListed: false });
  await ada.join(space);
  const { roomId: group } = await reader.createGroup([ada.userId, ben.userId], "");
  await reader.letIn(group, space);
  // While the space is open to anyone, its link suffices and nobody needs an invitation to it.
  // After it has been made private, letting the group into a channel for space members has to
  // invite to the space the one person who is not in it yet.
  expect(await invitedTo(ben)).toEqual([group]);
  await reader.setRoomPrivate(space, true);
  await reader.letIn(group, await reader.createChannel(space, "general", "SpaceMembers"));
  expect([await invitedTo(ada), await invitedTo(ben)]).toEqual([[group], [group, space].sort()]);
});

test.each(["its channel", "its space"])(
  "an invitation that is revoked in %s lets nobody in anywhere",
  async (where) => {
    const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
    const reader = await syncedReader(kim);
    const space = await reader.createSpace("Club", "");
    await reader.setRoomPrivate(space, true);
    const general = await reader.createChannel(space, "general", "SpaceMembers");
    const staff = await reader.createChannel(space, "staff", "Invited");
    await reader.invite(general, ada.userId);
    await reader.invite(staff, ada.userId);
    expect(await invitedTo(ada)).toHaveLength(3);
    // The one that was added later goes alone.
    await reader.revokeInvitation(staff, ada.userId);
    // Three invitations were open: to the space and to both channels. Revoking the private
    // channel's takes away that one only, because the space's invitation came with the other
    // channel and is still needed for it.
    expect(await invitedTo(ada)).toEqual([space, general].sort());
    await reader.invite(staff, ada.userId);
    // A device that signed in since knows few of the members.
    const identifier = { type: "m.id.user", user: kim.userId };
    const { password } = kim;
    const device = await kim.call<Registration>("POST", "/login", { type: "m.login.password", identifier, password });
    // The new login gives a second reader that took no part in the inviting. It has to work out
    // from the homeserver which invitations belong together and take them all back, whether it
    // starts from the space or from the channel.
    const other = await syncedReader(new TestAccount(kim.homeserver, password, device));
    await other.revokeInvitation(where === "its space" ? space : general, ada.userId);
    expect(await invitedTo(ada)).toEqual([]);
    await expect(ada.join(space)).rejects.toThrow("403");
    expect(await reader.invitedMembers(space)).toEqual([]);

    // Whoever is in the space loses the one invitation alone.
    await reader.invite(staff, ada.userId);
    await ada.join(space);
    await until(
      () => reader.context.rooms.memberIds(reader.context.rooms.ensure(space), "join"),
      (ids) => ids.length === 2,
    );
    await reader.invite(general, ada.userId);
    await reader.revokeInvitation(staff, ada.userId);
    // The person has joined the space by now, so there is no invitation to the space to take back.
    // Revoking the one channel leaves the other channel's invitation alone, and nobody is put out
    // of the space.
    expect(await invitedTo(ada)).toEqual([general]);
  },
);

test("those with whom a conversation begins lead it together, and nobody who is added later", async () => {
  const [kim, ada, ben, cleo] = await Promise.all([person("kim"), person("ada"), person("ben"), person("cleo")]);
  const reader = await syncedReader(kim);
  const { roomId } = await reader.createGroup([ada.userId, ben.userId], "Trip");
  await reader.addToGroup(roomId, [cleo.userId]);
  // The roles are not necessarily set when the group is returned, so the test waits for the
  // background work. The person who was added afterwards has to stay an ordinary member.
  await errandsDone(reader.context.own, 10_000);
  const roles = [kim, ada, ben, cleo].map(async ({ userId }) => (await reader.personPermissions(roomId, userId)).role);
  expect(await Promise.all(roles)).toEqual(["Admin", "Admin", "Admin", "Member"].map((role) => ({ role })));
});

test("whoever can't be invited any more is found by no search, and an invitation to a group says what it is", async () => {
  const [kim, ada, ben] = await Promise.all([person("kim"), person("ada"), person("ben")]);
  const [reader, guest] = [await syncedReader(kim), await syncedReader(ada)];
  const { roomId: group } = await reader.createGroup([ada.userId, ben.userId], "");
  await until(guest.list("invitations").rows, (rows) => rows.length === 1);
  expect(guest.list("invitations").rows()).toMatchObject([
    { displayName: expect.stringMatching(/ and others$/), isDm: true, isGroupDm: true },
  ]);
  expect(await reader.searchPeople(ada.userId)).toHaveLength(1);
  // The same search finds the person without a room and nobody when it is made for the group,
  // since they are already invited there.
  expect(await reader.searchPeople(ada.userId, group)).toEqual([]);
});

test("a private channel of a category that the reader is not in stands in its space once they accept it", async () => {
  const [kim, ada] = await Promise.all([person("kim"), person("ada")]);
  const [owner, guest] = [await syncedReader(kim), await syncedReader(ada)];
  const space = await owner.createSpace("Club", "");
  const staff = await owner.createChannel(space, "staff", "Invited", await owner.createCategory(space, "Office"));
  await guest.joinRoom(space);
  await kim.invite(staff, ada);
  await until(guest.list("invitations").names, (names) => names.includes("staff"));
  await guest.acceptInvitation(staff);
  // The guest never joined the category, yet the place names it. The channel therefore has to be
  // found below a category that the guest is not in, and must not land outside the space.
  expect(await guest.roomPlace(staff)).toMatchObject({ place: { spaceId: space, categoryName: "Office" } });
});

test("a name whose answer is lost counts as saved, and an address of a room for the invited says what it leads to", async () => {
  const { proxy, kim, ada, reader } = await readerBehindProxy();
  const room = await reader.createRoom("attic", "");
  void failFirst(proxy, /PUT .*m\.room\.name/, "Lost");
  await reader.updateRoomSettings(room, { name: "cellar", picture: { kind: "Keep" } });
  expect(await reader.roomSettings(room)).toMatchObject({ name: "cellar" });
  const alias = `#cellar-of-${kim.userName}:talvero.test`;
  await kim.call("PUT", `/directory/room/${encodeURIComponent(alias)}`, { room_id: room });
  const guest = await syncedReader(ada);
  // The two addresses must fail differently: one leads to a room that is closed to this guest, the
  // other to nothing at all.
  await expect(guest.previewRoom(alias)).rejects.toMatchObject({ kind: "Forbidden" });
  await expect(guest.previewRoom("#nothing:talvero.test")).rejects.toMatchObject({ kind: "NotFound" });
});

test("a save of which a part is refused tells so once all of it is decided", async () => {
  const { proxy, reader } = await readerBehindProxy();
  const room = await reader.createRoom("attic", "");
  // The name is refused right away while the upload of the picture is slow. An error passed on at
  // once would reach the caller before the picture is set. The save has to wait for both parts,
  // and the picture is there when it rejects.
  proxy.intercept((_, path) => {
    if (path.includes("m.room.name")) return { status: 403, body: { errcode: "M_FORBIDDEN", error: "not yours" } };
    return path.includes("/upload") ? "Late" : undefined;
  });
  const bytes = await colourPicture(64, 64, "#287");
  const picture = { kind: "Set", bytes, mimeType: "image/png" } as const;
  await expect(reader.updateRoomSettings(room, { name: "cellar", picture })).rejects.toThrow("not yours");
  expect((await reader.roomSettings(room)).avatarUrl).toBeDefined();
});
