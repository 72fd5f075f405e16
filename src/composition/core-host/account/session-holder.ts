/*
 * Keeps a single core session and one `Account` value in step, and tells listeners of each change
 * to it. Restoring, signing in and resuming lead to `#begin`, which makes a record of the session
 * and opens its followers; `#end` takes the record away again, and its caller closes the session.
 * Requests to sign in, resume, reopen or leave check the account's kind before they go on, so
 * setting the account early is what shuts out a second request. Much runs across awaits: later
 * steps compare the record, or ask whether their attempt is still current, before they touch the
 * account.
 */
import type { BrowserLogin, CoreApp, CoreSession, Follower, SessionState } from "../../../matrix-core/interface.ts";
import type { CoreError } from "../../../shared/core-error.ts";
import type { FromCoreHost } from "../../../shared/core-host-messages.ts";
import type {
  Account,
  AccountTrouble,
  ResumeWay,
  SignedOutNotice,
  SignInWay,
} from "../../../shared/core-port/account.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { present } from "../../../shared/core-port/present.ts";
import { Listeners } from "../../../shared/listeners.ts";
import { Logger } from "../../../shared/log.ts";
import type { PendingWork } from "../pending-work.ts";
import { kindOf, refusal } from "../rejection.ts";
import { SignInRegistry } from "./sign-in-registry.ts";

const logger = new Logger("composition/core-host/account/session-holder");

type SignedIn = Extract<Account, { kind: "SignedIn" }>;

/**
 * The object itself serves as the token for one signed-in session: callbacks compare it with
 * `#signedIn`, so a report from an ended session is recognised even if the same user has signed in
 * again.
 */
interface SignedInRecord {
  readonly session: CoreSession;
  readonly userId: UserId;
  readonly followers: Follower[];
}

/** A session to which the reader has to sign in again. */
interface SoftLogout {
  readonly userId: UserId;
  readonly way: ResumeWay;
  /** This device has lost its keys. */
  readonly isKeyless: true | undefined;
  /** The old session's close, which never fails. Two sessions may not have the stores open at once. */
  readonly closed: Promise<void>;
}

const signedOut = (notice?: SignedOutNotice, homeserver?: string): Account =>
  present({ kind: "SignedOut" as const, notice, homeserver });
const cancelled = (): CoreError => refusal("the sign-in was cancelled", "LoginCancelled");
const isLost = (failure: unknown): boolean => kindOf(failure) === "SessionLost";

const TROUBLES: Readonly<Partial<Record<string, AccountTrouble>>> = {
  DiskFull: "DiskFull",
  NoSecretService: "KeyLocked",
  Damaged: "Damaged",
};

/**
 * Keeps the one session and the account's state: restoring, signing in by password or browser, soft log-outs and
 * resuming, signing out. Whatever the Matrix core reports for a session that is not the signed-in one is dropped.
 */
export class SessionHolder {
  readonly #app: CoreApp;
  readonly #work: PendingWork;
  readonly #toMain: (message: FromCoreHost) => void;
  readonly #accountListeners = new Listeners<[Account]>();
  readonly #endListeners = new Listeners<[]>();
  readonly #attempts = new SignInRegistry();
  #account: Account = { kind: "Restoring" };
  #signedIn: SignedInRecord | undefined;
  /**
   * Stays set during an attempt to resume, so that a failure or a cancel can lead back to it;
   * `#begin` clears it.
   */
  #softLogout: SoftLogout | undefined;
  #signingOut: Promise<void> | undefined;
  /** The last login that no browser could be opened for. */
  #unopened: BrowserLogin | undefined;

  constructor(app: CoreApp, work: PendingWork, toMain: (message: FromCoreHost) => void) {
    this.#app = app;
    this.#work = work;
    this.#toMain = toMain;
  }

