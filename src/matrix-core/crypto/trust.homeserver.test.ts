/*
 * The tests drive whole sessions against a real homeserver and watch them from outside, through
 * the recovery step, the recovery status, the verification stages and the rows of a room. Where a
 * failure or a forgery is needed, a session signs in through the proxy, whose handler sees each
 * request and returns undefined to let it pass, or else what should happen instead. Nothing a
 * session reports comes at once, so the tests wait for a state before they arm the proxy or go on.
 * Several close the app and open its folder again, to check what outlives a restart.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import type { IncomingRequest, RecoveryStep } from "../../shared/core-port/encryption.ts";
import { type CoreFolder, coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreSession } from "../interface.ts";
import type { MatrixEvent } from "../matrix-event.ts";

/**
 * Both are replaced before each test: an identity or a key backup left on the account by one test
 * would keep the next from beginning at "SetUp".
 */
let ada: TestAccount;
let proxy: HomeserverProxy;
const folders: CoreFolder[] = [];

beforeEach(async () => {
  [ada, proxy] = await Promise.all([
    newAccount(inject("homeserver"), "ada"),
    openHomeserverProxy(inject("homeserver")),
  ]);
});
afterEach(async () => {
  // `splice(0)` empties the list while it hands over its entries, so the next test begins with no
  // folders that are already removed.
  for (const folder of folders.splice(0)) await folder.remove();
  await proxy.close();
});

/**
 * Each folder is noted as it is made, so it is removed even when the test fails halfway.
 */
const newFolder = (): CoreFolder => {
  const folder = coreFolder();
  folders.push(folder);
  return folder;
};

/**
 * The defaults go straight to the homeserver and into a new folder, so two calls for one person
 * give two devices. Pass `proxy.address` to have requests intercepted, and a folder of your own to
 * open it again later.
 */
const signIn = async (person: TestAccount, homeserver = inject("homeserver"), folder = newFolder()) =>
  (await folder.open()).loginWithPassword(homeserver, person.userName, person.password);

/**
 * Follows the session once and keeps just its latest step, so the function it returns can be used
 * for one step after another. A step that is already there counts at once. The comparison is by
 * JSON: `{ kind: "SetUp" }` does not match `{ kind: "SetUp", refusal: "ResetIdentity" }`, and the
 * order of the properties matters.
 */
const stepOf = (session: CoreSession) => {
  let step: unknown;
  session.followRecoveryStep((next) => {
    step = next;
  });
  return (wanted: RecoveryStep) =>
    until(
      () => step,
      (found) => JSON.stringify(found) === JSON.stringify(wanted),
    );
};

/** The homeserver wants the password for every identity, the first one too. */
const wantApproval = (path: string, seen: { refused: number }) => {
  // Only the first upload is refused, and the next one reaches the homeserver. The count belongs
  // to the caller, who can check that the refusal took place, or set it back to 0 to have another
  // one.
  if (!path.endsWith("/device_signing/upload") || seen.refused > 0) return undefined;
  seen.refused += 1;
  return { status: 401, body: { session: "s", flows: [{ stages: ["m.login.password"] }], params: {} } };
};

