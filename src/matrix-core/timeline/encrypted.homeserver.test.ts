/*
 * Runs whole sessions of two or three accounts against a homeserver and checks who can read what
 * in encrypted rooms. A test creates its room through the plain account calls, signs the devices
 * in, and then writes in one session's timeline and waits for rows in another's. Where timing or
 * an outage matters, the writer alone goes through a proxy, so that its requests can be counted,
 * refused or held while the reader and the account calls still reach the homeserver directly. The
 * order of signing in, inviting and sending is what most tests are about, so steps must not be
 * swapped.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom, followRows } from "../../testing/open-messages.ts";

let kim: TestAccount;
let ada: TestAccount;
/**
 * Filled by `signIn` and emptied after each test. `splice(0)` takes all folders out before they
 * are removed, so that none is left for the next test.
 */
const folders: CoreFolder[] = [];

beforeEach(async () => {
  [kim, ada] = await Promise.all([newAccount(inject("homeserver"), "kim"), newAccount(inject("homeserver"), "ada")]);
});
afterEach(async () => {
  for (const folder of folders.splice(0)) await folder.remove();
});

/** Signs in, so that others can write to the new device. Who reads first signs in before who writes, and is known to them. */
async function signIn(account: TestAccount, folder = coreFolder(), homeserver = account.homeserver) {
  // A test that restarts an app passes the same folder again; it is listed once, so that it is
  // removed once.
  if (!folders.includes(folder)) folders.push(folder);
  const app = await folder.open();
  // A folder that holds a session goes on as the same device with its keys. A folder without one
  // logs in and thereby becomes a new device, which is how the tests give ada a second one.
  const session =
    (await app.restore()) ?? (await app.loginWithPassword(homeserver, account.userName, account.password));
  await account.untilReachable();
  return { app, session, folder };
}

const BAD_GATEWAY = { status: 502, body: "<h1>Bad Gateway</h1>" };
/**
 * The Matrix answer for too many requests: the client is to try again after `ms` milliseconds.
 * Small values make it ask often, large ones stretch a step.
 */
const busyFor = (ms: number) => ({ status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: ms } });

test("edits, answers, threads, reactions and polls keep their meaning in an encrypted room, after a restart too", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(roomId);
  const theirs = await signIn(ada);
  const mine = await signIn(kim);
  const [from, to] = await Promise.all([followRoom(mine.session, roomId), followRoom(theirs.session, roomId)]);
  const box = from.timeline.composer();

  await box.send("frist");
  await box.send("root");
  // A thread is opened below by the event id of "root", which exists only once the homeserver has
  // taken the message. That ada reads it shows as much.
  await to.reach((rows) => rows.some((row) => row.body === "root"));
  await box.edit(from.find("frist").itemId, "first");
  await box.send("answer", { itemId: from.find("first").itemId, mentionsAuthor: false });
  const thread = followRows(await mine.session.openThread(roomId, from.find("root").eventId ?? ""));
  await thread.timeline.composer().send("in the thread");
  await to.reach((rows) => rows.some((row) => row.thread) && rows.some((row) => row.reply));
  await to.timeline.composer().react(to.find("root").itemId, "🌱");
  await from.timeline.startPoll("Tea?", ["yes", "no"], false, 60_000);
  await to.reach((rows) => rows.some((row) => row.poll));
  const poll = to.rows().find((row) => row.poll);
  await to.timeline.voteInPoll(poll?.itemId ?? "", [poll?.poll?.answers[0]?.id ?? ""]);
  // The vote has to be in kim's timeline before kim ends the poll, or the end could be sent
  // without it and the winner below would be missing.
  await from.reach((rows) => rows.some((row) => row.poll?.totalVotes === 1));
  await from.timeline.endPoll(from.rows().find((row) => row.poll)?.itemId ?? "");
  await to.reach((rows) => rows.some((row) => row.poll?.hasEnded));

  // Boils each message row down to body, edited or not, the text it answers, its thread's latest
  // reply, and the numbers of reactions and of poll end lines. Rows of other kinds vanish through
  // the empty array. Ids and times are left out, so one expectation serves before and after the
  // restart.
  const state = (rows: typeof to) =>
    rows
      .rows()
      .flatMap((row) =>
        row.kind === "Message"
          ? [
              [
                row.body,
                row.isEdited,
                row.reply?.firstLine[0]?.text,
                row.thread?.latest?.preview,
                row.reactions.length,
                row.pollEndLines.length,
              ],
            ]
          : [],
      );
  // Four rows for five messages sent: "in the thread" has no row of its own and shows as the
  // preview of "root". The edit likewise changes the first row and adds none.
  const expected = [
    ["first", true, undefined, undefined, 0, 0],
    ["root", false, undefined, "in the thread", 1, 0],
    ["answer", false, "first", undefined, 0, 0],
    ["Tea?", false, undefined, undefined, 0, 1],
  ];
  expect(state(to)).toEqual(expected);
  // One vote in all, for "yes", makes 1 of 1 and so 100 percent.
  expect(to.rows().at(-1)).toMatchObject({
    poll: {
      answers: [
        { text: "yes", votes: 1, percent: 100, isChosen: true, isWinner: true },
        { text: "no", votes: 0 },
      ],
    },
    pollEndLines: [{ question: "Tea?", winners: ["yes"], winnerPercent: 100 }],
  });
  await theirs.app.close();
  // The same folder makes ada the same device again. What she sees now has to come from what was
  // stored, with its relations intact.
  const again = await signIn(ada, theirs.folder);
  expect(state(await followRoom(again.session, roomId))).toEqual(expected);
});

