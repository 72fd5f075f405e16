/*
 * Drives whole app cores, each in a folder of its own, against a real homeserver, and follows what
 * their sessions tell of recovery, key backup, verification by emoji, identity resets and
 * unreadable messages. A test signs in devices of one or two accounts and waits for a told state
 * before it takes the next step, because the sessions learn of each other through the homeserver.
 * Where answers have to fail, get lost or come late, a proxy stands between one device and the
 * homeserver. A second run of an app opens the same folder again and restores its session.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import type { ComparedEmoji, IncomingRequest } from "../../shared/core-port/encryption.ts";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { rowsIn } from "../../testing/batch-rows.ts";
import { type CoreFolder, coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreSession, CoreVerification } from "../interface.ts";

/**
 * A new account for each test, so that no identity, backup or recovery key is left over from the
 * one before.
 */
let ada: TestAccount;
const folders: CoreFolder[] = [];

beforeEach(async () => {
  ada = await newAccount(inject("homeserver"), "ada");
});
afterEach(async () => {
  // splice empties the shared list while handing the folders over, so none is removed twice.
  await Promise.all(folders.splice(0).map((folder) => folder.remove()));
});

/** A device of somebody's, with what its page would follow. */
async function device(person: TestAccount, homeserver = inject("homeserver")) {
  const folder = coreFolder();
  folders.push(folder);
  const app = await folder.open();
  const session = await app.loginWithPassword(homeserver, person.userName, person.password);
  return { folder, app, ...watch(session) };
}

/**
 * Keeps the latest value of each kind in one object that the followers overwrite. A value that was
 * soon replaced is gone from it, which is why the recovery steps are also collected in order.
 */
function watch(session: CoreSession) {
  const last: { status?: string; step?: object; notice?: object; incoming?: IncomingRequest } = {};
  const steps: object[] = [];
  session.followRecovery((status) => {
    last.status = status;
  });
  session.followRecoveryStep((step) => {
    last.step = step;
    steps.push(step);
  });
  session.followNotice((notice) => {
    last.notice = notice;
  });
  session.followIncoming((incoming) => {
    last.incoming = incoming;
  });
  return {
    session,
    last,
    steps,
    /** The request to verify that has come, or that comes next. */
    request: async () =>
      (await until(
        () => last.incoming,
        (found) => found !== undefined,
      )) as IncomingRequest,
    // Looks at the present status alone, so it is met at once where that status already stands.
    reach: (status: string) =>
      until(
        () => last.status,
        (found) => found === status,
      ),
  };
}

/**
 * Collects the stages from this call on. The emoji are kept apart, since the list of stages holds
 * nothing but their kinds.
 */
function follow(verification: CoreVerification) {
  const stages: string[] = [];
  let emojis: readonly ComparedEmoji[] | undefined;
  verification.followStages((stage) => {
    stages.push(stage.kind);
    if (stage.kind === "Comparing") emojis = stage.emojis;
  });
  return {
    stages,
    emojis: () => emojis,
    // A stage that has passed counts too: after Comparing and Cancelled, reach("Comparing") is
    // still met.
    reach: (kind: string) =>
      until(
        () => stages,
        () => stages.includes(kind),
      ),
  };
}

/** Both compare the emoji and say that they match. */
async function compare(one: CoreVerification, other: CoreVerification): Promise<string[][]> {
  const [a, b] = [follow(one), follow(other)];
  // Neither side may confirm before both show their emoji, or there would be nothing to compare on
  // one of them.
  await Promise.all([a.reach("Comparing"), b.reach("Comparing")]);
  expect(a.emojis()).toHaveLength(7);
  expect(b.emojis()).toEqual(a.emojis());
  await Promise.all([one.confirm(), other.confirm()]);
  // Waits for any end, good or bad, so that a failed verification shows up in the returned stages
  // instead of as a timeout. Callers check for "Done" themselves.
  await Promise.all([until(() => a.stages.at(-1), ended), until(() => b.stages.at(-1), ended)]);
  return [a.stages, b.stages];
}
/**
 * Before the first stage is told, undefined is taken as "Ready" and so as not ended. Every kind
 * outside these four is an end, such as Done, Cancelled or Failed.
 */
const ended = (stage: string | undefined): boolean =>
  !["Requested", "Ready", "Comparing", "Confirmed"].includes(stage ?? "Ready");

test("a reader without another device is asked for their recovery key alone", async () => {
  const before = await device(ada);
  await until(
    () => before.last.step,
    (step) => JSON.stringify(step) === '{"kind":"SetUp"}',
  );
  await before.session.setUpRecovery();
  // Signing out leaves the account with its recovery but without a device that could answer a
  // request to verify.
  await before.app.signOut(before.session);
  const only = await device(ada);
  await only.reach("Incomplete");
  expect(only.last.notice).toEqual({ recovery: "EnterKey" });
  expect(await failureKind(only.session.requestVerification())).toBe("NoOtherDevice");
});

