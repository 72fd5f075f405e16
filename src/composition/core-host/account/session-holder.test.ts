/*
 * Drives a page's requests against a scripted core and checks, side by side, the account items
 * that the page follows, the calls that reach the core, and the messages sent to main. Answers are
 * scripted first with `gives` or `refuses`, or kept open with `holds`, so that a cancel, a second
 * request or a report from the session can fall in between. `turns` lets pending promises run on
 * before the next expectation. Several tests use `forget` to drop the calls of the setup, so that
 * they can compare the rest of the list exactly.
 */
import { describe, expect, it } from "vitest";
import type { Account } from "../../../shared/core-port/account.ts";
import { runCoreHost, runSignedIn, turns } from "../../../testing/core-host-run.ts";
import { SCRIPTED_READER, ScriptedCoreModule } from "../../../testing/scripted-core-module.ts";

const SERVER = "example.org";
const CANCELLED = { kind: "LoginCancelled", message: "the sign-in was cancelled" };
const SOFT: Account = { kind: "SoftLoggedOut", userId: SCRIPTED_READER, way: "Password" };
const IDLE: Account = { kind: "SignedIn", userId: SCRIPTED_READER, sync: "Idle" };

/** A core host whose session the homeserver has just soft-logged out. */
async function runSoftLoggedOut() {
  const run = await runSignedIn();
  const account = run.page.follow("account");
  // Scripted before the state is told, because the holder asks the session for its resume way
  // while it handles that state.
  run.core.gives("session", "resumeWay", "Password");
  run.core.tells("session", "followState", { kind: "SoftLoggedOut" });
  await turns();
  // The calls of signing in and of closing the old session are dropped here, so a test sees just
  // those it causes itself.
  run.core.forget();
  return { ...run, account };
}

describe("the account at the start", () => {
  it("goes from restoring to the stored session", async () => {
    const core = new ScriptedCoreModule();
    // Holding the restore back lets the page follow while the account still stands at `Restoring`;
    // otherwise that first item would be missed.
    const stored = core.holds("app", "restore");
    const { page } = await runCoreHost(core);
    const account = page.follow("account");
    stored.gives(core.object("session"));
    await turns();
    core.tells("session", "followSync", "Running");
    expect(account.items).toEqual([{ kind: "Restoring" }, IDLE, { ...IDLE, sync: "Running" }]);
  });

  it.each([
    ["SessionLost", { kind: "SignedOut", notice: "SessionLost" }],
    ["DiskFull", { kind: "Unavailable", trouble: "DiskFull" }],
    ["NoSecretService", { kind: "Unavailable", trouble: "KeyLocked" }],
    ["Store", { kind: "Unavailable", trouble: "Failed" }],
  ])("tells a stored session that fails with %s from none", async (kind, expected) => {
    const { page } = await runCoreHost(new ScriptedCoreModule().refuses("app", "restore", kind));
    expect(page.follow("account").items).toEqual([expected]);
  });

  it("is opened at last, or left by the reader, who alone decides that", async () => {
    const core = new ScriptedCoreModule().refuses("app", "restore", "DiskFull");
    const { page } = await runCoreHost(core);
    const account = page.follow("account");
    await expect(page.request("signInWay", SERVER)).rejects.toThrow("a session is signed in or under way");
    // The restore is still scripted to fail. It reports that through the account alone, and the
    // request rejects because the account is `Unavailable` afterwards.
    await expect(page.request("reopenAccount")).rejects.toThrow("can still not be opened");
    core.gives("app", "restore", core.object("session"));
    await page.request("reopenAccount");
    expect(account.items.at(-1)).toEqual(IDLE);

    // Leaving needs an account that is `Unavailable`, and the first host is signed in by now, so a
    // second one is set up.
    const other = await runCoreHost(new ScriptedCoreModule().refuses("app", "restore", "Damaged"));
    await other.page.request("leaveAccount");
    expect(other.page.follow("account").items).toEqual([{ kind: "SignedOut" }]);
  });
});