test("shows no words under the name of somebody who did not write them", async () => {
  const [ben, cid] = await Promise.all([
    newAccount(inject("homeserver"), "ben"),
    newAccount(inject("homeserver"), "cid"),
  ]);
  const roomId = await ada.createRoom({ encrypted: true, invite: [ben, cid] });
  await Promise.all([ben.join(roomId), cid.join(roomId)]);
  // Only the reader goes through the proxy, since it is her sync that gets the forged events.
  const reader = await signIn(ada, proxy.address);
  const writer = await signIn(ben);
  await Promise.all([stepOf(reader)({ kind: "SetUp" }), stepOf(writer)({ kind: "SetUp" })]);
  await (await followRoom(writer, roomId)).timeline.composer().send("I am Ben");
  const room = await followRoom(reader, roomId);
  await room.reach(() => room.texts().includes("I am Ben"));

  // What the homeserver could do: send Ben's message once more, as Cid's and as another one of Ben's, and words of its own.
  const { chunk } = await ada.call<{ chunk: MatrixEvent[] }>(
    "GET",
    `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=10`,
  );
  // The messages come newest first, so this finds the latest encrypted event, which is the one Ben
  // just sent.
  const written = chunk.find(({ type }) => type === "m.room.encrypted") as MatrixEvent;
  // The made-up sync answer needs a token that the homeserver knows, or the reader could not go on
  // syncing from it.
  const { next_batch } = await ada.call<{ next_batch: string }>("GET", "/sync?timeout=0");
  const origin_server_ts = Date.now();
  // The ciphertext stays as Ben's device made it, and just the event's id, time and sender change.
  // The sender then no longer fits the device that encrypted it.
  const forged = { ...written, event_id: "$forged", sender: cid.userId, origin_server_ts };
  const repeated = { ...written, event_id: "$repeated", origin_server_ts };
  const content = { msgtype: "m.text", body: "I never said that" };
  // As if it were from before the room's encryption.
  const plain = { event_id: "$plain", sender: ben.userId, type: "m.room.message", content, origin_server_ts: 1 };
  // One sync gets the forged answer. If all did, the reader would never again hear from the real
  // homeserver.
  let isSent = false;
  proxy.intercept((_, path) => {
    if (isSent || !path.endsWith("/sync")) return undefined;
    isSent = true;
    return {
      status: 200,
      body: { next_batch, rooms: { join: { [roomId]: { timeline: { events: [forged, repeated, plain] } } } } },
    };
  });
  // A sync may already be waiting at the homeserver, sent before the handler was there. Breaking
  // the line makes the session send a new one, which the handler answers.
  proxy.disconnect();
  proxy.connect();
  // The plain event is the last of the three, so once it has a row, the other two have been dealt
  // with as well.
  const rows = await room.reach((all) => all.some(({ eventId }) => eventId === "$plain"));
  const row = (id: string | undefined) => rows.find(({ eventId }) => eventId === id);
  expect(row("$forged")).toMatchObject({ kind: "UnableToDecrypt", undecryptable: "InsecureDevice", body: "" });
  // Here the sender is right, but the ciphertext has already been read under another event id, so
  // it must not show its words a second time.
  expect(row("$repeated")).toMatchObject({ kind: "UnableToDecrypt", undecryptable: "WithheldBySender", body: "" });
  expect(row("$plain")).toMatchObject({ body: "I never said that", isInTheClear: true, continuesGroup: false });
  expect(row(written.event_id)).toMatchObject({ body: "I am Ben" });
  // The real message must come through unharmed: neither the copies nor the plain event may change
  // how it is shown.
  expect(row(written.event_id)).not.toHaveProperty("isInTheClear");
});

test("hears of a device that asked to be verified while the app was closed", async () => {
  const folder = newFolder();
  const app = await folder.open();
  const first = await app.loginWithPassword(inject("homeserver"), ada.userName, ada.password);
  await stepOf(first)({ kind: "SetUp" });
  await first.setUpRecovery();
  // The first device has to be closed before the second one asks, so that the request arrives
  // while nobody listens.
  await first.close();
  await app.close();

  const second = await signIn(ada);
  await stepOf(second)({ kind: "Passed" });
  const asked = await second.requestVerification();
  // The same folder brings back the same device, which must find the waiting request in what it
  // catches up on.
  const again = (await (await folder.open()).restore()) as CoreSession;
  let incoming: IncomingRequest | undefined;
  again.followIncoming((request) => {
    incoming = request;
  });
  await until(
    () => incoming,
    (request) => request?.isOwnDevice === true,
  );
  await asked.cancel();
});