// Follows one account over three devices: the first sets recovery up, the second joins by the
// recovery key, and the third by emoji. The third then resets the identity, which throws the first
// back until it gets the new key.
test("sets recovery up, recovers on a new device, verifies another by emoji and resets the identity", async () => {
  const first = await device(ada);
  await until(
    () => first.last.step,
    (step) => JSON.stringify(step) === '{"kind":"SetUp"}',
  );
  const key = await first.session.setUpRecovery();
  await first.reach("Enabled");
  expect(first.last.step).toEqual({ kind: "Passed" });
  expect(first.last.notice).toEqual({});

  const second = await device(ada);
  await second.reach("Incomplete");
  expect(second.last.notice).toEqual({ verification: { kind: "Unverified" }, recovery: "EnterKey" });
  // The account has a backup that this device cannot open yet, so it has to recover and may not
  // begin another.
  expect(await failureKind(second.session.setUpRecovery())).toBe("BackupExists");
  expect(await failureKind(second.session.recover("EsTc 1234"))).toBe("WrongRecoveryKey");
  // Each replace changes the first plain space that is left, so the first three gaps become a
  // no-break space, a line break and a tab. A key pasted with such gaps has to be accepted.
  await second.session.recover(key.replace(" ", "\u00a0").replace(" ", "\n").replace(" ", "\t"));
  await second.reach("Enabled");
  expect(second.last.notice).toEqual({});

  // Only the third device goes through the proxy, whose list of requests later shows that it
  // fetched the key backup.
  const network = await openHomeserverProxy(inject("homeserver"));
  const third = await device(ada, network.address);
  await third.reach("Incomplete");
  const asked = await third.session.requestVerification();
  // The first request is still open, and a device has one verification of its own at a time.
  expect(await failureKind(third.session.requestVerification())).toBe("Busy");
  const { flowId, isOwnDevice } = await first.request();
  expect(isOwnDevice).toBe(true);
  const stages = await compare(asked, await first.session.acceptRequest(flowId));
  expect(stages.map((list) => list.at(-1))).toEqual(["Done", "Done"]);
  await third.reach("Enabled");
  // All of the history, and not only what is opened while there is a network.
  await until(
    () => network.requests,
    (requests) => requests.includes("GET /_matrix/client/v3/room_keys/keys"),
  );
  // The first device was verified by setting up, the second by the recovery key and the third by
  // emoji.
  expect((await third.session.devices()).filter((own) => own.isVerified)).toHaveLength(3);

  const reset = await third.session.resetIdentity();
  expect(reset.confirmation()).toEqual({ kind: "Password" });
  // A wrong password must change nothing, as the first device's status shows, and must leave the
  // same reset usable for the right password below.
  expect(await failureKind(reset.finish("wrong"))).toBe("WrongPassword");
  expect(first.last.status).toBe("Enabled");
  const newKey = await reset.finish(ada.password);
  expect(newKey).not.toBe(key);
  // The device that did the reset goes on with the new identity, while the first one still holds
  // the old secrets and needs the new key.
  await third.reach("Enabled");
  await first.reach("Incomplete");
  await first.session.recover(newKey);
  await first.reach("Enabled");
  await network.close();
});

/**
 * Judges the newest row alone, and an empty conversation is not withheld.
 */
const isWithheld = (rows: readonly MessageItem[]): boolean => rows.at(-1)?.undecryptable === "WithheldForUnverified";

// The old device stays signed in while another resets the identity, so it has a backup key that
// fits no longer. Verifying by emoji has to replace it, without a recovery key being entered.
test("a device that holds an older backup's key gets the new one once it is verified by emoji", async () => {
  const old = await device(ada);
  await until(
    () => old.last.step,
    (step) => JSON.stringify(step) === '{"kind":"SetUp"}',
  );
  await old.session.setUpRecovery();
  await old.reach("Enabled");
  const reset = await device(ada);
  await reset.reach("Incomplete");
  await (await reset.session.resetIdentity()).finish(ada.password);
  // Each of the two keys would open a part.
  expect(await failureKind(old.session.changeRecoveryKey())).toBe("BackupExists");
  // The reset has to have reached both sides before the old device asks, or it would still take
  // itself for verified.
  await Promise.all([reset.reach("Enabled"), old.reach("Incomplete")]);
  const asked = await old.session.requestVerification();
  const taken = await reset.session.acceptRequest((await reset.request()).flowId);
  await compare(asked, taken);
  await old.reach("Enabled");
});

/** Ada verifies Ben in a new conversation. Gives a device of each, their recovery keys and the conversation. */
async function verifiedPeople() {
  const ben = await newAccount(inject("homeserver"), "ben");
  const [one, other] = [await device(ada), await device(ben)];
  await Promise.all([one.reach("Disabled"), other.reach("Disabled")]);
  // The reader's own device is looked at first: Ada has to set up recovery before the answer turns
  // to what Ben lacks, which is an identity of his own.
  expect(await failureKind(one.session.verifyPerson(ben.userId))).toBe("DeviceUnverified");
  const key = await one.session.setUpRecovery();
  expect(await failureKind(one.session.verifyPerson(ben.userId))).toBe("NoIdentity");
  const bensKey = await other.session.setUpRecovery();

  // Not awaited yet, because Ben first has to find the invitation to the conversation and accept
  // it.
  const asking = one.session.verifyPerson(ben.userId);
  let roomId = "";
  other.session.followRoomList("invitations", (changes) => {
    // A change without rows keeps the id that was found before, so the wait below cannot lose it
    // again.
    roomId = rowsIn(changes)[0]?.roomId ?? roomId;
  });
  await until(
    () => roomId,
    (room) => room !== "",
  );
  await other.session.acceptInvitation(roomId);
  const asked = await asking;
  const request = await other.request();
  expect(request).toMatchObject({ userId: ada.userId, isOwnDevice: false });
  const stages = await compare(asked, await other.session.acceptRequest(request.flowId));
  expect(stages.map((list) => list.at(-1))).toEqual(["Done", "Done"]);
  return { ben, one, other, key, bensKey, roomId };
}