describe("signing in", () => {
  it("stands signed out again before the way is answered", async () => {
    const { core, page } = await runCoreHost();
    const way = core.holds("app", "signInWay");
    const account = page.follow("account");
    const asking = page.request("signInWay", SERVER);
    await turns();
    // The holder hands the core a callback as second argument; calling it here plays the core's
    // report of a further step.
    const [, onStep] = core.lastArgs("app", "signInWay") as [string, (step: string) => void];
    onStep("KeyStore");
    way.gives("Browser");
    expect(await asking).toBe("Browser");
    expect(account.items.slice(1)).toEqual([
      { kind: "SigningIn", step: "AskingServer" },
      { kind: "SigningIn", step: "KeyStore" },
      { kind: "SignedOut" },
    ]);
    // The answer comes last, after the account is back at `SignedOut`. A page that signs in on
    // receiving it is therefore not refused.
    expect(page.received.at(-1)?.type).toBe("answer");
  });

  it("is refused while a session is signed in", async () => {
    const { core, page } = await runSignedIn();
    await expect(page.request("signInWay", SERVER)).rejects.toThrow("a session is signed in or under way");
    expect(core.calls).toEqual([]);
  });

  it("drops the way that comes after a cancel", async () => {
    const { core, page } = await runCoreHost();
    const way = core.holds("app", "signInWay");
    const account = page.follow("account");
    const asking = page.request("signInWay", SERVER);
    await page.request("cancelSignIn");
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut" });
    way.gives("Password");
    await expect(asking).rejects.toMatchObject(CANCELLED);
    // `SignedOut`, `SigningIn`, `SignedOut`: the late answer must not add a fourth item.
    expect(account.items).toHaveLength(3);
  });

  it("goes through the system's browser", async () => {
    const { page, toMain } = await runCoreHost();
    const account = page.follow("account");
    await page.request("signInWithBrowser", SERVER);
    expect(toMain.at(-1)).toEqual({ type: "openBrowser", url: "https://example.org/login" });
    expect(account.items.slice(1)).toEqual([{ kind: "SigningIn", step: "Browser" }, IDLE]);
  });

  it("fails when the system opens no browser for it, and not for the one before", async () => {
    const { core, host, page, toMain } = await runCoreHost();
    const account = page.follow("account");
    const finished = core.holds("login", "finish");
    const signingIn = page.request("signInWithBrowser", SERVER);
    await turns();
    host.browserFailed("https://example.org/earlier");
    expect(core.calls).not.toContain("login.cancel");
    const asked = toMain.at(-1);
    // The url is read back from the message to main, as the holder finds the login by it; the
    // check of `type` narrows the message first.
    host.browserFailed(asked?.type === "openBrowser" ? asked.url : "");
    expect(core.calls).toContain("login.cancel");
    // The core itself reports a cancelled login here. The holder turns this into `NoBrowser`
    // because it remembers which login had no browser.
    finished.refuses("LoginCancelled");
    await expect(signingIn).rejects.toMatchObject({ kind: "NoBrowser" });
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut" });
  });

  it("signs a session out that the browser gives after the cancel", async () => {
    const { core, page } = await runCoreHost();
    const finished = core.holds("login", "finish");
    const account = page.follow("account");
    const signingIn = page.request("signInWithBrowser", SERVER);
    await turns();
    await page.request("cancelSignIn");
    core.forget();
    finished.gives(core.object("session"));
    await expect(signingIn).rejects.toMatchObject(CANCELLED);
    // The reader has been told that the sign-in is cancelled, so the late session is ended at the
    // server and then closed; signing out comes first because it needs an open session.
    expect(core.calls).toEqual(["app.signOut", "session.close"]);
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut" });
  });

  it("cancels a login that was still being started", async () => {
    const { core, page } = await runCoreHost();
    // While `startLogin` is held there is no login object yet that the cancel could reach. The
    // holder has to cancel it once it arrives.
    const started = core.holds("app", "startLogin");
    const signingIn = page.request("signInWithBrowser", SERVER);
    await page.request("cancelSignIn");
    started.gives(core.object("login"));
    await expect(signingIn).rejects.toMatchObject(CANCELLED);
    expect(core.calls.slice(-2)).toEqual(["app.startLogin", "login.cancel"]);
  });

  it("by password can't be cancelled", async () => {
    const { core, page } = await runCoreHost();
    const session = core.holds("app", "loginWithPassword");
    const account = page.follow("account");
    const signingIn = page.request("signInWithPassword", SERVER, "ada", "secret");
    await page.request("cancelSignIn");
    expect(account.items.at(-1)).toEqual({ kind: "SigningIn", step: "Password" });
    session.gives(core.object("session"));
    await signingIn;
    expect(account.items.at(-1)).toEqual(IDLE);
  });

  it("closes a session that can't be followed", async () => {
    const { core, page } = await runCoreHost();
    // `followAlerts` is opened last, so its failure leaves four followers that are open already
    // and have to be closed.
    core.refuses("session", "followAlerts", "Failed");
    const account = page.follow("account");
    await expect(page.request("signInWithPassword", SERVER, "ada", "secret")).rejects.toMatchObject({ kind: "Failed" });
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut" });
    expect(core.calls.slice(-5)).toEqual([
      "session.followState closed",
      "session.followSync closed",
      "session.followWaits closed",
      "session.keepChannelsJoined closed",
      "session.close",
    ]);
  });
});

