/*
 * Runs the whole core against a real homeserver, with a proxy in between that can cut the
 * connection or answer in the server's place. Sessions sign in at the proxy's address, while the
 * test accounts speak to the homeserver directly and so can look at the outcome whatever the proxy
 * does. A restart is played by closing session and app and opening the same folder again. Many
 * tests bring the app to a point where something is still waiting, end it there, and check what
 * the next start or sign-in makes of it.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { rowsIn } from "../../testing/batch-rows.ts";
import { type CoreFolder, coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreApp, CoreSession, SessionState } from "../interface.ts";

let ada: TestAccount;
let proxy: HomeserverProxy;
let folder: CoreFolder;

beforeEach(async () => {
  // Neither needs the other, so both are made at once.
  [ada, proxy] = await Promise.all([
    newAccount(inject("homeserver"), "ada"),
    openHomeserverProxy(inject("homeserver")),
  ]);
  folder = coreFolder();
});
afterEach(async () => {
  await folder.remove();
  await proxy.close();
});

const signIn = async () => {
  const app = await folder.open();
  // The proxy's address, not the homeserver's: otherwise disconnect() and intercept() would have
  // no effect on the session.
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  return { app, session };
};

/**
 * Follow it before the change that is waited for. seen keeps the whole run of states, while
 * reach() looks at the latest one, so a state that passes quickly is better looked up in seen.
 */
const syncOf = (session: CoreSession) => {
  const seen: string[] = [];
  session.followSync((state) => seen.push(state));
  return {
    seen,
    reach: (state: string) =>
      until(
        () => seen.at(-1),
        (last) => last === state,
      ),
  };
};

test("signs in with a password, syncs, and is there again after a restart without a network", async () => {
  const room = await ada.createRoom({ name: "Garden" });
  const { app, session } = await signIn();
  expect(session.userId()).toBe(ada.userId);
  await syncOf(session).reach("Running");
  await session.close();
  await app.close();

  // Cut before the app opens again, so that the account and the room list can come from the disk
  // alone.
  proxy.disconnect();
  const again = await (await folder.open()).restore();
  expect(again?.userId()).toBe(ada.userId);
  const names: (string | undefined)[] = [];
  again?.followRoomList("roomsByActivity", (changes) => {
    names.push(...rowsIn(changes).map((row) => `${row.roomId} ${row.displayName}`));
  });
  // Checked without waiting: the stored rooms have to be handed over as soon as the list is
  // followed.
  expect(names).toEqual([`${room} Garden`]);

  const sync = syncOf(again as CoreSession);
  // The missing network must not end the session; the same one has to run again once the proxy
  // connects.
  await sync.reach("Offline");
  proxy.connect();
  await sync.reach("Running");
});

test("a sync that the app's end breaks off is none that failed", async () => {
  const { app, session } = await signIn();
  const sync = syncOf(session);
  await sync.reach("Running");
  app.endCalls();
  await sync.reach("Terminated");
  // The last two states are compared together, so an "Error" or "Offline" slipped in between them
  // would fail the test.
  expect(sync.seen.slice(-2)).toEqual(["Running", "Terminated"]);
});