test("verifies a person in their conversation, and keeps back what they write under another identity", async () => {
  const { ben, one, other, key, roomId } = await verifiedPeople();
  // Another device of the reader's shows it too, before anything is written there.
  const second = await device(ada);
  await second.reach("Incomplete");
  await second.session.recover(key);
  await expect.poll(() => second.session.personCard(ben.userId)).toMatchObject({ verification: "Verified" });

  const [reader, writer] = [await followRoom(one.session, roomId), await followRoom(other.session, roomId)];
  await writer.timeline.composer().send("it is me");
  await reader.reach(() => reader.texts().includes("it is me"));
  // The exact comparison shows that, system rows aside, the verification held in this conversation
  // leaves no rows of its own.
  expect(reader.outline().filter((row) => row !== "System")).toEqual(["TimelineStart", "DateDivider", "it is me"]);
  const newKey = await (await other.session.resetIdentity()).finish(ben.password);
  // Ada's device hears of the reset some time after it is done. Before that her message would
  // still go out under the old trust.
  while ((await one.session.personCard(ben.userId)).verification !== "Changed") await sleep(100);
  // Whoever resets their own identity has nobody verified any more, and still reads everybody.
  expect((await other.session.personCard(ada.userId)).verification).toBe("NotVerified");
  await reader.timeline.composer().send("are you still there?");
  // A verified person whose identity changed gets nothing until the reader decides, so the message
  // stays with a failure instead of being sent.
  await reader.reach((rows) => rows.at(-1)?.sendFailure?.kind === "TheirIdentityChanged");
  const later = await device(ben);
  await later.reach("Incomplete");
  // Recovering signs Ben's later device with his new identity. What it writes is therefore kept
  // back for the changed identity, and not for an unsigned device.
  await later.session.recover(newKey);
  await (await followRoom(later.session, roomId)).timeline.composer().send("it is still me");
  await reader.reach((rows) => rows.some((row) => row.undecryptable === "SenderIdentityReset"));
  // Withdrawing the verification settles both directions: Ben's withheld message becomes readable,
  // and Ada's waiting one goes out without being sent again.
  await one.session.withdrawVerification(ben.userId);
  await reader.reach(() => reader.texts().includes("it is still me"));
  expect(reader.texts()).toContain("it is me");
  await writer.reach(() => writer.texts().includes("are you still there?"));
});

// Both runs take the same steps. With a restart, the reader's app is closed while the devices get
// signed, so it has to find out after opening that kept back messages can now be read.
test.each([false, true])(
  "devices of a verified person, and of the reader, read once they are signed (restart: %s)",
  async (restarts) => {
    const { ben, one, other, key, bensKey, roomId } = await verifiedPeople();
    const writer = await followRoom(other.session, roomId);
    let reader = await followRoom(one.session, roomId);
    await reader.timeline.composer().send("first");
    await writer.reach(() => writer.texts().includes("first"));
    const [bens, own] = [await device(ben), await device(ada)];
    await Promise.all([bens.reach("Incomplete"), own.reach("Incomplete")]);
    // "unsigned" is Ben's new device and "second" is Ada's. Neither has been signed by its owner's
    // identity yet.
    const [unsigned, second] = [await followRoom(bens.session, roomId), await followRoom(own.session, roomId)];

    await reader.timeline.composer().send("second");
    await writer.reach(() => writer.texts().includes("second"));
    // Both devices receive the message and are told that its key was withheld from them for being
    // unverified.
    await Promise.all([unsigned, second].map((room) => room.reach(isWithheld)));
    await unsigned.timeline.composer().send("who am I?");
    // What Ben's unsigned device writes is kept back from Ada, while her own unsigned device is
    // still read, as the next message shows.
    await reader.reach((rows) => rows.at(-1)?.undecryptable === "InsecureDevice");
    await second.timeline.composer().send("I see no name");
    await reader.reach(() => reader.texts().includes("I see no name"));

    if (restarts) await one.app.close();
    // The recovery keys let each new device be signed by its owner's identity, which is the change
    // that the reader has to notice.
    await Promise.all([bens.session.recover(bensKey), own.session.recover(key)]);
    await Promise.all([bens.reach("Enabled"), own.reach("Enabled")]);
    if (restarts) reader = await followRoom((await (await one.folder.open()).restore()) as CoreSession, roomId);
    // This message came before Ben's device was signed. It has to open by itself, since nobody
    // sends it again.
    await reader.reach(() => reader.texts().includes("who am I?"));
    // Sent after the signing, so all three other devices get its key directly.
    await reader.timeline.composer().send("third");
    await Promise.all([writer, unsigned, second].map((room) => room.reach(() => room.texts().includes("third"))));
    // From the key backup.
    await second.reach(() => second.texts().includes("second"));
  },
);

test("what nobody signed whom the reader trusts gets no keys, also once the homeserver tells of another identity of theirs", async () => {
  const { ben, one, other, bensKey, roomId } = await verifiedPeople();
  const [reader, writer] = [await followRoom(one.session, roomId), await followRoom(other.session, roomId)];
  const [bens, own] = [await device(ben), await device(ada)];
  await Promise.all([bens.reach("Incomplete"), own.reach("Incomplete")]);
  // One of Ada's devices takes a new identity while the other stays with the old one, which Ben
  // has verified. Each of the two now belongs to an identity that the other side has reason to
  // doubt.
  await (await own.session.resetIdentity()).finish(ada.password);
  await one.reach("Incomplete");
  await reader.timeline.composer().send("between us");
  // Ben has the key, and has yet to decide about Ada's new identity.
  await writer.reach((rows) => rows.at(-1)?.undecryptable === "SenderIdentityReset");
  const [unsigned, claimed] = [await followRoom(bens.session, roomId), await followRoom(own.session, roomId)];
  // Ben's device is signed by nobody, and Ada's is signed by an identity that the sending device
  // does not hold. Both are refused the key.
  await Promise.all([unsigned, claimed].map((room) => room.reach(isWithheld)));
  await unsigned.timeline.composer().send("who am I?");
  await reader.reach((rows) => rows.at(-1)?.undecryptable === "InsecureDevice");
  // Nobody is left who could read it.
  await other.app.signOut(other.session);
  await reader.timeline.composer().send("only for you");
  // With Ben's signed device gone, just the unsigned one is left, and the message fails instead of
  // going out unreadable.
  await reader.reach((rows) => rows.at(-1)?.sendFailure?.kind === "TheirDeviceUnverified");
  // Signing the remaining device releases the message that failed, without Ada sending it again.
  await bens.session.recover(bensKey);
  await unsigned.reach(() => unsigned.texts().includes("only for you"));
});