describe("a session that the homeserver ends", () => {
  // The reason `SignedOut` counts as the reader's own sign-out and gets no notice. With another
  // reason, such as `UnknownToken`, the account names the homeserver.
  it.each([
    ["SignedOut", { kind: "SignedOut" }],
    ["UnknownToken", { kind: "SignedOut", notice: "SessionEnded", homeserver: "kitchen.example" }],
  ])("for the reason %s", async (reason, expected) => {
    const { core, page } = await runSignedIn();
    core.gives("session", "homeserver", "kitchen.example");
    const account = page.follow("account");
    core.tells("session", "followState", { kind: "Ended", reason });
    await turns();
    expect(account.items.at(-1)).toEqual(expected);
    expect(core.calls.at(-1)).toBe("session.close");
  });

  it("softly keeps the reader and the way to sign in again", async () => {
    const { core, page, account } = await runSoftLoggedOut();
    expect(account.items.at(-1)).toEqual(SOFT);
    core.refuses("app", "resumeWithPassword", "WrongPassword");
    await expect(page.request("resumeWithPassword", "x")).rejects.toMatchObject({ kind: "WrongPassword" });
    // A wrong password leads back to where the account stood, with the same way, so the reader can
    // try again.
    expect(account.items.slice(-2)).toEqual([{ kind: "SigningIn", step: "Password", userId: SCRIPTED_READER }, SOFT]);
    // `SessionLost` is different: nothing is left to resume, so the account must not go back to
    // `SoftLoggedOut`.
    core.refuses("app", "resumeWithPassword", "SessionLost");
    await expect(page.request("resumeWithPassword", "x")).rejects.toMatchObject({ kind: "SessionLost" });
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut", notice: "SessionLost" });
  });

  it("or whose store is damaged is closed and opened anew", async () => {
    const { core, page } = await runSignedIn();
    const account = page.follow("account");
    core.tells("session", "followState", { kind: "StoreDamaged" });
    await turns();
    expect(account.items.slice(1)).toEqual([{ kind: "Restoring" }, IDLE]);
    expect(core.calls.indexOf("app.restore")).toBeGreaterThan(core.calls.indexOf("session.close"));
  });

  it("or that has lost its keys waits for a new sign-in, and says why all the while", async () => {
    const { core, page } = await runSignedIn();
    core.gives("session", "resumeWay", "Password").refuses("app", "resumeWithPassword", "WrongPassword");
    const account = page.follow("account");
    core.tells("session", "followState", { kind: "KeysLost" });
    await turns();
    const lost = { ...SOFT, isKeyless: true };
    expect(account.items.at(-1)).toEqual(lost);
    await expect(page.request("resumeWithPassword", "x")).rejects.toMatchObject({ kind: "WrongPassword" });
    const signingIn = { kind: "SigningIn", step: "Password", userId: SCRIPTED_READER, isKeyless: true };
    expect(account.items.slice(-2)).toEqual([signingIn, lost]);
  });

  it("softly is only closed when the browser resumes it after a cancel", async () => {
    const { core, page, account } = await runSoftLoggedOut();
    const finished = core.holds("login", "finish");
    const resuming = page.request("resumeWithBrowser");
    await turns();
    await page.request("cancelSignIn");
    core.forget();
    finished.gives(core.object("session"));
    await expect(resuming).rejects.toMatchObject(CANCELLED);
    // No `app.signOut` here, unlike after a cancelled new sign-in: it would end the session that
    // the account still offers to resume.
    expect(core.calls).toEqual(["session.close"]);
    expect(account.items.at(-1)).toEqual(SOFT);
  });

  it("softly is resumed only once the old session is closed", async () => {
    const run = await runSignedIn();
    // While the close is held the account already says `SoftLoggedOut`, so the reader can ask to
    // resume too early; the request has to wait instead of being refused.
    const closed = run.core.holds("session", "close");
    run.core.tells("session", "followState", { kind: "SoftLoggedOut" });
    const resuming = run.page.request("resumeWithPassword", "x");
    await turns();
    expect(run.core.calls).not.toContain("app.resumeWithPassword");
    closed.gives(undefined);
    await resuming;
    expect(run.core.calls).toContain("app.resumeWithPassword");
  });
});

