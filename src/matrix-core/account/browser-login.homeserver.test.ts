/*
 * Signs in through the browser way against the homeserver that the test run provides. The app's
 * requests go to the proxy, which can put another answer in place of the real one, and from there
 * to the sign-in page; the page can also let tokens expire and counts renewals. Each test has its
 * own account, page, proxy and folder. Most of them sign in, wait until the sync runs, disturb
 * something and then look at the states the session reported.
 */
import { afterEach, beforeEach, expect, inject, onTestFinished, test, vi } from "vitest";
import type { SyncState } from "../../shared/core-port/account.ts";
import { type CoreFolder, coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { until } from "../../testing/plain-session.ts";
import { openSignInPage, type SignInPage } from "../../testing/sign-in-page.ts";
import type { CoreApp, CoreSession, SessionState } from "../interface.ts";

let ada: TestAccount;
let page: SignInPage;
/** The way to the page. */
let proxy: HomeserverProxy;
let folder: CoreFolder;

beforeEach(async () => {
  ada = await newAccount(inject("homeserver"), "ada");
  page = await openSignInPage(inject("homeserver"), ada);
  proxy = await openHomeserverProxy(page.address);
  folder = coreFolder();
});
afterEach(async () => {
  await folder.remove();
  await proxy.close();
  await page.close();
});

/**
 * A plain fetch plays the browser. The sign-in completes through that visit, so finish() is
 * started before it and awaited after it.
 */
const signIn = async (): Promise<{ app: CoreApp; session: CoreSession }> => {
  const app = await folder.open();
  const login = await app.startLogin(proxy.address);
  const finished = login.finish();
  expect((await fetch(login.authorisationUrl())).status).toBe(200);
  return { app, session: await finished };
};

test("signs in also where the homeserver is out of reach for a moment after its page", async () => {
  const answers = [
    { status: 502, body: "Bad gateway" },
    "Lost" as const,
    { status: 429, body: { retry_after_ms: 10 } },
  ];
  // Each whoami request takes one answer off the list. The fourth finds it empty, gets undefined
  // and so reaches the homeserver; the empty list at the end proves that all three failures were
  // met.
  proxy.intercept((_, path) => (path.endsWith("/account/whoami") ? answers.shift() : undefined));
  expect((await signIn()).session.userId()).toBe(ada.userId);
  expect(answers).toEqual([]);
});

/** What a session tells of itself: its end, and how the sync goes. */
const followed = (session: CoreSession) => {
  const ends: SessionState[] = [];
  const syncs: SyncState[] = [];
  session.followState((state) => ends.push(state));
  session.followSync((state) => syncs.push(state));
  // Goes by the newest state alone: after Running and then Error it waits for the next Running.
  const runs = () =>
    until(
      () => [syncs.at(-1), ends],
      ([state]) => state === "Running",
    );
  return { ends, syncs, runs };
};

test("signs in on the homeserver's page, renews the session and signs out", async () => {
  const { app, session } = await signIn();
  expect(await app.signInWay(proxy.address)).toBe("Browser");
  expect(session.userId()).toBe(ada.userId);
  await followed(session).runs();
  page.expire();
  // Both calls meet the expired token at once and have to share one renewal, as the count of 1
  // shows.
  await Promise.all([session.devices(), session.devices()]);
  expect(page.renewals()).toBe(1);
  expect(await app.signOut(session)).toBe(true);
  expect([...page.revoked].sort()).toEqual(["access_token", "refresh_token"]);
});

const METADATA = "/_matrix/client/v1/auth_metadata";
const LIMITED = { errcode: "M_LIMIT_EXCEEDED", error: "Too many requests", retry_after_ms: 200 };

test.each<[fault: string, path: string, answer: ReturnType<Parameters<HomeserverProxy["intercept"]>[0] & {}>]>([
  ["its way to sign in can't be asked for", METADATA, { status: 500, body: { errcode: "M_UNKNOWN", error: "no" } }],
  ["it has too many questions", METADATA, { status: 429, body: LIMITED }],
  ["another page stands in the tokens' place", "/token", { status: 200, body: "<h1>Welcome to the hotel</h1>" }],
  ["new tokens are lost on their way", "/token", "Lost"],
])("waits, says so and goes on where %s, in use and at a start", async (_, path, answer) => {
  const { app, session } = await signIn();
  const inUse = followed(session);
  await inUse.runs();

  const goesOn = async ({ syncs, ends, runs }: typeof inUse): Promise<void> => {
    await until(
      () => [syncs, ends],
      () => ends.length > 0 || syncs.some((state) => state === "Error" || state === "Offline"),
    );
    proxy.intercept(undefined);
    await runs();
    expect(ends).toEqual([]);
  };
  // The fault is in place before the tokens expire, so that the renewal which follows can't slip
  // past it.
  const fail = (): void => {
    proxy.intercept((_, asked) => (asked === path ? answer : undefined));
    page.expire();
  };
  fail();
  await goesOn(inUse);
  await session.close();
  await app.close();

  // The fault is set again because goesOn() took it away. Now it is there from the first request
  // after a start, and restore() must still give a session.
  fail();
  const restored = (await (await folder.open()).restore()) as CoreSession;
  await goesOn(followed(restored));
  expect((await restored.devices()).filter((device) => device.isThisDevice)).toHaveLength(1);
});

test("heeds no clock", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { session } = await signIn();
  const { ends, runs } = followed(session);
  await runs();
  const now = Date.now();
  // The hours count from the same moment, so the clock jumps one ahead, back, one behind and back.
  // Only Date is faked and timers run on. One renewal for each of the four expiries means that the
  // clock neither brings on a renewal nor holds one up.
  for (const hours of [1, 0, -1, 0]) {
    vi.setSystemTime(now + hours * 3_600_000);
    page.expire();
    await session.devices();
  }
  expect(page.renewals()).toBe(4);
  expect(ends).toEqual([]);
});

