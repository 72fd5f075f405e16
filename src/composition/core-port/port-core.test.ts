/*
 * Runs the page's core against a scripted core host, both ends taken from `pairedCore`, and checks
 * what passes between them: requests, streams, listings, settings and the closing of the app. A
 * test tells `pair.host` what to answer, feed or refuse and uses `pair.core` as the page would.
 * Messages arrive later, so the tests wait with `vi.waitFor` or on the host's own promises before
 * they check. The region of a language tag is tested directly, without the pair.
 */
import { expect, test, vi } from "vitest";
import { ChannelDeletionError } from "../../common/core/channel-deletion-error.ts";
import { pairedCore } from "../../testing/paired-core.ts";
import { conversation, person, room, space } from "../../testing/records.ts";
import { gardenTree } from "../../testing/stories.ts";
import { gifRegionOf } from "./gif-region.ts";

const pair = pairedCore();

const [general, random] = [room("General"), room("Random")];

test("calls keep their own answers, and work apart from the core", async () => {
  // Two holds are set before the calls, one for each `personCard` request in the order sent, so
  // the test can choose when each is answered.
  const [first, second] = [pair.host.holds("personCard"), pair.host.holds("personCard")];
  // Taken off the core on purpose: the calls must work without it as their `this`.
  const { personCard, kick } = pair.core;
  const [ada, eve] = [personCard("@ada:home"), personCard("@eve:home", general.roomId)];
  const card = { ...person("Ada"), verification: "Verified", isReader: false } as const;
  expect((await first).args).toEqual(["@ada:home"]);
  // The later request is settled first, so an answer matched by order of arrival instead of by id
  // would reach the wrong caller.
  (await second).refuse("NotFound", "who?");
  (await first).answer({ ...card, avatarUrl: undefined as unknown as string });
  await expect(eve).rejects.toMatchObject({ name: "CoreError", kind: "NotFound", message: "who?" });
  // `toEqual` treats an undefined field as a missing one, so the names are compared to prove that
  // `avatarUrl` is really gone.
  expect(Object.keys(await ada)).toEqual(Object.keys(card));
  pair.host.answers("kick", undefined);
  await kick(general.roomId, "@eve:home");
  expect(pair.host.sent("kick")).toEqual([[general.roomId, "@eve:home"]]);
});

test("records come as the page reads them, however deep they lie", async () => {
  const invited = conversation(person("Ada"), { inviter: "Ada", avatarUrl: undefined as unknown as string });
  pair.host.starts("rail", {
    spaces: [space("Home")],
    directMessages: [{ room: invited }],
    rooms: { roomCount: 1, hasUnread: false, unreadMentions: 0 },
  });
  pair.core.rail.subscribe(() => {});
  await vi.waitFor(() => expect(pair.core.rail.snapshot()).toBeDefined());
  const shown = pair.core.rail.snapshot()?.directMessages[0]?.room;
  expect(shown).toMatchObject({ inviterName: "Ada", partnerId: "@ada:talvero.test" });
  // `toMatchObject` lets extra fields pass, so the absence of the old name and of the empty field
  // is checked by key.
  expect(Object.keys(shown ?? {})).not.toContain("inviter");
  expect(Object.keys(shown ?? {})).not.toContain("avatarUrl");

  pair.host.answers("rememberedPlaces", { shown: { kind: "Home" }, spaceRooms: { "!s": "!a" } });
  expect(await pair.core.rememberedPlaces()).toEqual({ shown: { kind: "Home" }, spaceRooms: new Map([["!s", "!a"]]) });
  pair.host.answers("roomPlace", undefined);
  expect(await pair.core.roomPlace("!a")).toBeUndefined();
});

test("any number of readers make one subscription, which ends with the last", async () => {
  pair.host.starts("roomsByName", [{ kind: "Reset", values: [general, random] }]);
  const changed = vi.fn();
  const removers = Array.from({ length: 50 }, () => pair.core.roomsByName.subscribe(changed));
  // One batch told to 50 readers makes 50 calls.
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(50));
  expect(pair.host.follows("roomsByName")).toHaveLength(1);
  expect(pair.core.roomsByName.snapshot().map(({ displayName }) => displayName)).toEqual(["General", "Random"]);

  // A batch that doesn't fit is logged, the rows stay, and the following goes on.
  pair.host.feeds("roomsByName", [{ kind: "Remove", index: 2 }]);
  // The rows stand at 0 and 1, so the removal at index 2 fits none of them and changes nothing.
  // This batch then takes General from the front and leaves Random.
  pair.host.feeds("roomsByName", [{ kind: "PopFront" }]);
  await vi.waitFor(() => expect(pair.core.roomsByName.snapshot()).toEqual([random]));
  expect(pair.logged).toMatchObject([
    { message: "an item of the core could not be taken", fields: { stream: "roomsByName" } },
  ]);

  for (const remove of removers) remove();
  await vi.waitFor(() => expect(pair.host.follows("roomsByName")).toHaveLength(0));
  expect(pair.core.roomsByName.snapshot()).toEqual([]);
});