test("somebody who joins late sees why older messages are closed to them", async () => {
  const roomId = await kim.createRoom({ encrypted: true });
  const mine = await signIn(kim);
  const from = await followRoom(mine.session, roomId);
  await from.timeline.composer().send("before ada");
  // The message must have left before ada is invited. Were it still a local echo, it might be
  // encrypted after the invitation and be readable to her.
  await from.reach((rows) => rows.at(-1)?.isLocalEcho === false && rows.at(-1)?.kind === "Message");
  await kim.invite(roomId, ada);
  await ada.join(roomId);
  const to = await followRoom((await signIn(ada)).session, roomId);
  // The loop has no body: it loads page after page until the call gives true.
  while (!(await to.timeline.paginateBackwards(50)));
  expect(to.rows().find((row) => row.kind === "UnableToDecrypt")?.undecryptable).toBe("SentBeforeJoining");
  // Kim's device hears of ada's new one by then: what it writes before that stays closed to her.
  await ada.say(roomId, "here");
  await from.reach((rows) => rows.at(-1)?.body === "here");
  await from.timeline.composer().send("for ada");
  await to.reach((rows) => rows.at(-1)?.body === "for ada");
});

test("nothing goes out in the clear once a room was encrypted, whatever became of its settings", async () => {
  const redacted = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(redacted);
  const state = await kim.call<{ type: string; event_id: string }[]>("GET", `/rooms/${redacted}/state`);
  const settings = state.find(({ type }) => type === "m.room.encryption")?.event_id ?? "";
  // Redacting the state event empties its content, so the room's current settings name no
  // algorithm any more. A client that went by these alone would take the room for a plain one.
  await kim.call("PUT", `/rooms/${redacted}/redact/${encodeURIComponent(settings)}/1`, {});
  const unknown = await kim.createRoom();
  // The other way to lose usable settings: they are there, but name an algorithm that the client
  // does not know. It can neither encrypt here nor may it send plainly.
  await kim.putState(unknown, "m.room.encryption", "", { algorithm: "m.of.the.future" });

  const theirs = await signIn(ada);
  const mine = await signIn(kim);
  const [from, to] = await Promise.all([followRoom(mine.session, redacted), followRoom(theirs.session, redacted)]);
  await from.timeline.composer().send("for ada alone");
  await to.reach((rows) => rows.at(-1)?.body === "for ada alone");
  const locked = await followRoom(mine.session, unknown);
  await locked.timeline.composer().send("for nobody");
  await locked.reach((rows) => rows.at(-1)?.sendFailure !== undefined);
  // The message has to fail with a kind of its own, not with one that tells of a network or
  // homeserver failure.
  expect(locked.rows().at(-1)?.sendFailure?.kind, "no fault of the homeserver's").toBe("NotEncrypted");

  for (const roomId of [redacted, unknown]) {
    // Asks the homeserver itself, since the timelines show decrypted text. An encrypted message
    // lies there as `m.room.encrypted`; an `m.room.message` would have gone out in the clear.
    const { chunk } = await kim.call<{ chunk: { type: string }[] }>("GET", `/rooms/${roomId}/messages?dir=b&limit=50`);
    expect(chunk.map(({ type }) => type)).not.toContain("m.room.message");
  }
});

