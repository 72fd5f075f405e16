import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { AppServices } from "../app/app-services.ts";
import type { CoreApp, CoreSession } from "../interface.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { connect } from "../session/connection.ts";
import type { Tokens } from "../session/renewal.ts";
import { isDamage } from "../storage/database.ts";
import { type AccountFiles, AccountStore } from "./account-files.ts";
import { startBrowserLogin } from "./browser-login.ts";
import { type OpenSession, openSession } from "./core-session.ts";
import { findHomeserver } from "./discovery.ts";
import { logOutOn } from "./log-out.ts";
import type { SessionRecord } from "./own-file.ts";
import { logIn, signInWayOf } from "./password-login.ts";

const log = new Logger("matrix-core/account/accounts");

/** A secret service that is open answers sooner. One that is locked asks the reader for a password. */
const OPEN_SERVICE_MS = 700;

/** A session that ends holds the account's files for less. */
const END_LIMIT_MS = 60_000;

type AccountOperations = Pick<
  CoreApp,
  | "restore"
  | "signInWay"
  | "loginWithPassword"
  | "resumeWithPassword"
  | "startLogin"
  | "startOAuthResume"
  | "signOut"
  | "hasUnsent"
  | "endCalls"
>;

interface Accounts {
  readonly operations: AccountOperations;
  close(): Promise<void>;
}

