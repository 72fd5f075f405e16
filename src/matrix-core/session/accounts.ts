/*
 * Takes a person from a sign-in by password or browser to an open session, and keeps the record
 * and tokens in the AccountStore. A new sign-in creates the stored files, while restoring or
 * resuming opens those that are there; these paths all end in begin, which enters the session in
 * the sessions map. Signing out, ending calls and closing work on that map, and an entry stays
 * until the session's own callback removes it.
 */
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import type { AppServices } from "../app/app-services.ts";
import { inward } from "../binding/outward.ts";
import type { BrowserLogin, CoreApp, CoreSession } from "../interface.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { type AccountFiles, AccountStore, type SessionRecord } from "./account-files.ts";
import { startBrowserLogin } from "./browser-login.ts";
import type { Tokens } from "./connection.ts";
import { type OpenSession, openSession } from "./core-session.ts";
import { findHomeserver } from "./discovery.ts";
import { logIn, signInWayOf } from "./password-login.ts";

const log = new Logger("matrix-core/session/accounts");

type AccountOperations = Pick<
  CoreApp,
  | "restore"
  | "signInWay"
  | "loginWithPassword"
  | "resumeWithPassword"
  | "startLogin"
  | "startOAuthResume"
  | "signOut"
  | "endCalls"
>;

export interface Accounts {
  readonly operations: AccountOperations;
  close(): Promise<void>;
}

/** Signing in, out and in again: the one session of the app and what is stored of it. */
export function openAccounts(root: string, secrets: SecretStore, app: AppServices): Accounts {
  const store = new AccountStore(root, secrets);
  const sessions = new Map<CoreSession, OpenSession>();

  const begin = (files: AccountFiles): CoreSession => {
    // The callback reads open, which is set once openSession has returned, so it must not be
    // called before that. The stored files go only when the session is over; otherwise they stay
    // for restore.
    const open = openSession(files, app, async () => {
      sessions.delete(open.session);
      if (open.isOver) await store.remove(files.record);
    });
    sessions.set(open.session, open);
    return open.session;
  };

  const beginNew = async (record: SessionRecord, tokens: Tokens): Promise<CoreSession> => {
    // Creating comes first: when it fails, the app's places are kept and no session begins.
    const files = await store.create(record, tokens);
    app.forgetPlaces();
    log.info("a session is signed in", { userId: record.userId, deviceId: record.deviceId, way: record.way });
    return begin(files);
  };

  /** The files of the session that is signed in again, with its new tokens. */
  const resumeStored = async (
    userId: string,
    tokens: Tokens,
    change?: Partial<SessionRecord>,
  ): Promise<CoreSession> => {
    const files = await store.open();
    if (!files) throw sessionLost();
    // Whoever signed in is compared with the stored user before the new tokens are kept, or one
    // person's tokens would end up with another's files. No session will take over the database
    // that was just opened, so it is closed here.
    if (files.record.userId !== userId) {
      files.database.close();
      throw new CoreError({ kind: "LoginFailed", message: "somebody else signed in" });
    }
    files.keepTokens(tokens);
    return begin(change ? files.withRecord({ ...files.record, ...change }) : files);
  };

  const stored = (): SessionRecord => {
    const record = store.storedRecord();
    if (!record) throw sessionLost();
    return record;
  };

  return {
    operations: {
      async restore() {
        const files = await store.open();
        return files && begin(files);
      },

      async signInWay(homeserver) {
        // Better now than after a password was typed.
        await secrets.check();
        return signInWayOf(await findHomeserver(homeserver));
      },

      async loginWithPassword(homeserver, user, password) {
        await secrets.check();
        const baseUrl = await findHomeserver(homeserver);
        const answer = await logIn(baseUrl, user, password, undefined);
        return beginNew(
          { userId: answer.user_id, deviceId: answer.device_id, baseUrl, way: "Password" },
          { accessToken: answer.access_token, refreshToken: answer.refresh_token },
        );
      },

      async resumeWithPassword(password) {
        const { baseUrl, userId, deviceId } = stored();
        // The stored device id goes along, so that the homeserver signs in the same device again.
        // Where loginWithPassword passes undefined, it makes a new one.
        const answer = await logIn(baseUrl, userId, password, deviceId);
        return resumeStored(answer.user_id, {
          accessToken: answer.access_token,
          refreshToken: answer.refresh_token,
        });
      },

      async startLogin(homeserver) {
        await secrets.check();
        const baseUrl = await findHomeserver(homeserver);
        const attempt = await startBrowserLogin(baseUrl, undefined, undefined);
        // No account is created until finish has its answer, so an attempt that is cancelled
        // before leaves none behind.
        return browserLogin(attempt, ({ userId, deviceId, tokens, oauthClientId }) =>
          beginNew({ userId, deviceId, baseUrl, way: "Browser", oauthClientId }, tokens),
        );
      },

      async startOAuthResume() {
        const { baseUrl, deviceId, oauthClientId } = stored();
        const attempt = await startBrowserLogin(baseUrl, oauthClientId, deviceId);
        return browserLogin(attempt, (answer) =>
          resumeStored(answer.userId, answer.tokens, { oauthClientId: answer.oauthClientId }),
        );
      },

      async signOut(session) {
        // The map's keys are the objects that begin registered, so what the caller holds is first
        // led back to one.
        const open = sessions.get(inward(session));
        if (!open) throw new CoreError({ kind: "Failed", message: "the session is closed" });
        return open.logOut();
      },

      endCalls() {
        // Called apart from its object, endCalls can't rely on this.
        for (const { endCalls } of sessions.values()) endCalls();
      },
    },
    async close() {
      // The keys are copied first, since a session's callback deletes from the map.
      await Promise.all([...sessions.keys()].map((session) => session.close()));
    },
  };
}

function browserLogin(
  attempt: Awaited<ReturnType<typeof startBrowserLogin>>,
  begin: (answer: Awaited<ReturnType<typeof attempt.finish>>) => Promise<CoreSession>,
): BrowserLogin {
  return {
    authorisationUrl: () => attempt.url,
    finish: async () => begin(await attempt.finish()),
    cancel: async () => attempt.cancel(),
  };
}

const sessionLost = (): CoreError => new CoreError({ kind: "SessionLost", message: "the stored session is gone" });