test("keeps no token, password or key in the clear", async () => {
  const { session } = await signIn();
  await syncOf(session).reach("Running");
  const sent = proxy.requests.length;
  expect(sent).toBeGreaterThan(0);
  const files = readdirSync(folder.path, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // Latin-1 turns each byte into one character, so text inside the binary databases is found as it
  // stands.
  const whole = files.map((file) => readFileSync(join(file.parentPath, file.name)).toString("latin1")).join("\n");
  // Proves that the search can find something. Without it, the two checks below would also pass on
  // an empty folder.
  expect(whole).toContain(ada.userId);
  expect(whole).not.toContain("syt_");
  expect(whole).not.toContain(ada.password);
});

// The attempts are functions because the table is built while the file loads, before beforeEach
// has made the proxy and the account.
test.each([
  ["a wrong password", () => [proxy.address, ada.userName, "wrong"] as const, "WrongPassword"],
  ["no server's name", () => ["not a server", "a", "b"] as const, "InvalidServerName"],
  ["a site that is no homeserver", () => [`${proxy.address}/elsewhere`, "a", "b"] as const, "Discovery"],
  ["nobody there", () => ["http://127.0.0.1:9", "a", "b"] as const, "Network"],
])("refuses %s by its kind", async (_, attempt, kind) => {
  const app = await folder.open();
  const [homeserver, user, password] = attempt();
  expect(await failureKind(app.loginWithPassword(homeserver, user, password))).toBe(kind);
  // A refused sign-in must not leave an account that the next start would take up.
  expect(await app.restore()).toBeUndefined();
});

test("tells how the homeserver signs people in", async () => {
  const app = await folder.open();
  expect(await app.signInWay(proxy.address)).toBe("Password");
});

test("goes on after a soft log-out with the same device and what was stored", async () => {
  await ada.createRoom({ name: "Garden" });
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  const states: SessionState[] = [];
  session.followState((state) => states.push(state));

  // Each request but the login is told that its token has expired, with soft_logout, which lets
  // the device go on after a new login.
  proxy.intercept((_, path) =>
    path.endsWith("/login")
      ? undefined
      : { status: 401, body: { errcode: "M_UNKNOWN_TOKEN", error: "expired", soft_logout: true } },
  );
  // Breaks off the sync that is already waiting at the homeserver, so that its next request meets
  // the new answer.
  proxy.disconnect();
  proxy.connect();
  await until(
    () => states,
    ([state]) => state?.kind === "SoftLoggedOut",
  );
  expect(session.resumeWay()).toBe("Password");
  await session.close();

  // The 401 for everything else still holds during both attempts, so they have to get by with
  // /login. The wrong password must leave the stored session fit for the right one.
  expect(await failureKind(app.resumeWithPassword("wrong"))).toBe("WrongPassword");
  const resumed = await app.resumeWithPassword(ada.password);
  proxy.intercept(undefined);
  await syncOf(resumed).reach("Running");
  const { devices } = await ada.call<{ devices: object[] }>("GET", "/devices");
  // One device is the test account's own and one is the app's. A third would mean that resuming
  // had made a new device.
  expect(devices).toHaveLength(2);
});

test("gives nobody else the stored keys, and signs whoever came instead out again", async () => {
  const eve = await newAccount(inject("homeserver"), "eve");
  const { app, session } = await signIn();
  await session.close();
  const { userId: user_id, deviceId: device_id, accessToken: access_token } = eve;
  // The login succeeds, but as eve and with a token of hers that works, as if somebody else had
  // signed in on the way.
  proxy.intercept((_, path) =>
    path.endsWith("/login") ? { status: 200, body: { user_id, device_id, access_token } } : undefined,
  );
  expect(await failureKind(app.resumeWithPassword(ada.password))).toBe("OtherAccount");
  // Her token was valid until now; that it is refused shows that the app signed it out and didn't
  // just drop it.
  await expect(eve.call("GET", "/account/whoami")).rejects.toThrow();
  proxy.intercept(undefined);
  // The stored files must have stayed as they were, so that their owner can still go on.
  expect((await app.resumeWithPassword(ada.password)).userId()).toBe(ada.userId);
});

test("a session that the homeserver ended leaves nothing behind", async () => {
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  // Ends the test account's own token as well, so the rest is read from the app and its folder,
  // not asked of the homeserver.
  await ada.call("POST", "/logout/all", {});
  await reachEnd(session, "Ended");
  expect(await app.restore()).toBeUndefined();
  // No words were waiting, so the key has to go along with the files.
  expect(readFileSync(join(folder.path, "test-secrets.json"), "utf8")).toBe("{}");
});

test("signs out on the server and here, and says when the server did not hear of it", async () => {
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  await app.rememberRoom({ kind: "Home" }, "!secret:test");
  expect(await app.signOut(session)).toBe(true);
  await session.close();
  expect(await app.restore()).toBeUndefined();
  expect(await app.rememberedPlaces()).toEqual({ shown: { kind: "Home" }, spaceRooms: {} });

  const next = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  proxy.disconnect();
  // False tells that the homeserver did not hear of it. The files here are deleted all the same,
  // as the restore below shows.
  expect(await app.signOut(next)).toBe(false);
  await next.close();
  expect(await app.restore()).toBeUndefined();
});

/**
 * A minute is far longer than the test sleeps, so the request is sure to be still waiting when the
 * app ends.
 */
const LIMITED = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 60_000 } };