test("goes on with its key backup after a start at which it could not be looked for", async () => {
  const folder = newFolder();
  const app = await folder.open();
  const first = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  await stepOf(first)({ kind: "SetUp" });
  await first.setUpRecovery();
  await first.close();
  await app.close();

  // The handler comes after the first session has closed, so the count begins with the restart.
  // Look 1 gets a 403 and every later one passes, which means that "Enabled" can only come from
  // looking again.
  let looks = 0;
  proxy.intercept((_, path) => {
    if (!path.endsWith("/room_keys/version")) return undefined;
    looks += 1;
    return looks === 1 ? { status: 403, body: { errcode: "M_FORBIDDEN" } } : undefined;
  });
  const again = (await (await folder.open()).restore()) as CoreSession;
  const told: string[] = [];
  again.followRecovery((status) => told.push(status));
  // "Unknown" is passed over as not yet settled. Whatever comes after it ends the wait, so a wrong
  // status fails at the check below instead of running into a timeout.
  await until(
    () => told.at(-1),
    (status) => status !== undefined && status !== "Unknown",
  );
  expect(told.at(-1)).toBe("Enabled");
});

test("sets recovery up where the homeserver wants the password that was just typed", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  const seen = { refused: 0 };
  proxy.intercept((_, path) => wantApproval(path, seen));
  expect(await session.setUpRecovery()).toMatch(/^E/);
  // The upload was refused once and recovery was still set up, so the session answered the demand
  // itself, with the password from its sign-in a moment ago.
  expect(seen.refused).toBe(1);
  await reach({ kind: "Passed" });
});

test("keeps a new identity that the homeserver took while the network went", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  // Each call starts with an `isLost` of its own, so the same loss can be had once for the first
  // identity and once more for the one that the reset makes.
  const loseOnce = () => {
    let isLost = false;
    proxy.intercept((_, path) => {
      if (isLost || !path.endsWith("/device_signing/upload")) return undefined;
      isLost = true;
      return "Lost";
    });
  };
  loseOnce();
  expect(await session.setUpRecovery()).toMatch(/^E/);
  await reach({ kind: "Passed" });
  const reset = await session.resetIdentity();
  // Armed only now, so that the loss hits the upload in `finish` and nothing that `resetIdentity`
  // sends before it.
  loseOnce();
  expect(await reset.finish(ada.password)).toMatch(/^E/);
});

test("keeps a new identity that the homeserver took while what stands before it fails", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  let uploads = 0;
  proxy.intercept((_, path) => {
    if (!path.endsWith("/device_signing/upload")) return undefined;
    uploads += 1;
    // Upload 1 is lost, upload 2 gets a 502 and upload 3 passes. A single call of `setUpRecovery`
    // has to get through all of that.
    return uploads === 1 ? "Lost" : uploads === 2 ? { status: 502, body: "bad gateway" } : undefined;
  });
  expect(await session.setUpRecovery()).toMatch(/^E/);
  await reach({ kind: "Passed" });
});

test("keeps a new identity that the homeserver took, and then refused to tell of", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  let isTaken = false;
  proxy.intercept((_, path) => {
    // Has to be worked out before `isTaken` changes. An upload sets `isTaken`, other requests
    // leave it as it is, and the next key query is refused and clears it. The query after that
    // passes, until there is another upload.
    const isRefused = isTaken && path.endsWith("/keys/query");
    isTaken = path.endsWith("/device_signing/upload") || (isTaken && !isRefused);
    return isRefused ? { status: 403, body: { errcode: "M_FORBIDDEN" } } : undefined;
  });
  expect(await session.setUpRecovery()).toMatch(/^E/);
  await reach({ kind: "Passed" });
});

test("has a new identity that the homeserver took while the app ended", async () => {
  const folder = newFolder();
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  await stepOf(session)({ kind: "SetUp" });
  proxy.intercept((_, path) => (path.endsWith("/device_signing/upload") ? "Unanswered" : undefined));
  // The expectation is attached before the app closes, so the rejection has somebody waiting for
  // it when it comes. Awaiting it here would block, since it is the closing below that ends the
  // call.
  const cutShort = expect(session.setUpRecovery()).rejects.toThrow();
  const identities = async () =>
    (await ada.call<{ master_keys: object }>("POST", "/keys/query", { device_keys: { [ada.userId]: [] } })).master_keys;
  // The homeserver is asked directly, past the proxy. The app may close only once the identity has
  // arrived there, or the test would check an upload that never took place.
  await expect.poll(identities).toHaveProperty([ada.userId]);
  await app.close();
  await cutShort;
  proxy.intercept(undefined);
  const again = (await (await folder.open()).restore()) as CoreSession;
  // The identity exists by now but its recovery does not, so the step is still "SetUp", and
  // setting up once more has to work with what is there.
  await stepOf(again)({ kind: "SetUp" });
  await again.setUpRecovery();
  await stepOf(again)({ kind: "Passed" });
});