test("a homeserver that has forgotten where a device stood tells it everything anew, and nothing is missed", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(roomId);
  const proxy = await openHomeserverProxy(inject("homeserver"));
  // Kim alone goes through the proxy, so that only this device's sync is refused later.
  const mine = await signIn(kim, coreFolder(), proxy.address);
  const theirs = await signIn(ada);
  const [from, to] = await Promise.all([followRoom(theirs.session, roomId), followRoom(mine.session, roomId)]);
  const say = (text: string) => from.timeline.composer().send(text);
  await say("before");
  await to.reach((rows) => rows.at(-1)?.body === "before");
  await mine.app.close();

  // Sent while kim's app is closed, so both the message and its key have to reach the device after
  // the position was refused.
  await say("meanwhile");
  // Counts the refusals left: the first sync after the restart gets the 400 and brings this to 0,
  // after which each request passes.
  let forgotten = 1;
  proxy.intercept((_, path) => {
    if (!path.endsWith("/sync") || forgotten === 0) return undefined;
    forgotten -= 1;
    return { status: 400, body: { errcode: "M_INVALID_PARAM", error: "unknown position" } };
  });
  const again = await followRoom((await signIn(kim, mine.folder)).session, roomId);
  await again.timeline.composer().send("here again");
  await again.reach((rows) => rows.at(-1)?.isLocalEcho === false && rows.at(-1)?.body === "here again");
  // The exact list also shows that being told everything anew doubles no message and keeps the
  // order.
  expect(again.texts()).toEqual(["before", "meanwhile", "here again"]);
  await from.reach((rows) => rows.at(-1)?.body === "here again");
  await proxy.close();
});

test("a device that becomes known while a room's first message is being encrypted can read it", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(roomId);
  const proxy = await openHomeserverProxy(inject("homeserver"));
  // Ada needs one device from the start: keys are claimed for devices, and that claim is what
  // holds the encryption up.
  await signIn(ada);
  const from = await followRoom((await signIn(kim, coreFolder(), proxy.address)).session, roomId);
  // Each claim is put off by 1.5 seconds, which keeps the first message in the midst of its
  // encryption until the interception is lifted.
  proxy.intercept((_, path) => (path.endsWith("/keys/claim") ? busyFor(1500) : undefined));
  // Counts the requests so far at the moment of the call and resolves once there is one more. A
  // request made before the call does not count.
  const nextRequest = async (path: string) => {
    const count = () => proxy.requests.filter((request) => request.endsWith(path)).length;
    const before = count();
    await expect.poll(count).toBeGreaterThan(before);
  };
  await from.timeline.composer().send("first");
  await nextRequest("/keys/claim");
  // Begun before ada signs in and awaited after it. Were it called afterwards, a query sent during
  // the sign-in would already be in the count and the test would wait for another.
  const learnt = nextRequest("/keys/query");
  const later = await signIn(ada);
  await learnt;
  // One more claim after the query shows that the message is still not encrypted while the new
  // device is already known. Only then may claims succeed.
  await nextRequest("/keys/claim");
  proxy.intercept(undefined);
  const to = await followRoom(later.session, roomId);
  await to.reach((rows) => rows.at(-1)?.body === "first");
  await proxy.close();
});