// In the first case the sign-out is held up by the ignore list, which has to go out first; in the
// second by the request to /logout itself.
test.each([
  ["the reader's last deed", "/account_data/", LIMITED],
  ["the homeserver's word", "/logout", "Held" as const],
])("a sign-out that the app's end breaks off is finished by the next start, where it waited for %s", async (...row) => {
  const [, waitsFor, answer] = row;
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  proxy.intercept((_, path) => (path.includes(waitsFor) ? answer : undefined));
  // The deed that the first case waits for. The app's end may reject it, and the catch keeps that
  // from failing the test.
  session.ignore("@eve:example.org").catch(() => undefined);
  const signingOut = app.signOut(session).catch(() => undefined);
  // Gives the sign-out time to get to the request that is held up, so that endCalls() breaks it
  // off there and not before it began.
  await sleep(1500);
  app.endCalls();
  await signingOut;
  await app.close();
  proxy.intercept(undefined);
  // The network comes up a while after the app.
  proxy.disconnect();
  // Nobody may be signed in any more, though the homeserver can't be told yet.
  expect(await (await folder.open()).restore()).toBeUndefined();
  await sleep(1500);
  proxy.connect();
  const devices = async () => (await ada.call<{ devices: readonly object[] }>("GET", "/devices")).devices;
  // Just the test account's own device is left, once the app has got its sign-out through. It is
  // polled because that happens in the background after the network is back.
  await expect.poll(devices).toHaveLength(1);
});

test("lets go out what was sent right before the sign-out", async () => {
  const room = await ada.createRoom();
  const { app, session } = await signIn();
  const { timeline } = await followRoom(session, room);
  let isBusy = true;
  // Fails the first send and lets the next through. The message therefore goes out on a second
  // try, which the sign-out has to wait for.
  proxy.intercept((_, path) => {
    if (!isBusy || !path.includes("/send/")) return undefined;
    isBusy = false;
    return { status: 502, body: {} };
  });
  await timeline.composer().send("last words");
  await app.signOut(session);
  // Backwards with a limit of one gives the newest event of the room.
  const { chunk } = await ada.call<{ chunk: readonly { content: { body?: string } }[] }>(
    "GET",
    `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=1`,
  );
  expect(chunk[0]?.content.body).toBe("last words");
});

test("what waits as its writer is put out of the room is kept back, and says why", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const room = await ben.createRoom({ open: true });
  await ada.join(room);
  const { session } = await signIn();
  const chat = await followRoom(session, room);
  const limited = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 1000 } };
  // Stays in force to the end, so no send reaches the homeserver. That the reader may not write
  // has to be learned from the kick, not from an answer to a send.
  proxy.intercept((_, path) => (path.includes("/send/") ? limited : undefined));
  for (const text of ["one", "two"]) await chat.timeline.composer().send(text);
  await ben.call("POST", `/rooms/${encodeURIComponent(room)}/kick`, { user_id: ada.userId });
  // Both must be marked, the second too, which was queued behind the first.
  await until(
    () => chat.rows().filter(({ sendFailure }) => sendFailure?.kind === "NotAllowed").length,
    (count) => count === 2,
  );
});

test("finishes an invitation that was begun right before the sign-out", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const { app, session } = await signIn();
  const space = await session.createSpace("Club", "");
  const staff = await session.createChannel(space, "staff", "Invited");
  // Resolves when the first invitation passes the proxy, so the sign-out below starts in the
  // middle of the work and not before it.
  const begun = new Promise<void>((resolve) => {
    proxy.intercept((_, path) => {
      if (!path.endsWith("/invite")) return undefined;
      resolve();
      return "Late";
    });
  });
  session.invite(staff, ben.userId).catch(() => undefined);
  await begun;
  await app.signOut(session);
  const { rooms } = await ben.call<{ rooms: { invite: object } }>("GET", "/sync");
  // The channel lies in a space, and one call to invite() has to lead to both invitations.
  expect(Object.keys(rooms.invite).sort()).toEqual([space, staff].sort());
});