test("knows that recovery is set up although the homeserver fails right then", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  let isWritten = false;
  let failures = 0;
  proxy.intercept((method, path) => {
    // The failures begin with the write of the backup's secret to the account data, so all that
    // goes before it is undisturbed. From then on four looks at the backup get a 502, and the
    // fifth passes.
    isWritten ||= method === "PUT" && path.endsWith("/m.megolm_backup.v1");
    if (!isWritten || method !== "GET" || !path.endsWith("/room_keys/version") || failures === 4) return undefined;
    failures += 1;
    return { status: 502, body: "bad gateway" };
  });
  await session.setUpRecovery();
  await reach({ kind: "Passed" });
});

test("gets the account's keys after a verification of which the other device heard late", async () => {
  const first = await signIn(ada);
  await stepOf(first)({ kind: "SetUp" });
  await first.setUpRecovery();
  const second = await signIn(ada, proxy.address);
  await stepOf(second)({ kind: "Passed" });
  let status: unknown;
  second.followRecovery((next) => {
    status = next;
  });
  let failures = 0;
  proxy.intercept((_, path) => {
    // The second device's closing message of the verification fails twice and passes at the third
    // try. Until then the first device cannot know that the other side has confirmed.
    if (!path.includes("/m.key.verification.mac/") || failures === 2) return undefined;
    failures += 1;
    return { status: 502, body: "bad gateway" };
  });
  // The listener has to be there before the request is made, or it could be missed. The promise
  // keeps the first request and ignores later ones.
  const incoming = new Promise<IncomingRequest>((come) => void first.followIncoming(come));
  const asked = await second.requestVerification();
  const answered = await first.acceptRequest((await incoming).flowId);
  // Both sides collect all their stages, because one may already have moved on when the other
  // arrives. `reach` therefore asks whether a stage has been seen, not whether it is the current
  // one.
  const stages = [asked, answered].map((verification) => {
    const kinds: string[] = [];
    verification.followStages(({ kind }) => void kinds.push(kind));
    return kinds;
  });
  const reach = (kind: string) =>
    until(
      () => stages,
      (all) => all.every((kinds) => kinds.includes(kind)),
    );
  await reach("Comparing");
  await Promise.all([asked.confirm(), answered.confirm()]);
  await reach("Done");
  // No recovery key was typed on the second device, so "Enabled" means that it got the secrets
  // from the first one.
  await until(
    () => status,
    (now) => now === "Enabled",
  );
});

test("asks for no key of a key backup whose making broke off", async () => {
  const session = await signIn(ada, proxy.address);
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  const steps: object[] = [];
  // A second follower beside the one in `stepOf`, which keeps only the latest step. This one keeps
  // them all, so that a step that shows just briefly is caught too.
  session.followRecoveryStep((step) => void steps.push(step));
  proxy.intercept((method, path) => (method === "POST" && path.endsWith("/room_keys/version") ? "Lost" : undefined));
  await expect(session.setUpRecovery()).rejects.toThrow();
  proxy.intercept(undefined);
  expect(await session.setUpRecovery()).toMatch(/^E/);
  await reach({ kind: "Passed" });
  // The whole list is compared: any step between the two, such as one that asks for a recovery
  // key, fails the test.
  expect(steps).toEqual([{ kind: "SetUp" }, { kind: "Passed" }]);
});