/** Signing in, out and in again: the one session of the app and what is stored of it. */
export function openAccounts(root: string, secrets: SecretStore, app: AppServices): Accounts {
  const store = new AccountStore(root, secrets);
  const sessions = new Map<CoreSession, OpenSession>();
  /** Completes once the last session has let go of the account's files, which may go with it. */
  let areFilesFree = Promise.resolve();

  const begin = (files: AccountFiles, password?: string, isShown?: Promise<void>): CoreSession => {
    const closed = Promise.withResolvers<void>();
    const onClosed = async (): Promise<void> => {
      sessions.delete(open.session);
      if (open.endedBy === "Reader") app.forgetPlaces();
      try {
        if (open.endedBy === "Reader") await store.remove(files.record);
        else if (open.endedBy === "Homeserver") await store.retire(files.record);
      } finally {
        closed.resolve();
      }
    };
    const open = orClose(files, () => openSession(files, app, onClosed, password, isShown));
    sessions.set(open.session, open);
    areFilesFree = closed.promise;
    return open.session;
  };

  const beginNew = async (record: SessionRecord, tokens: Tokens, password?: string): Promise<CoreSession> => {
    const create = async (): Promise<AccountFiles> => {
      if (await within(END_LIMIT_MS, areFilesFree)) return store.create(record, tokens);
      throw new CoreError({ kind: "Failed", message: "another session is signed in" });
    };
    const files = await create().catch(async (error: unknown) => {
      await takeBack(record, tokens);
      throw store.failure(error);
    });
    app.forgetPlaces();
    log.info("a session is signed in", { userId: record.userId, deviceId: record.deviceId, way: record.way });
    return begin(files, password);
  };

  /** The files of the session that is signed in again, with its new tokens. */
  const resumeStored = async (answer: SessionRecord, tokens: Tokens, password?: string): Promise<CoreSession> => {
    const files = await store.open();
    if (!files) throw sessionLost();
    const { userId, deviceId, isKeyless } = files.record;
    // The stored keys are those of one device. Under another name they would be of no use, and harm both.
    if (answer.userId !== userId || (answer.deviceId !== deviceId && !isKeyless)) {
      files.close();
      await takeBack(answer, tokens);
      const kind = answer.userId === userId ? "LoginFailed" : "OtherAccount";
      throw new CoreError({ kind, message: "somebody else signed in, or another device" });
    }
    if (!isKeyless) return begin(files.signedInAgain(answer, tokens), password);
    const before = files.tokens();
    const renewed = await store.renew(files, answer, tokens).catch(async (error: unknown) => {
      files.close();
      await takeBack(answer, tokens);
      throw error;
    });
    void takeBack(files.record, before);
    log.info("the session goes on as a new device", { before: deviceId, now: answer.deviceId });
    return begin(renewed, password);
  };

  const ending = Promise.withResolvers<never>();
  ending.promise.catch(() => undefined);
  /** A call of a sign-in, which has no session yet whose calls could be ended. */
  const untilEnd = <Answer>(call: Promise<Answer>): Promise<Answer> => Promise.race([call, ending.promise]);

  const stored = (): SessionRecord => {
    const record = store.storedRecord();
    if (!record) throw sessionLost();
    return record;
  };

  const signOut = async (session: CoreSession): Promise<boolean> => {
    const open = sessions.get(session);
    if (!open) throw new CoreError({ kind: "Failed", message: "the session is closed" });
    return open.logOut();
  };

  const restoreStored = async (isShown?: Promise<void>): Promise<CoreSession | undefined> => {
    const files = await store.open();
    const session = files && begin(files, undefined, isShown);
    if (!session || !files.isSignedOut()) return session;
    log.info("a sign-out that the app's end broke off is finished");
    const leaving = signOut(session).finally(() => session.close());
    leaving.catch((error: unknown) => log.warn("a sign-out could not be finished", { error }));
    return undefined;
  };

  return {
    operations: {
      async restore(isShown) {
        const anew = (error: unknown): Promise<CoreSession | undefined> => {
          if (!isDamage(error)) throw error;
          // The opening found damage in the store, which is begun anew this time.
          return restoreStored();
        };
        return restoreStored(isShown)
          .catch(anew)
          .catch((error: unknown) => {
            throw store.failure(error);
          });
      },

      async signInWay(homeserver, onStep) {
        // Better now than after a password was typed.
        const check = secrets.check();
        if (!(await within(OPEN_SERVICE_MS, check))) {
          onStep?.("KeyStore");
          await untilEnd(check);
          onStep?.("AskingServer");
        }
        return untilEnd(findHomeserver(homeserver).then(signInWayOf));
      },

      async loginWithPassword(homeserver, user, password) {
        await secrets.check();
        const baseUrl = await untilEnd(findHomeserver(homeserver));
        const { tokens, ...answer } = await untilEnd(logIn(baseUrl, user, password, undefined));
        return beginNew({ ...answer, baseUrl, homeserver, way: "Password" }, tokens, password);
      },

      async resumeWithPassword(password) {
        const record = stored();
        const signingIn = logIn(record.baseUrl, record.userId, password, deviceToResume(record));
        const { tokens, ...answer } = await untilEnd(signingIn);
        return resumeStored({ ...record, ...answer }, tokens, password);
      },

      async startLogin(homeserver) {
        await secrets.check();
        const baseUrl = await untilEnd(findHomeserver(homeserver));
        return untilEnd(
          startBrowserLogin(baseUrl, undefined, ({ tokens, ...answer }) =>
            beginNew({ ...answer, baseUrl, homeserver, way: "Browser" }, tokens),
          ),
        );
      },

      async startOAuthResume() {
        const record = stored();
        return untilEnd(
          startBrowserLogin(record.baseUrl, deviceToResume(record), ({ tokens, ...answer }) =>
            resumeStored({ ...record, ...answer }, tokens),
          ),
        );
      },

      signOut,

      async hasUnsent() {
        const [open] = sessions.values();
        return open ? open.hasUnsent() : store.hasUnsent();
      },

      endCalls() {
        ending.reject(new CoreError({ kind: "Network", message: "the app ends" }));
        for (const { endCalls } of sessions.values()) endCalls();
      },
    },
    async close() {
      await Promise.all([...sessions.keys()].map((session) => session.close()));
      await areFilesFree;
    },
  };
}

/** Without its keys a device is nobody, and a new one takes its place. */
const deviceToResume = ({ deviceId, isKeyless }: SessionRecord): string | undefined =>
  isKeyless ? undefined : deviceId;

/** Files that no session took over must not stay open. */
function orClose<Result>(files: AccountFiles, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    files.close();
    throw error;
  }
}

/** Ends a sign-in that nothing can come of, so that the account lists no device that nobody has. */
async function takeBack({ baseUrl, way, oauthClientId }: SessionRecord, tokens: Tokens): Promise<void> {
  using connection = connect({ baseUrl, tokens, way, oauthClientId });
  await logOutOn(connection, way).catch((error: unknown) => {
    log.warn("a sign-in that came to nothing could not be taken back", { error });
  });
}

const sessionLost = (): CoreError => new CoreError({ kind: "SessionLost", message: "the stored session is gone" });