test("whom the reader ignored and what they read while the homeserver asked to wait holds after the next start", async () => {
  const ben = await newAccount(inject("homeserver"), "ben");
  const room = await ben.createRoom({ open: true });
  await ada.join(room);
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  await ben.call("PUT", `/rooms/${encodeURIComponent(room)}/send/m.room.message/1`, {
    msgtype: "m.text",
    body: "hello",
  });
  const chat = await followRoom(session, room);
  await chat.reach((rows) => rows.at(-1)?.body === "hello");
  const limited = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 20_000 } };
  // Reading goes on as usual, while whatever would change something is put off by 20 seconds,
  // longer than this run lasts.
  proxy.intercept((method) => (method === "GET" ? undefined : limited));
  chat.seen();
  session.ignore("@eve:talvero.test").catch(() => undefined);
  // Waits until the receipt and the ignore list have both been tried. Closing earlier would test
  // something that was never begun.
  await until(
    () => proxy.requests.filter((one) => /receipt|ignored/.test(one) && !one.startsWith("GET")).length,
    (count) => count >= 2,
  );
  await session.close();
  await app.close();
  proxy.intercept(undefined);
  await (await folder.open()).restore();
  // Asks as another device of the reader would: what it sees has reached the homeserver and isn't
  // just kept in the app.
  const onPhone = async () => {
    const filter = JSON.stringify({ room: { rooms: [room] } });
    const { account_data, rooms } = await ada.call<{
      account_data: { events: { type: string; content: object }[] };
      rooms: { join: Record<string, { unread_notifications: object }> };
    }>("GET", `/sync?filter=${encodeURIComponent(filter)}&timeout=${Math.floor(performance.now()) % 1000}`);
    const ignored = account_data.events.find(({ type }) => type === "m.ignored_user_list");
    return [rooms.join[room]?.unread_notifications, ignored?.content];
  };
  // A count of 0 shows that the receipt arrived, the list that the ignoring did. Further fields in
  // the answer don't matter to toMatchObject.
  const told = [{ notification_count: 0 }, { ignored_users: { "@eve:talvero.test": {} } }];
  await expect.poll(onPhone).toMatchObject(told);
});

test("waits as the homeserver asks and recovers from its failures", async () => {
  const { session } = await signIn();
  const sync = syncOf(session);
  await sync.reach("Running");
  let left = 2;
  // Traced: the first sync takes left from 2 to 1 and gets the 502, the second takes it to 0 and
  // gets the 429 with 300 ms, the third goes through.
  proxy.intercept((_, path) => {
    if (!path.endsWith("/sync") || left === 0) return undefined;
    left -= 1;
    return left === 1
      ? { status: 502, body: {} }
      : { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 300 } };
  });
  // Gives the waiting sync something to return, so that the next requests come at once and meet
  // the failures.
  await ada.createRoom({ name: "Garden" });
  await until(
    () => left,
    (count) => count === 0,
  );
  await sync.reach("Running");
  // Looked up in all the states seen, because the sync is already running again by now.
  expect(sync.seen).toContain("Error");
});

const file = (name: string) => join(folder.path, "account", name);

/** Signs in, says something in an encrypted room, and writes something without a network before the app ends. */
async function leaveWords(): Promise<string> {
  const roomId = await ada.createRoom({ encrypted: true });
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  const chat = await followRoom(session, roomId);
  await chat.timeline.composer().send("before");
  // Waits for the message to come back from the homeserver. While it is a local echo it could
  // still be unsent, and the tests count on exactly one message that is.
  await chat.reach((rows) => rows.some(({ body, isLocalEcho }) => body === "before" && !isLocalEcho));
  proxy.disconnect();
  await chat.timeline.composer().send("not sent yet");
  await session.close();
  await app.close();
  // The app is closed by now, so the unsent message can go out in the next run at the earliest.
  proxy.connect();
  return roomId;
}