describe("signing out", () => {
  it.each([
    [true, { kind: "SignedOut" }],
    [false, { kind: "SignedOut", notice: "ServerNotReached" }],
  ])("ends the streams, then the session; confirmed by the server: %s", async (confirmed, expected) => {
    const { core, page, toMain } = await runSignedIn();
    core.gives("app", "signOut", confirmed);
    const account = page.follow("account");
    const friends = page.follow("friends");
    await turns();
    core.forget();
    await page.request("signOut");
    expect(friends.end).toBe("Ended");
    // The friends stream, opened on top of the session, ends before the holder's own followers do,
    // and both before the core is asked to sign out.
    expect(core.calls[0]).toBe("session.followFriends closed");
    expect(core.calls.slice(-2)).toEqual(["app.signOut", "session.close"]);
    // An `end` of undefined means that the account's stream goes on, unlike the friends': it has
    // to tell what comes after the session.
    expect([account.items.slice(-2), account.end]).toEqual([[{ kind: "SigningOut" }, expected], undefined]);
    expect(toMain.at(-1), "what the desktop shows of the reader's goes too").toEqual({ type: "sessionClosed" });
  });

  it("is done once, however often the reader asks, and nobody resumes meanwhile what it opened", async () => {
    const { core, page, account } = await runSoftLoggedOut();
    const confirmed = core.holds("app", "signOut");
    const restored = core.holds("app", "restore");
    const asked = [page.request("signOut"), page.request("signOut")];
    // The account still reads `SoftLoggedOut` while the restore is held, so the running sign-out
    // is what refuses this.
    await expect(page.request("resumeWithPassword", "x")).rejects.toThrow("no session is soft-logged-out");
    restored.gives(core.object("session"));
    await turns();
    // By now the account is at `SigningOut`; this third request joins the same run, which the
    // single `app.signOut` below shows.
    asked.push(page.request("signOut"));
    confirmed.gives(true);
    await Promise.all(asked);
    expect(core.calls).toEqual(["app.restore", "app.signOut", "session.close"]);
    expect(account.items.at(-1)).toEqual({ kind: "SignedOut" });
  });

  it("closes the session also when the sign-out fails", async () => {
    const { core, page } = await runSignedIn();
    core.refuses("app", "signOut", "Server");
    const account = page.follow("account");
    await expect(page.request("signOut")).rejects.toMatchObject({ kind: "Server" });
    // No notice here: `ServerNotReached` stands for an answer of false, not for a rejected call.
    expect([account.items.at(-1), core.calls.at(-1)]).toEqual([{ kind: "SignedOut" }, "session.close"]);
  });

  // With `SessionLost` there is nothing to sign out any more, which counts as success. After the
  // `Store` failure the soft log-out stands, so that the reader can ask again.
  it.each([
    ["SessionLost", { kind: "SignedOut" }, true],
    ["Store", SOFT, false],
  ])("of a soft-logged-out session whose restore fails with %s", async (kind, expected, succeeds) => {
    const { core, page, account } = await runSoftLoggedOut();
    core.refuses("app", "restore", kind);
    expect(
      await page.request("signOut").then(
        () => true,
        () => false,
      ),
    ).toBe(succeeds);
    expect(account.items.at(-1)).toEqual(expected);
  });
});