  /** Calls the listener with the current account at once and after each change, until the function given back runs. */
  followAccount(listener: (account: Account) => void): () => void {
    const stop = this.#accountListeners.add(listener);
    listener(this.#account);
    return stop;
  }

  /** Calls the listener at each end of the signed-in session, before it is closed. */
  onSessionEnd(listener: () => void): () => void {
    return this.#endListeners.add(listener);
  }

  session(): CoreSession | undefined {
    return this.#signedIn?.session;
  }

  /** The signed-in session; a soft-logged-out one is none. */
  signedInSession(): CoreSession {
    const session = this.session();
    if (session === undefined) throw refusal("no session is signed in");
    return session;
  }

  async closeWaitsForBackup(): Promise<boolean> {
    return (await this.session()?.closeWaitsForBackup()) ?? false;
  }

  /** The session turns to the homeserver once `isShown` completes. */
  async restore(isShown?: Promise<void>): Promise<void> {
    try {
      const session = await this.#app.restore(isShown);
      if (session === undefined) this.#setAccount(signedOut());
      else {
        const standIn = await session.takeStandIn();
        await this.#begin(session);
        // The session can have ended while `#begin` waited for the alerts, and then main is not
        // told.
        if (standIn !== undefined && this.#signedIn) this.#toMain({ type: "standIn", standIn });
      }
    } catch (error) {
      logger.warn("the stored session could not be restored", { error });
      // A lost session leaves nothing to open, so the reader may sign in again at once. After
      // other failures the account waits for `reopen` or `leave`.
      if (isLost(error)) this.#setAccount(signedOut("SessionLost"));
      else this.#setAccount({ kind: "Unavailable", trouble: TROUBLES[kindOf(error) ?? "Failed"] ?? "Failed" });
    }
  }

  async reopen(): Promise<void> {
    this.#demandUnavailable();
    await this.restore();
    // `restore` doesn't throw such a failure but sets the account, so the outcome is read from
    // there. A session found lost is no failure here: the account is then `SignedOut` with its
    // notice.
    if (this.#account.kind === "Unavailable") throw refusal("the account can still not be opened");
  }

  leave(): void {
    this.#demandUnavailable();
    this.#setAccount(signedOut());
  }

  async signInWay(homeserver: string): Promise<SignInWay> {
    this.#demandSignedOut();
    const attempt = this.#attempts.start();
    const tell = (step: "KeyStore" | "AskingServer"): void => {
      // A step that the core reports after a cancel would otherwise put `SigningIn` over the
      // account that the cancel has set.
      if (this.#attempts.isCurrent(attempt)) this.#setAccount({ kind: "SigningIn", step });
    };
    tell("AskingServer");
    const asking = this.#app.signInWay(homeserver, tell);
    // Waits for either outcome without throwing, so that the account is back at `SignedOut` before
    // the caller gets the way or the error. The sign-in that follows is refused in any other
    // state.
    await Promise.allSettled([asking]);
    // A cancel has set the account already.
    if (!this.#attempts.isCurrent(attempt)) throw cancelled();
    this.#setAccount(signedOut());
    return asking;
  }

  async signInWithPassword(homeserver: string, user: string, password: string): Promise<void> {
    this.#demandSignedOut();
    this.#setAccount({ kind: "SigningIn", step: "Password" });
    await this.#begin(await this.#orGoBack(() => this.#app.loginWithPassword(homeserver, user, password)));
  }

  async resumeWithPassword(password: string): Promise<void> {
    const { userId, isKeyless, closed } = this.#demandSoftLogout();
    // Set before the wait for `closed`, so that a second request to resume is refused in the
    // meantime.
    this.#setAccount(present({ kind: "SigningIn" as const, step: "Password" as const, userId, isKeyless }));
    const session = await this.#orGoBack(async () => {
      await closed;
      return this.#app.resumeWithPassword(password);
    });
    await this.#begin(session);
  }

  async signInWithBrowser(homeserver: string): Promise<void> {
    this.#demandSignedOut();
    await this.#runBrowserLogin(() => this.#app.startLogin(homeserver));
  }

  async resumeWithBrowser(): Promise<void> {
    const softLogout = this.#demandSoftLogout();
    await this.#runBrowserLogin(async () => {
      await softLogout.closed;
      return this.#app.startOAuthResume();
    }, softLogout);
  }

  /** Cancels what waits for the homeserver or the browser. Signing in by password can't be cancelled. */
  async cancelSignIn(): Promise<void> {
    if (this.#account.kind !== "SigningIn" || this.#account.step === "Password") return;
    // The account changes without waiting for the cancelling to finish. Whoever still awaits the
    // attempt finds it no longer current and throws `LoginCancelled`.
    const cancelling = this.#attempts.cancel();
    this.#setAccount(this.#beforeAttempt());
    await cancelling;
  }

  /** The system opened no browser for a sign-in's page, where nobody can finish it then. */
  browserFailed(url: string): void {
    const login = this.#attempts.loginAt(url);
    if (!login) return;
    // Has to be set before the cancel, because `#runBrowserLogin` compares its login with this one
    // when `finish` rejects.
    this.#unopened = login;
    this.#work.start("ending a sign-in without a browser", () => login.cancel());
  }

  /** Whoever asks again while it runs waits for the same one. */
  signOut(): Promise<void> {
    // Cleared on success and on failure alike, so a request after a failed sign-out starts a new
    // one.
    this.#signingOut ??= this.#signOut().finally(() => {
      this.#signingOut = undefined;
    });
    return this.#signingOut;
  }

  async #signOut(): Promise<void> {
    if (this.#account.kind === "SoftLoggedOut" && this.#softLogout) return this.#signOutSoftLoggedOut(this.#softLogout);
    const record = this.#end();
    if (record === undefined) throw refusal("no session is signed in");
    await this.#signOutAndClose(record.session);
  }