/**
 * Looks at the first state that is reported, so the session must not report another before it.
 * Without a session no state comes and the wait can't succeed. It closes the session afterwards,
 * since a new sign-in needs the files closed.
 */
const reachEnd = async (session: CoreSession | undefined, kind: SessionState["kind"]): Promise<void> => {
  const states: SessionState[] = [];
  session?.followState((state) => states.push(state));
  await until(
    () => states,
    ([state]) => state?.kind === kind,
  );
  await session?.close();
};

const reachSent = async (session: CoreSession, roomId: string): Promise<readonly string[]> => {
  const chat = await followRoom(session, roomId);
  // Waits for the state "Sent", as the text alone is in the timeline before the message has left.
  await chat.reach((rows) => rows.some(({ body, sendState }) => body === "not sent yet" && sendState === "Sent"));
  return chat.texts();
};

// From 0 on, the file is no database and fails when it is opened. From 8192 on, its beginning is
// whole, so it may open and fail at a later read.
test.each([
  ["from its beginning on", 0],
  ["where only its use shows it", 8192],
])("a store that is damaged %s is filled again by itself, and unsent messages go out", async (_, start) => {
  const roomId = await leaveWords();
  const store = readFileSync(file("store.db"));
  // Harms store.db alone. The unsent message lies in own.db and the device's keys in crypto.db,
  // which is why both texts can be there again.
  writeFileSync(file("store.db"), store.fill("x", start));
  const session = await (await folder.open()).restore();
  expect(await reachSent(session as CoreSession, roomId)).toEqual(["before", "not sent yet"]);
});

test.each([
  ["damaged", () => writeFileSync(file("crypto.db"), "x".repeat(100_000))],
  ["gone", () => rmSync(file("crypto.db"))],
])("whose keys are %s signs in again, keeps every word, and leaves no dead device behind", async (_, harm) => {
  const roomId = await leaveWords();
  harm();
  const app = await folder.open();
  // The session is still restored, and tells that its keys are lost, so that the reader can sign
  // in again without losing the files.
  await reachEnd(await app.restore(), "KeysLost");
  const again = await app.resumeWithPassword(ada.password);
  // "before" can be read although its keys are gone, because the store with the text stays when
  // the session is renewed.
  expect(await reachSent(again, roomId)).toEqual(["before", "not sent yet"]);
  // The replaced device is signed out in the background, so its request is awaited before the
  // devices are counted.
  await until(
    () => proxy.requests.some((request) => request.endsWith("/logout")),
    (hasLeft) => hasLeft,
  );
  const { devices } = await ada.call<{ devices: object[] }>("GET", "/devices");
  expect(devices).toHaveLength(2);
});

test("what was not sent before the homeserver ended the session goes out after the next sign-in", async () => {
  const roomId = await leaveWords();
  await ada.call("POST", "/logout/all", {});
  const app = await folder.open();
  // Asked before anything is restored: it is answered from the stored file.
  expect(await app.hasUnsent()).toBe(true);
  await reachEnd(await app.restore(), "Ended");
  // The words are kept, but they don't make a session that could be restored.
  expect(await app.restore()).toBeUndefined();
  const again = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  // Just the newest text is compared, since this sign-in is a new device and not a renewed one.
  expect((await reachSent(again, roomId)).at(-1)).toBe("not sent yet");
});