test("waits for the reader's approval on the account page, and may be asked for it again", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  const folder = coreFolder();
  folders.push(folder);
  const session = await (await folder.open()).loginWithPassword(proxy.address, ada.userName, ada.password);
  const { reach } = watch(session);
  await reach("Disabled");
  const stage = "org.matrix.cross_signing_reset";
  const url = "https://account.example/reset";
  // The upload of the new identity is refused three times. At least one refusal falls to
  // resetIdentity, which takes the page's address from it. finish has to outlast the rest, as the
  // count of 0 shows.
  let refusals = 3;
  proxy.intercept((_, path) => {
    if (!path.endsWith("/device_signing/upload") || refusals === 0) return undefined;
    refusals -= 1;
    return { status: 401, body: { session: "s", flows: [{ stages: [stage] }], params: { [stage]: { url } } } };
  });
  const reset = await session.resetIdentity();
  expect(reset.confirmation()).toEqual({ kind: "AccountPage", url });
  // What finish gives is the new recovery key, and keys in this format begin with "E".
  expect(await reset.finish()).toMatch(/^E/);
  expect(refusals).toBe(0);
  await reach("Enabled");

  // What is left to back up must not hold the app's end up, not even without a network.
  proxy.disconnect();
  const start = Date.now();
  await session.close();
  expect(Date.now() - start).toBeLessThan(5000);
  await proxy.close();
});

test("a cancelled verification frees its place at once, and tells the other side", async () => {
  const first = await device(ada);
  await first.reach("Disabled");
  await first.session.setUpRecovery();
  const second = await device(ada);
  await second.reach("Incomplete");
  const asked = await second.session.requestVerification();
  const { flowId } = await first.request();
  const taken = follow(await first.session.acceptRequest(flowId));
  // Deliberately not awaited: the next request has to be let through while the cancelling is still
  // under way, where an open verification would have answered "Busy".
  const cancelling = asked.cancel();
  const next = await second.session.requestVerification();
  await cancelling;
  // The side that had accepted learns of the cancellation from the homeserver, not from its own
  // reader.
  await taken.reach("Cancelled");
  await next.cancel();
});

test("somebody's request waits while the reader compares the emoji of their own devices, and is accepted by asking them", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const [first, his] = [await device(ada), await device(ben)];
  await Promise.all([first.reach("Disabled"), his.reach("Disabled")]);
  await Promise.all([first.session.setUpRecovery(), his.session.setUpRecovery()]);
  await ada.join(await his.session.openDirectMessage(ada.userId));
  const second = await device(ada);
  await second.reach("Incomplete");
  const asked = await second.session.requestVerification();
  const { flowId } = await first.request();
  const taken = await first.session.acceptRequest(flowId);
  // The own verification has to show its emoji before Ben asks, since that is the state in which
  // his request must wait.
  await follow(taken).reach("Comparing");
  const waiting = await his.session.verifyPerson(ada.userId);
  const request = await until(
    () => first.last.incoming,
    (found) => found?.userId === ben.userId,
  );
  // The request has arrived, but no notice offers it while the emoji are on the screen.
  expect(first.last.notice).toEqual({});
  await taken.cancel();
  // Looked at without waiting: once cancel has resolved, Ben's request must already be offered.
  expect(first.last.notice).toEqual({ verification: { kind: "Request", request } });
  // Ada asks for Ben although his request is waiting. That accepts his, and both reach the
  // comparison without a second request.
  await follow(await first.session.verifyPerson(ben.userId)).reach("Comparing");
  await Promise.all([asked.cancel(), waiting.cancel()]);
});

test("a verification goes on though its steps come late, together or across each other", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const [adas, bens] = await Promise.all([ada, ben].map(({ homeserver }) => openHomeserverProxy(homeserver)));
  if (!adas || !bens) throw new Error("no way to the homeserver");
  const [hers, his] = [await device(ada, adas.address), await device(ben, bens.address)];
  await Promise.all([hers.reach("Disabled"), his.reach("Disabled")]);
  await Promise.all([hers.session.setUpRecovery(), his.session.setUpRecovery()]);
  await ada.join(await his.session.openDirectMessage(ada.userId));
  const hasBegun = (requests: readonly string[]): boolean =>
    requests.some((request) => request.includes("/send/m.key.verification.start/"));

  // The answer to Ben's request is lost, and Ada accepts and begins while he is offline.
  let losses = 1;
  // The path is tested first, so other requests use up no loss. The first message finds 1 and is
  // lost, and the next finds 0 and passes.
  const isLost = (path: string) => path.includes("/send/m.room.message/") && losses-- > 0;
  bens.intercept((_, path) => (isLost(path) ? "Lost" : undefined));
  const first = await his.session.verifyPerson(ada.userId);
  // The request did arrive, though Ben's device never had the answer to it. Ada's side can accept
  // while his has yet to learn the request's id.
  const { flowId } = await hers.request();
  bens.disconnect();
  const firstTaken = follow(await hers.session.acceptRequest(flowId));
  // Ben comes back only after Ada has begun, so that her acceptance and her beginning reach him
  // together.
  await until(() => adas.requests, hasBegun);
  bens.connect();
  await Promise.all([follow(first).reach("Comparing"), firstTaken.reach("Comparing")]);
  await first.cancel();
  await firstTaken.reach("Cancelled");

  // Ben's beginning comes after Ada's, while she waits to hear of his new device.
  const second = await his.session.verifyPerson(ada.userId);
  // The first request may still be the latest one told, so the wait goes on until another flow id
  // appears.
  const next = await until(
    () => hers.last.incoming as IncomingRequest,
    (incoming) => incoming.flowId !== flowId,
  );
  // Holding the key query keeps Ada's device from finishing its look at Ben's devices, while the
  // refusals below keep Ben's own beginning from leaving.
  adas.intercept((_, path) => (path.endsWith("/keys/query") ? "Held" : undefined));
  bens.intercept((_, path) => (hasBegun([path]) ? { status: 503, body: {} } : undefined));
  const user = { type: "m.id.user", user: ben.userId };
  // A new sign-in changes Ben's list of devices, which gives Ada's side a reason to ask for his
  // keys again.
  await ben.call("POST", "/login", { type: "m.login.password", identifier: user, password: ben.password });
  const both = [follow(second), follow(await hers.session.acceptRequest(next.flowId))];
  // Long enough for both sides to begin while their steps are held up. Lifting Ben's refusals then
  // sends his beginning across Ada's.
  await sleep(4000);
  bens.intercept(undefined);
  await Promise.all(both.map(({ reach }) => reach("Comparing")));
  // A late step could still cancel what is already on the screen, so the emoji have to stand for
  // five more seconds.
  await sleep(5000);
  expect(both.map(({ stages }) => stages.at(-1))).toEqual(["Comparing", "Comparing"]);
  await Promise.all([adas, bens].map((way) => way.close()));
});