test("a device that signs in between two messages reads the second", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(roomId);
  const first = await followRoom((await signIn(ada)).session, roomId);
  const from = await followRoom((await signIn(kim)).session, roomId);
  // Two messages go out before the second device exists, so the encryption is already under way
  // with the first device when the second comes.
  for (const text of ["one", "two"]) await from.timeline.composer().send(text);
  await first.reach(() => first.texts().includes("two"));
  const later = await signIn(ada);
  // Ada has two devices signed in by now, hence the 2.
  await ada.untilReachable(2);
  await from.timeline.composer().send("three");
  const to = await followRoom(later.session, roomId);
  await to.reach(() => to.texts().includes("three"));
  // "two" was encrypted before this device was there, so it has no key for it. The line after
  // checks that the older device still reads on.
  expect(to.texts()).not.toContain("two");
  await first.reach(() => first.texts().includes("three"));
});

test("who is only invited reads later what was written since they signed in on another device", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await signIn(ada);
  const from = await followRoom((await signIn(kim)).session, roomId);
  const say = async (text: string) => {
    await from.timeline.composer().send(text);
    // Waits until the homeserver has taken the message, so that the next step surely comes after
    // it and not during its sending.
    await from.reach((rows) => rows.at(-1)?.body === text && !rows.at(-1)?.isLocalEcho);
  };
  await say("before");
  const later = await signIn(ada);
  await ada.untilReachable(2);
  await say("since");
  // Ada joins only after "since" was sent. That she can read it means it was encrypted for her
  // devices while she was merely invited.
  await ada.join(roomId);
  const to = await followRoom(later.session, roomId);
  await to.reach(() => to.texts().includes("since"));
});

test("the devices of somebody who is only invited are asked for as a message to them is begun", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  const proxy = await openHomeserverProxy(inject("homeserver"));
  await signIn(ada);
  const from = await followRoom((await signIn(kim, coreFolder(), proxy.address)).session, roomId);
  const say = async (text: string) => {
    await from.timeline.composer().send(text);
    await from.reach((rows) => rows.at(-1)?.body === text && !rows.at(-1)?.isLocalEcho);
  };
  // Gets the questions of a first message out of the way, so that the count taken next is a steady
  // one.
  await say("are you there?");
  const questions = () => proxy.requests.filter((request) => request.endsWith("/keys/query")).length;
  const before = questions();
  // Typing alone has to cause a new question, before there is any message to send.
  await from.timeline.composer().typing(true);
  await expect.poll(questions).toBeGreaterThan(before);
  const asked = questions();
  await say("I am");
  // Sending asks nothing more: the message uses what was learnt while typing. Equality, not an
  // upper bound, is what proves that.
  expect(questions()).toBe(asked);
  await proxy.close();
});