// The page is reached through a function because it doesn't exist yet when this table is built.
test.each([
  ["", async () => undefined],
  [", also as a device that was signed out meanwhile", () => page.signOut()],
])("where it may have used the refresh token up itself, goes on after a sign-in%s", async (_, meanwhile) => {
  const { app, session } = await signIn();
  const { ends, runs } = followed(session);
  await runs();
  // An empty list asks for the keys of all the account's devices. As text they can be compared
  // before and after.
  const deviceKeys = async () => {
    const asked = { device_keys: { [ada.userId]: [] } };
    const { device_keys } = await ada.call<{ device_keys: Record<string, object> }>("POST", "/keys/query", asked);
    return Object.values(device_keys[ada.userId] ?? {}).map((keys) => JSON.stringify(keys));
  };
  await expect.poll(deviceKeys).toHaveLength(1);
  const before = await deviceKeys();

  page.beStrict();
  let hasLost = false;
  // Only the first request for tokens is lost. The next one reaches the page, and its outcome must
  // be a soft logout, which keeps the stored session for the sign-in below.
  proxy.intercept((_, path) => {
    if (path !== "/token" || hasLost) return undefined;
    hasLost = true;
    return "Lost";
  });
  page.expire();
  await until(
    () => ends,
    ([state]) => state !== undefined,
  );
  expect(ends).toEqual([{ kind: "SoftLoggedOut" }]);
  expect(session.resumeWay()).toBe("Browser");
  await session.close();
  await meanwhile();

  // The stored device id goes along with this sign-in, as resumeStored() refuses another device
  // while the keys are there. So the count of devices stays at two and the published keys are the
  // same as before.
  const again = await app.startOAuthResume();
  const resumed = again.finish();
  await fetch(again.authorisationUrl());
  await followed(await resumed).runs();
  expect((await (await resumed).devices()).filter((device) => device.isThisDevice)).toHaveLength(1);
  expect((await ada.call<{ devices: object[] }>("GET", "/devices")).devices).toHaveLength(2);
  await expect.poll(deviceKeys).toEqual(before);
});

test("a sign-out from elsewhere leaves nothing behind", async () => {
  const { app, session } = await signIn();
  const { ends, runs } = followed(session);
  await runs();
  await page.signOut();
  await until(
    () => ends,
    ([state]) => state?.kind === "Ended",
  );
  // The stored account is retired while the session closes, so restore() is asked only after that.
  await session.close();
  expect(await app.restore()).toBeUndefined();
});

test("listens for the one right answer only, and no longer than it must", async () => {
  const app = await folder.open();
  const login = await app.startLogin(page.address);
  const address = new URL(login.authorisationUrl()).searchParams.get("redirect_uri") ?? "";
  // Wrapped before anything can fail, so that the rejection caused by cancel() is already handled.
  const finished = failureKind(login.finish());
  // In turn: no parameters, a code without state, a wrong state, and another path. Each gets a 404
  // and leaves the sign-in waiting, since it is cancel() that ends it.
  for (const wrong of ["", "?code=stolen", "?code=stolen&state=guessed", "elsewhere?code=x&state=y"]) {
    expect((await fetch(`${address}${wrong}`)).status).toBe(404);
  }
  await login.cancel();
  expect(await finished).toBe("LoginCancelled");
  await expect(fetch(address)).rejects.toThrow();
  expect(await app.restore()).toBeUndefined();
});