test("two people who ask each other at once verify each other", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const ways = await Promise.all([ada, ben].map(({ homeserver }) => openHomeserverProxy(homeserver)));
  const [hers, his] = [await device(ada, ways[0]?.address), await device(ben, ways[1]?.address)];
  await Promise.all([hers.reach("Disabled"), his.reach("Disabled")]);
  await Promise.all([hers.session.setUpRecovery(), his.session.setUpRecovery()]);
  const roomId = await his.session.openDirectMessage(ada.userId);
  await followRoom(hers.session, roomId);
  await hers.session.acceptInvitation(roomId);
  // Holds back or releases the syncs of both sides. Breaking the connections ends the syncs that
  // are already open, so that the new rule applies from the next one on.
  const hear = (isHearing: boolean): void => {
    for (const way of ways) {
      way.intercept((_, path) => (path.endsWith("/sync") && !isHearing ? "Held" : undefined));
      way.disconnect();
      way.connect();
    }
  };
  hear(false);
  // With the syncs held, neither side can know of the other's request when it makes its own. Each
  // ends up with a verification that it asked for itself.
  const [one, other] = await Promise.all([hers.session.verifyPerson(ben.userId), his.session.verifyPerson(ada.userId)]);
  hear(true);
  // The two requests have to merge into one verification, or the emoji on the two sides would
  // differ.
  const stages = await compare(one, other);
  expect(stages.map((list) => list.at(-1))).toEqual(["Done", "Done"]);

  // And again, after a restart that left a request behind.
  await his.session.verifyPerson(ada.userId);
  const { flowId } = await hers.request();
  // Closing the app drops the asking side's verification, while its request is still open in the
  // conversation.
  await his.app.close();
  const again = (await (await his.folder.open()).restore()) as CoreSession;
  // The restored session has to make a new request and not take up the old one, whose state ended
  // with the earlier run.
  const asked = follow(await again.verifyPerson(ada.userId));
  const next = await until(
    () => hers.last.incoming as IncomingRequest,
    (incoming) => incoming.flowId !== flowId,
  );
  await Promise.all(
    [asked, follow(await hers.session.acceptRequest(next.flowId))].map(({ reach }) => reach("Comparing")),
  );
  await Promise.all(ways.map((way) => way.close()));
});

test("emoji confirm nothing that was begun in the other side's name after they were shown", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const [hers, his] = [await device(ada), await device(ben)];
  await Promise.all([hers.reach("Disabled"), his.reach("Disabled")]);
  await Promise.all([hers.session.setUpRecovery(), his.session.setUpRecovery()]);
  const roomId = await hers.session.openDirectMessage(ben.userId);
  await ben.join(roomId);
  const asked = follow(await hers.session.verifyPerson(ben.userId));
  const { flowId } = await his.request();
  const taken = await his.session.acceptRequest(flowId);
  const { stages, reach } = follow(taken);
  await Promise.all([asked.reach("Comparing"), reach("Comparing")]);

  type Sent = { readonly type: string; readonly sender: string; readonly content: object };
  const path = `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=20`;
  const sent = async () => (await ada.call<{ chunk: readonly Sent[] }>("GET", path)).chunk;
  const accepted = async () => (await sent()).filter(({ type }) => type === "m.key.verification.accept").length;
  // Takes the beginning that Ada's device really sent. Its content is sent once more through her
  // account, without her device's doing.
  const start = (await sent()).find(({ type, sender }) => type.endsWith(".start") && sender === ada.userId);
  await ada.send(roomId, "m.key.verification.start", start?.content ?? {});
  // The second acceptance shows that Ben's side has taken up the repeated beginning. Confirming
  // earlier would prove nothing, because just the first one would exist.
  await expect.poll(accepted).toBe(2);
  // The emoji on Ben's screen belong to the first beginning, so his confirmation may not count for
  // the second and the verification fails.
  await taken.confirm();
  expect(stages.at(-1)).toBe("Failed");
  await asked.reach("Cancelled");
});

test("somebody's request that one device has accepted is none any more on the others", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const [first, his] = [await device(ada), await device(ben)];
  await Promise.all([first.reach("Disabled"), his.reach("Disabled")]);
  const [key] = await Promise.all([first.session.setUpRecovery(), his.session.setUpRecovery()]);
  const second = await device(ada);
  await second.reach("Incomplete");
  await second.session.recover(key);
  await second.reach("Enabled");
  await ada.join(await his.session.openDirectMessage(ada.userId));
  const asked = await his.session.verifyPerson(ada.userId);
  // The first device has to have seen the request before the other accepts it. Otherwise its empty
  // notice below could mean that the request never came.
  await first.request();
  const taken = await second.session.acceptRequest((await second.request()).flowId);
  await until(
    () => first.last.notice,
    (notice) => JSON.stringify(notice) === "{}",
  );
  await Promise.all([asked.cancel(), taken.cancel()]);
});

