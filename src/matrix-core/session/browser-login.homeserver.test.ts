/*
 * Takes one browser sign-in through its whole course: login, token renewal, a soft log-out, a
 * resume on the same device and a final sign-out. A second test sends wrong answers to the login's
 * redirect address and then cancels it. In both, `finish` is called before anything is fetched,
 * and the test's own fetches take the place of the reader's browser. Account, page and folder are
 * made anew before each test.
 */
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { type CoreFolder, coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { until } from "../../testing/plain-session.ts";
import { openSignInPage, type SignInPage } from "../../testing/sign-in-page.ts";
import type { CoreSession, SessionState } from "../interface.ts";

let ada: TestAccount;
let page: SignInPage;
let folder: CoreFolder;

beforeEach(async () => {
  ada = await newAccount(inject("homeserver"), "ada");
  page = await openSignInPage(inject("homeserver"), ada);
  folder = coreFolder();
});
afterEach(async () => {
  await folder.remove();
  await page.close();
});

const runs = (session: CoreSession) => {
  let sync = "";
  session.followSync((state) => {
    sync = state;
  });
  return until(
    () => sync,
    (state) => state === "Running",
  );
};

test("signs in on the homeserver's page, renews the session, and goes on with the same device after a log-out", async () => {
  const app = await folder.open();
  expect(await app.signInWay(page.address)).toBe("Browser");
  const login = await app.startLogin(page.address);
  // Not awaited yet: it completes only through the fetch of the authorisation URL below, so
  // awaiting it here would hang.
  const finished = login.finish();
  expect((await fetch(login.authorisationUrl())).status).toBe(200);
  const session = await finished;
  expect(session.userId()).toBe(ada.userId);
  await runs(session);

  // The device list must still arrive after this, and the count of 1 shows that a single renewal
  // was enough for it.
  page.expire();
  await session.devices();
  expect(page.renewals()).toBe(1);
  const states: SessionState[] = [];
  // Registered before the page forgets the session, so that the change of state can't be missed.
  session.followState((state) => states.push(state));
  page.forget();
  // Which failure it is doesn't matter here: the call is made to let the session find out that it
  // is logged out.
  await failureKind(session.devices());
  await until(
    () => states,
    ([state]) => state?.kind === "SoftLoggedOut",
  );
  expect(session.resumeWay()).toBe("Browser");
  await session.close();

  const again = await app.startOAuthResume();
  const resumed = again.finish();
  await fetch(again.authorisationUrl());
  await runs(await resumed);
  expect((await (await resumed).devices()).filter((device) => device.isThisDevice)).toHaveLength(1);
  // The account still has two devices; a resume that signed in as a new one would make it three.
  expect((await ada.call<{ devices: object[] }>("GET", "/devices")).devices).toHaveLength(2);

  expect(await app.signOut(await resumed)).toBe(true);
  expect([...page.revoked].sort()).toEqual(["access_token", "refresh_token"]);
});

test("listens for the one right answer only, and no longer than it must", async () => {
  const app = await folder.open();
  const login = await app.startLogin(page.address);
  const address = new URL(login.authorisationUrl()).searchParams.get("redirect_uri") ?? "";
  // Wrapped at once, so that the rejection caused by `cancel` already has a handler when it comes.
  const finished = failureKind(login.finish());
  // No code, a code without state, a wrong state, and another path. Each gets a 404 and must leave
  // the login waiting, which the later "LoginCancelled" proves.
  for (const wrong of ["", "?code=stolen", "?code=stolen&state=guessed", "elsewhere?code=x&state=y"]) {
    expect((await fetch(`${address}${wrong}`)).status).toBe(404);
  }
  await login.cancel();
  expect(await finished).toBe("LoginCancelled");
  await expect(fetch(address)).rejects.toThrow();
  expect(await app.restore()).toBeUndefined();
});