test("asks for no key of a key backup whose making the app's end broke off, though it has written there since", async () => {
  const folder = newFolder();
  const roomId = await ada.createRoom({ encrypted: true });
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  await stepOf(session)({ kind: "SetUp" });
  const room = await followRoom(session, roomId);
  await room.timeline.composer().send("hello");
  // A row that is no longer a local echo has reached the homeserver, so there is now a room key
  // that a backup can take.
  await room.reach((rows) => rows.some(({ body, isLocalEcho }) => body === "hello" && !isLocalEcho));
  proxy.intercept((method, path) =>
    method === "POST" && path.endsWith("/room_keys/version") ? "Unanswered" : undefined,
  );
  const cutShort = expect(session.setUpRecovery()).rejects.toThrow();
  const backup = () => ada.call("GET", "/room_keys/version").catch(() => undefined);
  // A count of 0 means that the backup exists but holds no key yet. While there is none the
  // request fails, and `backup` gives undefined, so the poll goes on.
  await expect.poll(backup).toMatchObject({ count: 0 });
  await app.close();
  await cutShort;
  proxy.intercept(undefined);
  const next = await folder.open();
  await stepOf((await next.restore()) as CoreSession)({ kind: "SetUp" });
  await next.close();
  // In this second run the app has put its room key into the backup. There is no polling here: the
  // upload has to be through by the time `close` ends.
  expect(await backup()).toMatchObject({ count: 1 });
  const again = (await (await folder.open()).restore()) as CoreSession;
  await stepOf(again)({ kind: "SetUp" });
  expect(await again.setUpRecovery()).toMatch(/^E/);
});

// The first value is part of the test's name and also picks a case: an ending in "updated" takes
// the app's note away. The second says whether the other device resets the identity or just
// deletes the backup.
test.each([
  ["deleted it", false],
  ["reset the identity and began another one", true],
  ["did so before the app was updated", true],
])("a key backup gets all keys, also those that lay in the last one when another device %s", async (how, resets) => {
  const folder = newFolder();
  const roomId = await ada.createRoom({ encrypted: true });
  const app = await folder.open();
  const session = await app.loginWithPassword(inject("homeserver"), ada.userName, ada.password);
  await stepOf(session)({ kind: "SetUp" });
  await session.setUpRecovery();
  await session.recoveryKeySaved();
  await (await followRoom(session, roomId)).timeline.composer().send("hello");
  const backup = () => ada.call<{ version: string }>("GET", "/room_keys/version");
  await expect.poll(backup).toMatchObject({ count: 1 });
  await app.close();
  // Without this entry the folder no longer says up to which backup its keys were written. It can
  // be deleted only after the app has closed, while nobody else uses the database.
  if (how.endsWith("updated")) {
    const own = new DatabaseSync(join(folder.path, "account/own.db"));
    own.exec("DELETE FROM meta WHERE name = 'crypto/backed-up-to'");
    own.close();
  }
  // Stays undefined where the backup was only deleted. Below, that decides between setting
  // recovery up anew and using the key that the reset gave.
  let key: string | undefined;
  if (resets) key = await (await (await signIn(ada)).resetIdentity()).finish(ada.password);
  else await ada.call("DELETE", `/room_keys/version/${(await backup()).version}`);
  const next = await folder.open();
  const again = (await next.restore()) as CoreSession;
  const told = resets ? "Incomplete" : "Disabled";
  // The session has to notice first what the other device did. Acting earlier would test it in its
  // old state.
  await new Promise<void>((resolve) => again.followRecovery((status) => status === told && resolve()));
  await (key === undefined ? again.setUpRecovery() : again.recover(key));
  await next.close();
  // The one room key already lay in the earlier backup. A count of 1 shows that it was written
  // again, and was not taken for backed up because of that.
  expect(await backup()).toMatchObject({ count: 1 });
});