test("a recovery key that changes on one device leaves the other where it was", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const first = await device(ada, network.address);
  await first.reach("Disabled");
  const key = await first.session.setUpRecovery();
  const second = await device(ada);
  await second.reach("Incomplete");
  await second.session.recover(key);
  const steps: string[] = [];
  // Followed once the second device has recovered, so any later doubt about its key would add a
  // step to this list.
  second.session.followRecoveryStep(({ kind }) => void steps.push(kind));
  // Refusing the master secret breaks the change off halfway, after it has begun and before the
  // new key opens everything.
  network.intercept((method, path) =>
    method === "PUT" && path.endsWith("/m.cross_signing.master") ? { status: 500, body: {} } : undefined,
  );
  await expect(first.session.changeRecoveryKey()).rejects.toThrow();
  // Gives the second device time to hear of the half-finished change and, wrongly, to act on it.
  await sleep(1000);
  network.intercept(undefined);
  const newKey = await first.session.changeRecoveryKey();
  await sleep(500);
  await second.session.recover(newKey);
  // Neither the failed change nor the finished one made the second device ask for a key: it was
  // told once that all is well and nothing after that.
  expect(steps).toEqual(["Passed"]);
  await network.close();
});

test("a recovery key is in force once it opens everything, and opens that until the next one is", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const refuse = (refused: RegExp): void =>
    network.intercept((method, path) =>
      method === "PUT" && refused.test(path) ? { status: 500, body: {} } : undefined,
    );
  const first = await device(ada, network.address);
  await first.reach("Disabled");
  // The new key is never able to open the master secret, so it must not be put in force.
  refuse(/\/m\.cross_signing\.master$/);
  await expect(first.session.setUpRecovery()).rejects.toThrow();
  const inForce = `/user/${ada.userId}/account_data/m.secret_storage.default_key`;
  // Asked of the homeserver directly, past the proxy. The 404 shows that no default key was named
  // by the failed attempt.
  await expect(ada.call("GET", inForce)).rejects.toThrow("404");
  network.intercept(undefined);
  const key = await first.session.setUpRecovery();
  await first.session.recoveryKeySaved();
  // Breaks the change off at four different writes: the new key's description, the master secret,
  // the backup's key and the entry that names the default key. Whichever fails, the key saved
  // before must go on opening everything.
  for (const refused of [/\.key\./, /\.master$/, /\.megolm_backup\.v1$/, /\.default_key$/]) {
    refuse(refused);
    await expect(first.session.changeRecoveryKey()).rejects.toThrow();
  }
  const second = await device(ada);
  await second.reach("Incomplete");
  // Tried once after all four failures, so leftovers of several broken changes are covered
  // together.
  await second.session.recover(key);
  await second.reach("Enabled");
  await network.close();
});

test("a saved recovery key opens everything until the next one is saved, and nothing from then on", async () => {
  const first = await device(ada);
  await first.reach("Disabled");
  const saved = await first.session.setUpRecovery();
  await first.session.recoveryKeySaved();
  // The change is finished on the homeserver, but nobody has said that the new key is saved. The
  // saved one therefore has to stay usable beside it.
  const unsaved = await first.session.changeRecoveryKey();
  // The new one was on the screen of a computer that is gone.
  await first.app.close();
  const second = await device(ada);
  await second.reach("Incomplete");
  await second.session.recover(saved);
  // The saved key opened the secrets, yet recovery counts as disabled, because the key in force is
  // one that nobody wrote down. The reader is to set up another.
  await second.reach("Disabled");
  const next = await second.session.setUpRecovery();
  await second.session.recoveryKeySaved();
  const secrets = [
    "cross_signing.master",
    "cross_signing.self_signing",
    "cross_signing.user_signing",
    "megolm_backup.v1",
  ];
  const keysOf = async (name: string): Promise<number> => {
    const path = `/user/${ada.userId}/account_data/m.${name}`;
    // A stored secret has one encrypted copy for each recovery key that opens it, so the number of
    // entries is the number of keys that work.
    return Object.keys((await ada.call<{ encrypted: object }>("GET", path)).encrypted).length;
  };
  // Saying that the key is saved removes the copies for the earlier keys. One for each secret
  // means that nothing but the newest key is left.
  await expect.poll(() => Promise.all(secrets.map(keysOf))).toEqual([1, 1, 1, 1]);
  const third = await device(ada);
  await third.reach("Incomplete");
  for (const earlier of [saved, unsaved]) {
    expect(await failureKind(third.session.recover(earlier))).toBe("WrongRecoveryKey");
  }
  await third.session.recover(next);
  await third.reach("Enabled");
});

test("a recovery key is one that nobody has while an earlier one opens everything, and counts once it is saved", async () => {
  const first = await device(ada);
  await first.reach("Disabled");
  const saved = await first.session.setUpRecovery();
  await first.session.recoveryKeySaved();
  // The new key is not yet confirmed as saved, and the second device has to notice that when it
  // recovers with the older one.
  await first.session.changeRecoveryKey();
  const network = await openHomeserverProxy(inject("homeserver"));
  const second = await device(ada, network.address);
  await second.reach("Incomplete");
  // The first try has the device signed, and fails all the same.
  let isSigned = false;
  // The first upload of signatures takes effect and loses its answer, and each later one is
  // refused. The retry below thus meets a device that is already signed.
  network.intercept((_, path) => {
    if (!path.endsWith("/signatures/upload")) return undefined;
    if (isSigned) return { status: 403, body: {} };
    isSigned = true;
    return "Lost";
  });
  await expect(second.session.recover(saved)).rejects.toThrow();
  network.intercept(undefined);
  await second.session.recover(saved);
  // Recovering succeeded and leaves no notice to verify or to enter a key, but a key that somebody
  // has is still to be made.
  expect(second.last).toMatchObject({ status: "Disabled", step: { kind: "SetUp" }, notice: {} });
  // Said on the first device alone. The second has to learn from the homeserver that the key now
  // counts.
  await first.session.recoveryKeySaved();
  await second.reach("Enabled");
  await network.close();
});