  /** Closes the session without signing it out. */
  async close(): Promise<void> {
    await this.#end()?.session.close();
  }

  #setAccount(account: Account): void {
    this.#account = account;
    this.#accountListeners.tell(account);
  }

  #demandSignedOut(): void {
    if (this.#account.kind !== "SignedOut") throw refusal("a session is signed in or under way");
  }

  #demandUnavailable(): void {
    if (this.#account.kind !== "Unavailable") throw refusal("no account waits to be opened");
  }

  #demandSoftLogout(): SoftLogout {
    // A sign-out of a soft-logged-out session leaves the account at `SoftLoggedOut` until the
    // session is restored, so the kind alone would still let a resume through.
    const isResumable = this.#account.kind === "SoftLoggedOut" && this.#signingOut === undefined;
    if (isResumable && this.#softLogout) return this.#softLogout;
    throw refusal("no session is soft-logged-out");
  }

  /** Where the account stood before an attempt to sign in or resume. */
  #beforeAttempt(): Account {
    if (this.#softLogout === undefined) return signedOut();
    const { userId, way, isKeyless } = this.#softLogout;
    return present({ kind: "SoftLoggedOut" as const, userId, way, isKeyless });
  }

  /** Sets the account to where a failed attempt leads. */
  #goBack(failure: unknown): void {
    // Without a soft log-out a failed sign-in goes back to plain `SignedOut`. With one, the reader
    // may try again, unless the session is lost and there is nothing to resume.
    if (this.#softLogout !== undefined && isLost(failure)) {
      this.#softLogout = undefined;
      this.#setAccount(signedOut("SessionLost"));
    } else {
      this.#setAccount(this.#beforeAttempt());
    }
  }

  async #orGoBack<Result>(attempt: () => Promise<Result>): Promise<Result> {
    try {
      return await attempt();
    } catch (error) {
      this.#goBack(error);
      throw error;
    }
  }

  /**
   * Runs one login from its start to the session. `start` makes the login, for a new sign-in or a
   * resume, and `resumed` is given in the second case, where it decides what the account shows and
   * whether a late session is signed out.
   */
  async #runBrowserLogin(start: () => Promise<BrowserLogin>, resumed?: SoftLogout): Promise<void> {
    const attempt = this.#attempts.start();
    const { userId, isKeyless } = resumed ?? {};
    this.#setAccount(present({ kind: "SigningIn" as const, step: "Browser" as const, userId, isKeyless }));
    let session: CoreSession;
    try {
      const login = await start();
      // A cancel during `start` found no login to cancel, so the login is cancelled here when it
      // arrives.
      if (!this.#attempts.keep(attempt, login)) {
        await login.cancel();
        throw cancelled();
      }
      try {
        this.#toMain({ type: "openBrowser", url: login.authorisationUrl() });
        session = await login.finish();
      } catch (error) {
        // A login cancelled for want of a browser rejects like one that the reader cancelled;
        // comparing the object tells them apart.
        throw login === this.#unopened ? refusal("no browser could be opened", "NoBrowser") : error;
      } finally {
        // Lets go of the login alone: the attempt has to stay current for the checks below.
        this.#attempts.release(attempt);
      }
    } catch (error) {
      // After a cancel the account is set already and may belong to a newer attempt, so `#goBack`
      // must not touch it.
      if (!this.#attempts.isCurrent(attempt)) throw cancelled();
      this.#goBack(error);
      throw error;
    }
    if (this.#attempts.isCurrent(attempt)) return this.#begin(session);
    // A late resume is closed without a sign-out, since that would end the session that the
    // account still offers to resume.
    if (resumed === undefined) await this.#signOutLate(session);
    await session.close();
    throw cancelled();
  }

  /** A new sign-in that finished after its cancel leaves nothing behind, neither here nor on the server. */
  async #signOutLate(session: CoreSession): Promise<void> {
    try {
      const confirmedByServer = await this.#app.signOut(session);
      logger.info("a sign-in finished after its cancel and is signed out", { confirmedByServer });
    } catch (error) {
      logger.error("a sign-in that finished after its cancel could not be signed out", { error });
    }
  }

  async #begin(session: CoreSession): Promise<void> {
    const record: SignedInRecord = { session, userId: session.userId(), followers: [] };
    const { userId } = record;
    this.#signedIn = record;
    this.#softLogout = undefined;
    let account: SignedIn = { kind: "SignedIn", userId, sync: "Idle" };
    // Builds on the last value, since sync and waits are reported apart: after sync `Running` and
    // `waitsUntilMs` 5000 the account carries both.
    const change = (news: Partial<Omit<SignedIn, "kind">>): void => {
      account = { ...account, ...news };
      if (this.#signedIn === record) this.#setAccount(account);
    };
    change({});
    try {
      this.#hold(
        record,
        session.followState((state) => this.#takeState(record, state)),
      );
      this.#hold(
        record,
        session.followSync((sync) => change({ sync })),
      );
      this.#hold(
        record,
        session.followWaits((waitsUntilMs) => change({ waitsUntilMs })),
      );
      this.#hold(record, session.keepChannelsJoined());
      this.#hold(record, await session.followAlerts((alert) => this.#toMain({ type: "alert", alert })));
    } catch (error) {
      // If a report has ended the session during the wait, that path has set the account and
      // closes the session, so neither is done twice.
      if (this.#signedIn === record) {
        this.#end();
        this.#setAccount(signedOut());
        await session.close();
      }
      throw error;
    }
  }

  /** Keeps a follower for as long as the record is the signed-in one; it may have ended while the follower opened. */
  #hold(record: SignedInRecord, follower: Follower): void {
    if (this.#signedIn === record) record.followers.push(follower);
    else follower.close();
  }

  #takeState(record: SignedInRecord, state: SessionState): void {
    if (this.#signedIn !== record) return;
    if (state.kind === "SoftLoggedOut" || state.kind === "KeysLost") {
      this.#takeSoftLogout(record, state.kind === "KeysLost" || undefined);
    } else if (state.kind === "StoreDamaged") {
      logger.warn("the session's store is damaged, and the session is opened anew");
      this.#end();
      this.#setAccount({ kind: "Restoring" });
      // Restoring must wait for the close, because both need the stores; this callback can't be
      // awaited, so the two steps run as pending work.
      this.#work.start("opening the session anew", async () => {
        await record.session.close();
        await this.restore();
      });
    } else if (state.kind === "Ended") {
      const { reason } = state;
      logger.warn("the homeserver ended the session", { reason });
      this.#end();
      const isOwn = reason === "SignedOut";
      this.#setAccount(isOwn ? signedOut() : signedOut("SessionEnded", record.session.homeserver()));
      this.#work.start("closing the ended session", () => this.#closeForGood(record.session));
    }
  }

  #takeSoftLogout({ session, userId }: SignedInRecord, isKeyless: true | undefined): void {
    if (isKeyless) logger.warn("this device has lost its keys");
    else logger.warn("the homeserver soft-logged the session out");
    this.#end();
    // The close starts at once. Its failure is caught inside, so that a resume or sign-out that
    // awaits `closed` goes on regardless.
    const closed = (async () => {
      try {
        await session.close();
      } catch (error) {
        logger.warn("the soft-logged-out session could not be closed", { error });
      }
    })();
    this.#work.start("closing the soft-logged-out session", () => closed);
    this.#softLogout = { userId, way: session.resumeWay(), isKeyless, closed };
    this.#setAccount(this.#beforeAttempt());
  }

  /** Lets go of the signed-in session and tells everybody who works on it; who asked for the end closes it. */
  #end(): SignedInRecord | undefined {
    const record = this.#signedIn;
    if (record === undefined) return undefined;
    // Unset first, so that a listener that asks for the session gets none, and a late report is
    // dropped.
    this.#signedIn = undefined;
    this.#endListeners.tell();
    for (const follower of record.followers.splice(0)) follower.close();
    return record;
  }

  /** The stored session has to be opened again, since only an open session can be signed out. */
  async #signOutSoftLoggedOut({ closed }: SoftLogout): Promise<void> {
    await closed;
    let session: CoreSession | undefined;
    try {
      session = await this.#app.restore();
    } catch (error) {
      // A lost session counts as signed out. Another failure is thrown while `#softLogout` is
      // still set, so the reader can ask again.
      if (!isLost(error)) throw error;
      logger.warn("the soft-logged-out session could not be restored for its sign-out", { error });
    }
    this.#softLogout = undefined;
    if (session === undefined) this.#setAccount(signedOut());
    else await this.#signOutAndClose(session);
  }

  async #signOutAndClose(session: CoreSession): Promise<void> {
    this.#setAccount({ kind: "SigningOut" });
    // Stays undefined when the sign-out throws; `ServerNotReached` is for an answer of false.
    let notice: SignedOutNotice | undefined;
    try {
      const confirmedByServer = await this.#app.signOut(session);
      logger.info("the session is signed out", { confirmedByServer });
      if (!confirmedByServer) notice = "ServerNotReached";
    } finally {
      // The nested `finally` blocks bring the account to `SignedOut` even if both sign-out and
      // close fail, so it can't stay at `SigningOut`. In that case the caller gets the close's
      // error.
      try {
        await this.#closeForGood(session);
      } finally {
        this.#setAccount(signedOut(notice));
      }
    }
  }

  async #closeForGood(session: CoreSession): Promise<void> {
    try {
      await session.close();
    } finally {
      this.#toMain({ type: "sessionClosed" });
    }
  }
}