test("a store of an id is the same at every ask; a session that ends with an error is logged once", async () => {
  expect(pair.core.spaceTree("!s")).toBe(pair.core.spaceTree("!s"));
  expect(pair.core.roomPins("!a")).not.toBe(pair.core.roomPins("!b"));
  pair.core.roomPins("!a").subscribe(() => {});
  // The host must have seen the subscription before it can end it.
  await pair.host.followed("roomPins");
  pair.host.ends("roomPins", { kind: "Failed", message: "no session is signed in" });
  await vi.waitFor(() => expect(pair.logged).toHaveLength(1));
  expect(pair.logged[0]).toMatchObject({ message: "a stream of the session ended", fields: { stream: "roomPins" } });
});

test("a space's tree is there again for whoever comes back to it, but for nobody else", async () => {
  const signIn = async (userId: string): Promise<void> => {
    pair.host.starts("account", { kind: "SignedIn", userId, sync: "Running" });
    await vi.waitFor(() => expect(pair.core.account.snapshot()).toMatchObject({ userId }));
  };
  // `signIn` waits for the account's snapshot to change, so the account keeps a reader throughout
  // the test.
  pair.core.account.subscribe(() => {});
  await signIn("@ada:home");
  pair.host.starts("spaceTree", gardenTree);
  const tree = pair.core.spaceTree("!s");
  const leave = tree.subscribe(() => {});
  await vi.waitFor(() => expect(tree.snapshot()?.space).toEqual(gardenTree.space));
  leave();
  // Nobody is subscribed at this point, so the tree shown is the one kept from the earlier visit.
  // Another user's sign-in must clear it.
  expect(pair.core.spaceTree("!s").snapshot()?.space).toEqual(gardenTree.space);
  await signIn("@eve:home");
  expect(pair.core.spaceTree("!s").snapshot()).toBeUndefined();
});

test("the live timeline is followed with an absent event, and its end is told once, unless it was cancelled", async () => {
  const follower = { rows: vi.fn(), ended: vi.fn() };
  const received = vi.spyOn(pair.host, "receive");
  const cancel = pair.core.followTimeline({ roomId: "!a" }, follower);
  const cancelEnded = pair.core.followTimeline({ roomId: "!b" }, follower, "$event");
  // Messages of a port keep their order, so once the second timeline is followed the first one is
  // too.
  await pair.host.followed("timeline", { roomId: "!b" });
  expect(pair.host.follows("timeline")).toEqual([
    [{ roomId: "!a" }, undefined],
    [{ roomId: "!b" }, "$event"],
  ]);
  cancel();
  // The first call already removed the id, so this one must send nothing.
  cancel();
  await vi.waitFor(() => expect(pair.host.follows("timeline")).toHaveLength(1));
  pair.host.ends("timeline", { kind: "Failed", message: "gone" });
  // Both timelines share this follower, so a single call also shows that the cancelled one told no
  // end.
  await vi.waitFor(() => expect(follower.ended).toHaveBeenCalledTimes(1));
  expect(follower.ended.mock.calls[0]?.[0]).toMatchObject({ name: "CoreError", message: "gone" });
  cancelEnded();
  // A round trip: a cancel posted by the line before would reach the host ahead of this request,
  // so the count below is final. Whether the request succeeds doesn't matter.
  await pair.core.rememberedPlaces().catch(() => {});
  expect(received.mock.calls.filter(([{ type }]) => type === "cancel")).toHaveLength(1);
});

test("a setting is read when somebody wants it, and set by its name", async () => {
  const width = pair.core.setting("channelListWidth");
  // Without a subscriber nothing has been read yet.
  expect(width.snapshot()).toBeUndefined();
  pair.host.keeps("channelListWidth", 240).answers("setSetting", undefined);
  width.subscribe(() => {});
  await vi.waitFor(() => expect(width.snapshot()).toBe(240));
  await pair.core.setSetting("channelListWidth", 300);
  expect(width.snapshot()).toBe(300);
  expect(pair.host.sent("setSetting")).toEqual([["channelListWidth", 300]]);
});