// Three outages that fail differently: no connection, an error as answer, and no answer at all.
// The message has to end up as failed in each of them.
test.each<[outage: string, begin: (proxy: HomeserverProxy) => void]>([
  ["there is no network", (proxy) => proxy.disconnect()],
  ["the homeserver fails", (proxy) => proxy.intercept(() => BAD_GATEWAY)],
  ["the homeserver swallows all", (proxy) => proxy.intercept(() => "Held")],
])("who joins while %s reads what was written meanwhile", async (_, begin) => {
  const roomId = await kim.createRoom({ encrypted: true });
  const proxy = await openHomeserverProxy(inject("homeserver"));
  // Ada's device exists before the outage, but she is no member yet, so kim's app has no reason to
  // encrypt for it.
  const theirs = await signIn(ada);
  const from = await followRoom((await signIn(kim, coreFolder(), proxy.address)).session, roomId);
  await from.timeline.composer().send("in the station");
  await from.reach((rows) => rows.at(-1)?.body === "in the station" && !rows.at(-1)?.isLocalEcho);
  begin(proxy);
  await from.timeline.composer().send("on the train");
  // Goes straight to the homeserver and not through the proxy, so ada gets in while kim's own app
  // hears nothing of it.
  await kim.invite(roomId, ada);
  await ada.join(roomId);
  await from.reach((rows) => rows.at(-1)?.sendFailure !== undefined);
  // The message would be through before the sync has told of anybody.
  const begun = performance.now();
  // Also replaces the outage's own interception. For 3 seconds sync alone fails while sending
  // works, so the retried message can't rely on the sync to learn that ada has joined.
  proxy.intercept((_, path) => (path.endsWith("/sync") && performance.now() - begun < 3000 ? BAD_GATEWAY : undefined));
  proxy.connect();
  await from.timeline.composer().retry(from.find("on the train").itemId);
  const to = await followRoom(theirs.session, roomId);
  await to.reach(() => to.texts().includes("on the train"));
  await proxy.close();
});

test("a message waits for the homeserver to say on which devices it is read", async () => {
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
  await ada.join(roomId);
  const proxy = await openHomeserverProxy(inject("homeserver"));
  const to = await followRoom((await signIn(ada)).session, roomId);
  const from = await followRoom((await signIn(kim, coreFolder(), proxy.address)).session, roomId);
  // The answer comes, but each time it is a request to wait 100 ms, so the devices stay unknown
  // for as long as this stands.
  proxy.intercept((_, path) => (path.endsWith("/keys/query") ? busyFor(100) : undefined));
  await from.timeline.composer().send("first");
  // So long the encryption itself waits at most before it goes on without them.
  await sleep(7000);
  proxy.intercept(undefined);
  // Had the message gone out without ada's device, she would hold no key and this body would never
  // appear.
  await to.reach((rows) => rows.at(-1)?.body === "first");
  await proxy.close();
});

test("one message waits for devices that the homeserver does not tell of, and not each", async () => {
  // Ben never signs in, so there is a member for whom no device can be found.
  const ben = await newAccount(inject("homeserver"), "ben");
  const roomId = await kim.createRoom({ encrypted: true, invite: [ada, ben] });
  await ada.join(roomId);
  const proxy = await openHomeserverProxy(inject("homeserver"));
  const to = await followRoom((await signIn(ada)).session, roomId);
  const mine = await signIn(kim, coreFolder(), proxy.address);
  const from = await followRoom(mine.session, roomId);
  await from.timeline.composer().send("hello");
  await to.reach((rows) => rows.at(-1)?.body === "hello");
  const questions = () => proxy.requests.filter((request) => request.endsWith("/keys/query")).length;
  const before = questions();
  // From here on no question about devices is answered at all, unlike the refusals further down.
  proxy.intercept((_, path) => (path.endsWith("/keys/query") ? "Held" : undefined));
  for (const text of ["one", "two", "three", "four"]) await from.timeline.composer().send(text);
  await to.reach((rows) => rows.at(-1)?.body === "four");
  // Only the first one has waited for an answer. A sync may ask by itself.
  expect(questions() - before).toBeLessThan(3);
  await mine.app.close();

  // Ada's second device appears while kim's app is closed, so the restarted app has something to
  // ask about.
  await signIn(ada);
  await ada.untilReachable(2);
  proxy.intercept((_, path) => (path.endsWith("/keys/query") ? busyFor(50) : undefined));
  const again = await followRoom((await signIn(kim, mine.folder)).session, roomId);
  await again.timeline.composer().send("for the devices that are known");
  // `to` is ada's first device, known since "hello". The interception is still in place, so the
  // message has to go out without an answer about the others.
  await to.reach((rows) => rows.at(-1)?.body === "for the devices that are known");
  await proxy.close();
});