test("a recovery key does not count as that of a key backup which was begun after it, and never got behind one", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const first = await device(ada, network.address);
  await first.reach("Disabled");
  await first.session.setUpRecovery();
  await first.session.recoveryKeySaved();
  const { version } = await ada.call<{ version: string }>("GET", "/room_keys/version");
  // Taking the backup away on the homeserver leaves the saved recovery key older than whatever
  // backup comes next.
  await ada.call("DELETE", `/room_keys/version/${version}`);
  // The new backup's key cannot be stored, so no recovery key opens it when the change fails.
  network.intercept((method, path) =>
    method === "PUT" && path.endsWith("/m.megolm_backup.v1") ? { status: 500, body: {} } : undefined,
  );
  await expect(first.session.changeRecoveryKey()).rejects.toThrow();
  await first.app.close();
  const again = watch((await (await first.folder.open()).restore()) as CoreSession);
  // The restored session must not call recovery enabled on the strength of a key that was saved
  // before this backup existed.
  await again.reach("Disabled");
  await network.close();
});

// The refused path decides how far the failed change gets. In the first case the homeserver never
// takes the new key's description. In the second it has the description but not the master secret.
test.each([
  ["never took", /\/m\.secret_storage\.key\./],
  ["took before another device made the next", /\/m\.cross_signing\.master$/],
])("a failed change leaves no trace of the key that the homeserver %s", async (_, refused) => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const first = await device(ada, network.address);
  await first.reach("Disabled");
  const second = await device(ada);
  await second.session.recover(await first.session.setUpRecovery());
  await first.session.recoveryKeySaved();
  network.intercept((method, path) => (method === "PUT" && refused.test(path) ? { status: 500, body: {} } : undefined));
  await expect(first.session.changeRecoveryKey()).rejects.toThrow();
  network.intercept(undefined);
  // Another device makes the next key meanwhile, so on its restart the first finds a key in force
  // that is not its own failed one.
  await second.session.changeRecoveryKey();
  await first.app.close();
  const again = watch((await (await first.folder.open()).restore()) as CoreSession);
  // A remembered unsaved key from the failed change would make this status "Disabled".
  await again.reach("Enabled");
  await network.close();
});

test("a recovery key that was on the screen when the app ended is one that nobody has", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const { folder, app, session, reach } = await device(ada, network.address);
  await reach("Disabled");
  await session.setUpRecovery();
  await reach("Enabled");
  await app.close();

  // Opens the app as if in another process. The app has to be closed before each call, since the
  // database is changed behind its back and then opened again.
  const nextRun = async () => {
    // All runs of this test are one process.
    const own = new DatabaseSync(join(folder.path, "account/own.db"));
    // Rewrites the mark of the run that made the unsaved key. With its own mark the app would take
    // the key to be still on the screen.
    own.exec("UPDATE meta SET value = json_set(value, '$.run', 'an earlier one') WHERE name LIKE '%unsaved%'");
    own.close();
    const app = await folder.open();
    return { app, ...watch((await app.restore()) as CoreSession) };
  };
  const second = await nextRun();
  await second.reach("Disabled");
  // The exact list shows that the restored session never claimed that recovery was in order before
  // it asked for a new key.
  expect(second.steps).toEqual([{ kind: "Checking" }, { kind: "SetUp" }]);
  // The key that nobody has is still in force.
  network.intercept((_, path) => (path.endsWith(".default_key") ? { status: 500, body: {} } : undefined));
  await expect(second.session.setUpRecovery()).rejects.toThrow();
  network.intercept(undefined);
  await second.app.close();
  const third = await nextRun();
  await third.reach("Disabled");
  await third.session.setUpRecovery();
  await third.session.recoveryKeySaved();
  await third.reach("Enabled");
  await third.app.close();
  const fourth = await nextRun();
  await fourth.reach("Enabled");
  // Saving the key in the third run cleared the record, and this run passes without a check or
  // another request to set up.
  expect(fourth.steps).toEqual([{ kind: "Passed" }]);
  await network.close();
});

test.each([
  ["is one that nobody has where the homeserver took it", "Disabled"],
  ["leaves the one before it where the homeserver never took it", "Enabled"],
])("a recovery key that an earlier version was making when it ended %s", async (_, status) => {
  const { folder, app, session, reach } = await device(ada);
  await reach("Disabled");
  await session.setUpRecovery();
  await session.recoveryKeySaved();
  await reach("Enabled");
  await app.close();
  // Reads the id of the key in force, which decides below what the record of an unsaved key is
  // made to say.
  const { key } = await ada.call<{ key: string }>(
    "GET",
    `/user/${ada.userId}/account_data/m.secret_storage.default_key`,
  );
  const own = new DatabaseSync(join(folder.path, "account/own.db"));
  own
    .prepare("INSERT INTO meta (name, value) VALUES ('crypto/unsaved-recovery-key', ?)")
    .run(JSON.stringify({ run: "an earlier one", replaces: status === "Enabled" ? key : "one before it" }));
  own.close();
  await watch((await (await folder.open()).restore()) as CoreSession).reach(status);
});