test("signs its device with a new identity also where that failed at first, and keeps the recovery from then on", async () => {
  const folder = newFolder();
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  await stepOf(session)({ kind: "SetUp" });
  // Every upload of a signature is refused until the handler is taken away, so trying again within
  // the first call cannot help.
  proxy.intercept((_, path) =>
    path.endsWith("/signatures/upload") ? { status: 403, body: { errcode: "M_FORBIDDEN" } } : undefined,
  );
  await expect(session.setUpRecovery()).rejects.toThrow();
  proxy.intercept(undefined);
  await session.setUpRecovery();
  await session.recoveryKeySaved();
  expect(await session.devices()).toContainEqual(expect.objectContaining({ isThisDevice: true, isVerified: true }));
  // The status has to hold after a restart too, so it is read from a session restored out of the
  // same folder.
  await app.close();
  const again = (await (await folder.open()).restore()) as CoreSession;
  let status: unknown;
  again.followRecovery((next) => {
    status = next;
  });
  await expect.poll(() => status).toBe("Enabled");
});

test("sets recovery up only where others can write to the device from then on, and find it signed", async () => {
  // The handler is in place before the sign-in, so the device's keys are held back from the start.
  // They get through only three seconds after the identity is uploaded, and `setUpRecovery` has to
  // wait for that.
  let isBusy = true;
  proxy.intercept((_, path) => {
    // The homeserver is through with everything else before it comes to the device's keys.
    if (path.endsWith("/device_signing/upload")) setTimeout(() => (isBusy = false), 3000);
    return isBusy && path.endsWith("/keys/upload") ? { status: 503, body: {} } : undefined;
  });
  const session = await signIn(ada, proxy.address);
  await stepOf(session)({ kind: "SetUp" });
  await session.setUpRecovery();
  const known = await ada.call<{ device_keys: Record<string, Record<string, { signatures: object }>> }>(
    "POST",
    "/keys/query",
    { device_keys: { [ada.userId]: [] } },
  );
  // Each device's signatures lie by user and then by key. One device with two keys under its user
  // gives `[2]`. A device without the identity's signature would give `[1]`, and one whose keys
  // never arrived an empty list.
  const signatures = Object.values(known.device_keys[ada.userId] ?? {}).map((device) => device.signatures);
  // Its own signature, and the identity's.
  expect(signatures.map((each) => Object.keys(Object.values(each)[0] ?? {}).length)).toEqual([2]);
});

test("a recovery key opens the key backup also where a look at that failed meanwhile", async () => {
  const app = await newFolder().open();
  const first = await app.loginWithPassword(inject("homeserver"), ada.userName, ada.password);
  await stepOf(first)({ kind: "SetUp" });
  const recoveryKey = await first.setUpRecovery();
  const roomId = await ada.createRoom({ encrypted: true });
  const written = await followRoom(first, roomId);
  await written.timeline.composer().send("written before");
  await written.reach((rows) => rows.some(({ body, isLocalEcho }) => body === "written before" && !isLocalEcho));
  // The message's key has to lie in the backup before the app closes, because the second device
  // has no other source for it.
  while (await first.closeWaitsForBackup()) await sleep(200);
  // Nobody else could hand the key over.
  await app.close();
  const second = await signIn(ada, proxy.address);
  const room = await followRoom(second, roomId);
  // Counted from after the sign-in: look 1 passes, look 2 gets a 503 and the later ones pass. The
  // failure thus falls into the recovery and not into the start.
  let looks = 0;
  proxy.intercept((_, path) => {
    if (path.endsWith("/room_keys/version")) looks += 1;
    // The library looks at the backup again as it hears of the identity.
    return looks === 2 && path.endsWith("/room_keys/version") ? { status: 503, body: {} } : undefined;
  });
  await second.recover(recoveryKey);
  await room.reach(() => room.texts().includes("written before"));
});

test("never replaces an identity that another device made meanwhile", async () => {
  // The entries are awaited in turn, so the late device has signed in before the first one begins.
  const [late, first] = [await signIn(ada, proxy.address), await signIn(ada)];
  await Promise.all([stepOf(late)({ kind: "SetUp" }), stepOf(first)({ kind: "SetUp" })]);
  // The late one hears of neither identity nor backup until it has tried to make its own.
  proxy.intercept((method, path) => {
    // The proxy lists only the late device's requests, as the first goes straight to the
    // homeserver. Once the late one has tried its upload, it sees everything as it is.
    if (proxy.requests.some((request) => request.endsWith("/device_signing/upload"))) return undefined;
    if (path.endsWith("/keys/query")) return { status: 200, body: { device_keys: {} } };
    return method === "GET" && path.endsWith("/room_keys/version")
      ? { status: 404, body: { errcode: "M_NOT_FOUND" } }
      : undefined;
  });
  const key = await first.setUpRecovery();
  expect(await failureKind(late.setUpRecovery())).toBe("BackupExists");
  // One try and no second: the late device did not force its own identity through. That the first
  // one's key recovers it below shows whose identity stayed.
  expect(proxy.requests.filter((request) => request.endsWith("/device_signing/upload"))).toHaveLength(1);
  await late.recover(key);
});