// The object is spread into the 401 below: empty, it ends the session for good; with soft_logout,
// the session can be resumed. The function signs in again in the way that fits.
test.each<[string, SessionState["kind"], object, (app: CoreApp) => Promise<CoreSession>]>([
  ["ended", "Ended", {}, (app) => app.loginWithPassword(proxy.address, ada.userName, ada.password)],
  ["asked to sign in again", "SoftLoggedOut", { soft_logout: true }, (app) => app.resumeWithPassword(ada.password)],
])(
  "whom the reader banned as the homeserver %s is banned after the next sign-in",
  async (_, kind, how, signInAgain) => {
    const roomId = await ada.createRoom();
    const { app, session } = await signIn();
    await syncOf(session).reach("Running");
    await followRoom(session, roomId);
    const raiders = ["@one:talvero.test", "@two:talvero.test"];
    const refused: unknown[] = [];
    const limited = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 1000 } };
    // The bans are first put off, so that they are still to be done when the session ends.
    proxy.intercept((_, path) => (path.endsWith("/ban") ? limited : undefined));
    for (const raider of raiders) session.ban(roomId, raider).catch((error: unknown) => refused.push(error));
    await until(
      () => proxy.requests.some((request) => request.endsWith("/ban")),
      (isAsked) => isAsked,
    );
    const unknown = { status: 401, body: { errcode: "M_UNKNOWN_TOKEN", error: "expired", ...how } };
    const isAboutRaider = (path: string): boolean => path.endsWith("/ban") || path.includes("m.room.member/");
    // Starts anew after the wait for the first ban, so that it tells of a request that got the 401
    // and not of an earlier one.
    let hasAskedAgain = false;
    proxy.intercept((_, path) => {
      hasAskedAgain ||= isAboutRaider(path);
      return path.endsWith("/login") ? undefined : unknown;
    });
    await until(
      () => hasAskedAgain,
      (isAsked) => isAsked,
    );
    // The 401 must not be reported as a failed ban, as the bans are still to be carried out after
    // the next sign-in.
    expect(refused).toEqual([]);
    await reachEnd(session, kind);
    proxy.intercept(undefined);
    await signInAgain(app);
    const members = `/rooms/${encodeURIComponent(roomId)}/members?membership=ban`;
    const banned = async () =>
      (await ada.call<{ chunk: { state_key: string }[] }>("GET", members)).chunk.map((event) => event.state_key).sort();
    // The answer is sorted, and raiders is already in that order, so the comparison doesn't depend
    // on which ban went first.
    await expect.poll(banned).toEqual(raiders);
  },
);

test("what was said in a room just before it is left arrives there", async () => {
  const [room, space] = await Promise.all([ada.createRoom({ name: "Garden" }), ada.createRoom({ space: true })]);
  const channel = await ada.createRoom({ name: "bees", within: space });
  const { session } = await signIn();
  await syncOf(session).reach("Running");
  proxy.intercept((_, path) => (path.includes("/send/") ? "Late" : undefined));
  // Two ways out: leaving a room itself, and leaving the space around a channel, which must let
  // the channel's message go first too.
  for (const [roomId, leave] of [
    [room, () => session.leaveRoom(room)],
    [channel, () => session.leaveSpace(space)],
  ] as const) {
    const { timeline } = await followRoom(session, roomId);
    await timeline.composer().send("Goodbye");
    const began = performance.now();
    await leave();
    // Leaving waits for the message, but not without end.
    expect(performance.now() - began).toBeLessThan(25_000);
    const { chunk } = await ada.call<{ chunk: { content: { body?: string } }[] }>(
      "GET",
      `/rooms/${encodeURIComponent(roomId)}/messages?dir=b`,
    );
    expect(chunk.map(({ content }) => content.body)).toContain("Goodbye");
  }
});

test("a room that the homeserver asked to wait with is left by the next run", async () => {
  const room = await ada.createRoom({ name: "Garden" });
  const { app, session } = await signIn();
  await syncOf(session).reach("Running");
  // Resolves once the homeserver has put the leaving off. The app is closed within those 20
  // seconds, so this run can't finish it.
  const asked = new Promise<void>((resolve) => {
    proxy.intercept((_, path) => {
      if (!path.endsWith("/leave")) return undefined;
      resolve();
      return { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 20_000 } };
    });
  });
  session.leaveRoom(room).catch(() => undefined);
  await asked;
  await session.close();
  await app.close();
  proxy.intercept(undefined);
  await (await folder.open()).restore();
  const joined = () => ada.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  // Nobody asks to leave again after the restart, so an empty list means that the new run
  // remembered it.
  await expect.poll(async () => (await joined()).joined_rooms).toEqual([]);
});