// An upload without an answer leaves the app unsure which keys the homeserver has. It must not
// offer a key again that was already given away, whether it retries in the same run or after a
// restart.
test.for(["tries again", "is opened anew"])(
  "a one-time key is given away once, though the answer to its upload was lost, when the app %s",
  async (what) => {
    const proxy = await openHomeserverProxy(ada.homeserver);
    const uploads = () => proxy.requests.filter((request) => request.endsWith("/keys/upload")).length;
    // The homeserver stores the keys and hands them out, while the app believes that the upload
    // failed.
    proxy.intercept((_, path) => (path.endsWith("/keys/upload") ? "Lost" : undefined));
    const { folder, app } = await device(ada, proxy.address);
    const { devices } = await ada.call<{ devices: { device_id: string }[] }>("GET", "/devices");
    const wanted = devices.map(({ device_id }) => [device_id, "signed_curve25519"]);
    const claim = async (): Promise<readonly string[]> => {
      type Keys = Record<string, Record<string, { readonly fallback?: true }>>;
      const { one_time_keys: people } = await ada.call<{ one_time_keys: Record<string, Keys> }>("POST", "/keys/claim", {
        one_time_keys: { [ada.userId]: Object.fromEntries(wanted) },
      });
      const keys = Object.values(people[ada.userId] ?? {}).flatMap(Object.entries<{ readonly fallback?: true }>);
      // A fallback key may be given out repeatedly when the others have run out, so it is left out
      // of the count.
      return keys.filter(([, { fallback }]) => !fallback).map(([name]) => name);
    };
    const claimed: string[] = [];
    // Keys have to be claimed while the app still waits for an answer, since just those could be
    // uploaded a second time.
    while (claimed.length < 5) claimed.push(...(await claim()));
    if (what === "is opened anew") await app.close();
    proxy.intercept(undefined);
    if (what === "is opened anew") await (await folder.open()).restore();
    // The count includes the uploads whose answers were lost.
    await until(uploads, (count) => count > 2);
    // More than go up at a time.
    while (claimed.length < 60) claimed.push(...(await claim()));
    // A set drops repeated names, so the lists differ as soon as one key was given away twice.
    expect(claimed).toEqual([...new Set(claimed)]);
    await proxy.close();
  },
);

test("what is written to somebody whose homeserver is down goes out once it is back, and can be read", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const ben = await newAccount(inject("homeserver"), "ben");
  const [writer, reader] = [await device(ada, network.address), await device(ben)];
  await Promise.all([writer.reach("Disabled"), reader.reach("Disabled")]);
  const [, server = ""] = ben.userId.split(":");
  // The query itself succeeds, but it names Ben's server as failed and gives no devices. The app
  // must not take this for a person without devices.
  const noAnswer = { status: 200, body: { device_keys: {}, failures: { [server]: { status: 503 } } } };
  network.intercept((_, path) => (path.endsWith("/keys/query") ? noAnswer : undefined));
  const roomId = await writer.session.openDirectMessage(ben.userId);
  await ben.join(roomId);
  const [from, to] = [await followRoom(writer.session, roomId), await followRoom(reader.session, roomId)];
  await from.timeline.composer().send("are you there?");
  // The message is kept with this failure, and once the query works again it goes out without
  // being sent anew.
  await from.reach((rows) => rows.at(-1)?.sendFailure?.kind === "OtherServer");
  network.intercept(undefined);
  await to.reach(() => to.texts().includes("are you there?"));
  await network.close();
});

test("whom the homeserver lets in late can read what was written to the group before", async () => {
  const network = await openHomeserverProxy(inject("homeserver"));
  const [ben, cleo] = await Promise.all(["ben", "cleo"].map((name) => newAccount(inject("homeserver"), name)));
  if (!ben || !cleo) throw new Error("nobody to write to");
  const [writer, reader] = [await device(ada, network.address), await device(cleo)];
  await Promise.all([writer.reach("Disabled"), reader.reach("Disabled")]);
  const { roomId } = await writer.session.createGroup([ben.userId], "Trip");
  const body = { errcode: "M_LIMIT_EXCEEDED", error: "Too Many Requests", retry_after_ms: 3000 };
  // Leaves reading the membership alone and catches the request that invites.
  const isInvitation = (method: string, path: string) => method !== "GET" && path.includes("/state/m.room.member/");
  network.intercept((method, path) => (isInvitation(method, path) ? { status: 429, body } : undefined));
  // Not awaited, because the invitation is refused for as long as the interception stands, and the
  // message has to be written in that time.
  const adding = writer.session.addToGroup(roomId, [cleo.userId]);
  const from = await followRoom(writer.session, roomId);
  await from.timeline.composer().send("the train leaves at nine");
  // Waits until the encrypted message has left. Lifting the refusal earlier could let Cleo in
  // before it was written.
  await until(
    () => network.requests,
    (requests) => requests.some((request) => request.includes("/send/m.room.encrypted/")),
  );
  network.intercept(undefined);
  await adding;
  await cleo.join(roomId);
  const to = await followRoom(reader.session, roomId);
  // Cleo was being added but not yet invited when the message was encrypted, and still has to get
  // its key.
  await to.reach(() => to.texts().includes("the train leaves at nine"));
  await network.close();
});

test("a key backup of which the app's end broke off the reading is read at the next start", async () => {
  const first = await device(ada);
  const recoveryKey = await first.session.setUpRecovery();
  const proxy = await openHomeserverProxy(ada.homeserver);
  const isBackup = (request: string): boolean => request.endsWith("/room_keys/keys");
  // The reading of the backup begins and gets no answer. Recovering still finishes, as it does not
  // wait for the history.
  proxy.intercept((_, path) => (isBackup(path) ? "Held" : undefined));
  const second = await device(ada, proxy.address);
  await second.session.recover(recoveryKey);
  const readings = () => proxy.requests.filter((request) => request.startsWith("GET") && isBackup(request)).length;
  // The app may be closed only after the reading has begun, or there would be nothing to break
  // off.
  await until(readings, (count) => count > 0);
  await second.app.close();
  const before = readings();
  proxy.intercept(undefined);
  const run = async (): Promise<void> => {
    const app = await second.folder.open();
    await app.restore();
    // In the first run this waits for the resumed reading. In the second the count is already
    // above, so the wait ends at once and the following second is the time in which another
    // reading would show.
    await until(readings, (count) => count > before);
    await sleep(1000);
    await app.close();
  };
  await run();
  // It is done by now.
  await run();
  // One reading more than before the restart: the first run made it, and the second found it done.
  expect(readings()).toBe(before + 1);
  await proxy.close();
});