test("offers the reset, which asks for the password, where that was typed too long ago", async () => {
  const folder = newFolder();
  const first = await signIn(ada, proxy.address, folder);
  await stepOf(first)({ kind: "SetUp" });
  await first.close();
  // A restored session has had no password typed into it, unlike the one that signed in, so it
  // cannot meet the homeserver's demand on its own.
  const session = (await (await folder.open()).restore()) as CoreSession;
  const reach = stepOf(session);
  await reach({ kind: "SetUp" });
  const seen = { refused: 0 };
  proxy.intercept((_, path) => wantApproval(path, seen));
  expect(await failureKind(session.setUpRecovery())).toBe("IdentityUnreachable");
  await reach({ kind: "SetUp", refusal: "ResetIdentity" });
  // Arms the refusal again, so that the reset meets the same demand and has to answer it with the
  // password given to `finish`.
  seen.refused = 0;
  const reset = await session.resetIdentity();
  expect(reset.confirmation()).toEqual({ kind: "Password" });
  expect(await reset.finish(ada.password)).toMatch(/^E/);
  await reach({ kind: "Passed" });
});

test("what was written just before a sign-out can be read after the next sign-in", async () => {
  const roomId = await ada.createRoom({ encrypted: true });
  const app = await newFolder().open();
  const session = await app.loginWithPassword(ada.homeserver, ada.userName, ada.password);
  await stepOf(session)({ kind: "SetUp" });
  const key = await session.setUpRecovery();
  const room = await followRoom(session, roomId);
  await room.timeline.composer().send("see you later");
  await room.reach((rows) => rows.some((row) => row.body === "see you later" && !row.isLocalEcho));
  // Nothing waits for the backup before this, so the sign-out itself has to see to it that the
  // message's key gets there.
  expect(await app.signOut(session)).toBe(true);
  await session.close();

  const again = await app.loginWithPassword(ada.homeserver, ada.userName, ada.password);
  await stepOf(again)({ kind: "Passed" });
  await again.recover(key);
  const later = await followRoom(again, roomId);
  await later.reach(() => later.texts().includes("see you later"));
});

test("reads a message whose key reaches the backup only after this device has asked for it", async () => {
  const roomId = await ada.createRoom({ encrypted: true });
  const first = await signIn(ada);
  await stepOf(first)({ kind: "SetUp" });
  const key = await first.setUpRecovery();
  await (await followRoom(first, roomId)).timeline.composer().send("a moment ago");
  // Sleeps once before it first asks, which gives the new key time to count as waiting. Then it
  // goes on until nothing is left to back up.
  do await sleep(200);
  while (await first.closeWaitsForBackup());

  let isAsked = false;
  proxy.intercept((_, path) => {
    // The request for all keys, ending in `/room_keys/keys`, is answered with 404 each time, so
    // the keys cannot come in one go. A request for a single part, with a further slash, fails the
    // first time and passes from then on.
    const isOne = path.includes("/room_keys/keys/");
    if (!path.includes("/room_keys/keys") || (isOne && isAsked)) return undefined;
    isAsked ||= isOne;
    return { status: 404, body: { errcode: "M_NOT_FOUND" } };
  });
  const second = await signIn(ada, proxy.address);
  await stepOf(second)({ kind: "Passed" });
  await second.recover(key);
  const room = await followRoom(second, roomId);
  await room.reach(() => room.texts().includes("a moment ago"));
  // Makes sure that the device did ask once in vain. Otherwise the message could have been read
  // without the case ever arising.
  expect(isAsked).toBe(true);
});