test("a closed or replaced listing refuses without a request", async () => {
  pair.host.answers("openRoomFiles", undefined).answers("closeRoomFiles", undefined);
  const [first, second] = [pair.core.openRoomFiles("!a"), pair.core.openRoomFiles("!b")];
  // Opening the listing of "!b" replaced this one, so it refuses although its own opening was
  // answered.
  await expect(first.loadMore()).rejects.toThrow("the file listing is closed or replaced");
  first.close();
  second.close();
  second.close();
  await pair.host.asked("closeRoomFiles");
  // "!a" has no `closeRoomFiles` because its handle was replaced before it was closed, and "!b"
  // has one in spite of two closes.
  expect(pair.host.requests.map(({ method, args }) => [method, ...args])).toEqual([
    ["openRoomFiles", "!a"],
    ["openRoomFiles", "!b"],
    ["closeRoomFiles", "!b"],
  ]);

  pair.host.refuses("openRoomFiles", "NotFound");
  const failed = pair.core.openRoomFiles("!c");
  // Both calls wait on the same failed opening, so the second meets `NotFound` just as the first
  // does.
  for (let call = 0; call < 2; call += 1) await expect(failed.loadMore()).rejects.toMatchObject({ kind: "NotFound" });
});

test("a thread list tells its end once, whoever ended it", async () => {
  const [older, newer] = [
    { threads: vi.fn(), ended: vi.fn() },
    { threads: vi.fn(), ended: vi.fn() },
  ];
  const first = pair.core.openThreadList("!a", older);
  const second = pair.core.openThreadList("!b", newer);
  await expect(first.loadMore()).rejects.toThrow("the thread list is closed or replaced");
  await pair.host.followed("threadList", "!b");
  // The replaced list refuses calls, but its subscription still runs, so the host's end must reach
  // the older follower.
  pair.host.ends("threadList", undefined, "!a");
  await vi.waitFor(() => expect(older.ended).toHaveBeenCalledTimes(1));
  first.close();
  second.close();
  second.close();
  // The older follower heard the host's end and nothing more from `close`; the newer heard its
  // first `close` only. Neither end carries an error.
  expect([older.ended.mock.calls, newer.ended.mock.calls]).toEqual([[[undefined]], [[undefined]]]);
});

// The step's name runs to the first ": " after the prefix, so "Space: it is: busy" gives the step
// "Space" and keeps "it is: busy" whole. Without a colon the message is empty. A name in the wrong
// case, or a message without the prefix, leaves the failure as it came, with no step.
test.each([
  ["DeleteChannelFailed: Space: it is: busy", "Space", "it is: busy"],
  ["DeleteChannelFailed: Leave", "Leave", ""],
  ["DeleteChannelFailed: leave: no", undefined, "DeleteChannelFailed: leave: no"],
  ["Space: no", undefined, "Space: no"],
])("the refused deletion %s", async (refusal, step, message) => {
  pair.host.refuses("deleteChannel", "Forbidden", refusal);
  const error = await pair.core.deleteChannel("!a").catch((failure: unknown) => failure);
  expect(error).toMatchObject({ kind: "Forbidden", message });
  expect(error instanceof ChannelDeletionError ? error.step : undefined).toBe(step);
});

// Only the two pieces after the language are looked at, and the first of two letters wins.
// "zh-Hant-TW" passes over "Hant" and gives "TW", while the "SI" of "sl-Latn-rozaj-SI" comes too
// late. Digits don't count, and the case stays as written.
test.each([
  ["en-US", "US"],
  ["en_gb", "gb"],
  ["zh-Hant-TW", "TW"],
  ["de", ""],
  ["es-419", ""],
  ["sl-Latn-rozaj-SI", ""],
])("the region of %s", (tag, region) => {
  expect(gifRegionOf(tag)).toBe(region);
});

test("the closing app gets the settings' writes before the word that they are finished", async () => {
  const finished = vi.spyOn(pair.host, "receive");
  const write = pair.host.holds("setSetting", "searchScope");
  void pair.core.setSetting("searchScope", "Place");
  await write;
  pair.host.finishWrites();
  const isFinished = (): boolean => finished.mock.calls.some(([message]) => message.type === "writesFinished");
  // This round trip gives a word sent too early the time to arrive, so the check below can't pass
  // merely because the message was still on its way.
  await pair.core.rememberedPlaces().catch(() => {});
  expect(isFinished()).toBe(false);
  // Answering the held write is the one thing that may let the word go out.
  (await write).answer(undefined);
  await vi.waitFor(() => expect(isFinished()).toBe(true));
});