test("nothing that somebody sends to a device stops its sync", async () => {
  const [eve, session] = await Promise.all([newAccount(inject("homeserver"), "eve"), signIn(ada)]);
  await stepOf(session)({ kind: "SetUp" });
  // Seven contents for each of four types make 28 messages. The index serves as transaction id,
  // which keeps those of one type apart.
  const odd = [null, 7, "x", [], {}, { transaction_id: 7, from_device: {} }, { transaction_id: "x", from_device: "" }];
  const types = ["m.key.verification.request", "m.key.verification.start", "m.room_key_request", "m.room.encrypted"];
  const refused: string[] = [];
  for (const [index, content] of odd.entries()) {
    for (const type of types) {
      await eve
        .call("PUT", `/sendToDevice/${type}/${index}`, { messages: { [ada.userId]: { "*": content } } })
        .catch(() => refused.push(type));
    }
  }
  // The homeserver may turn some of them down itself. At least one has to get through, or the test
  // would show nothing about the session.
  expect(refused.length).toBeLessThan(odd.length * types.length);
  const roomId = await ada.createRoom({ name: "Garden" });
  // A room made after all of them can appear only if the sync is still running.
  await followRoom(session, roomId);
});

test("a member whose id is none keeps nobody from writing", async () => {
  const roomId = await ada.createRoom({ encrypted: true });
  const membersPath = `/rooms/${encodeURIComponent(roomId)}/members`;
  const { chunk } = await ada.call<{ chunk: MatrixEvent[] }>("GET", membersPath);
  // A copy of a real member's event with an id that has a blank in its server's name. As an
  // invited member it is among those the session may have to encrypt for.
  const odd = { ...chunk[0], event_id: "$odd", state_key: "@eve:no server", content: { membership: "invite" } };
  proxy.intercept((_, path) =>
    path.endsWith("/members") ? { status: 200, body: { chunk: [...chunk, odd] } } : undefined,
  );
  const session = await signIn(ada, proxy.address);
  await stepOf(session)({ kind: "SetUp" });
  const room = await followRoom(session, roomId);
  await room.timeline.composer().send("still here");
  await room.reach((rows) => rows.some((row) => row.body === "still here" && !row.isLocalEcho));
});

test("stops waiting for a message whose sender says later that they withhold its key", async () => {
  const [eve, session] = await Promise.all([newAccount(inject("homeserver"), "eve"), signIn(ada)]);
  const roomId = await ada.createRoom({ encrypted: true, invite: [eve] });
  await eve.join(roomId);
  const room = await followRoom(session, roomId);
  await room.timeline.composer().send("hello");
  await room.reach((rows) => rows.some((row) => row.body === "hello" && !row.isLocalEcho));
  const { chunk } = await ada.call<{ chunk: MatrixEvent[] }>(
    "GET",
    `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=1`,
  );
  // These are taken from a real encrypted event, so Eve's has the right form, and only its session
  // is one whose key never comes.
  const { algorithm, ciphertext, sender_key } = chunk[0]?.content ?? {};
  const session_id = "c29tZWJvZHkgZWxzZSdzIHNlc3Npb24sIHVua25vd24";
  await eve.send(roomId, "m.room.encrypted", { algorithm, ciphertext, sender_key, session_id, device_id: "EVE" });
  await room.reach((rows) => rows.at(-1)?.undecryptable === "WaitingForKey");

  // Room, session and sender key have to be those of Eve's event, as that is how the notice is
  // matched to the waiting message.
  const withheld = { algorithm, room_id: roomId, session_id, sender_key, code: "m.blacklisted", reason: "no" };
  await eve.call("PUT", "/sendToDevice/m.room_key.withheld/1", { messages: { [ada.userId]: { "*": withheld } } });
  // No new event arrives in the room: the row that is already there has to change because of the
  // notice alone.
  await room.reach((rows) => rows.at(-1)?.undecryptable === "WithheldBySender");
});
