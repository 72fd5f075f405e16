import type { SyncState } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { isDiskFull } from "../../shared/node/disk-space.ts";
import { within } from "../../shared/within.ts";
import type { AppServices } from "../app/app-services.ts";
import { openCryptoLink } from "../crypto/crypto-link.ts";
import type { CoreSession, SessionState } from "../interface.ts";
import { guestsOf } from "../rooms/invitations.ts";
import { serverOf } from "../rooms/links.ts";
import { hasUnsent } from "../sending/left-words.ts";
import { Allowance } from "../session/allowance.ts";
import { ChangeFeed } from "../session/changes.ts";
import { connect } from "../session/connection.ts";
import { errandsDone } from "../session/errands.ts";
import { homeserverOver } from "../session/homeserver.ts";
import { openMemberLists } from "../session/member-lists.ts";
import { Network, watchNetwork } from "../session/network.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Turns } from "../session/turns.ts";
import { isDamage } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { applySync, syncPosition } from "../sync/sync-apply.ts";
import { startSyncLoop } from "../sync/sync-loop.ts";
import { told } from "../told.ts";
import type { AccountFiles } from "./account-files.ts";
import { startFamilies } from "./families.ts";
import { logOutOn } from "./log-out.ts";

const log = new Logger("matrix-core/account/core-session");

/** How long the end of a session waits for the key backup, and for anything else. */
const BACKUP_WAIT_MS = 3000;
const CLOSE_LIMIT_MS = 4000;
/** How long a quit waits for what is on its way. */
const SEND_WAIT_MS = 3000;
/** What has waited for longer is for the next start. */
const FRESH_MS = 8000;
/** How long a sign-out waits for all that the reader said and did: it would go with the account's files. */
const LAST_WAIT_MS = 10_000;
/** So long the start that finishes a sign-out waits for the network, which can come up after the app. */
const NETWORK_WAIT_MS = 20_000;
const STOP_LIMIT_MS = 1000;

const PASSWORD_KEPT_MS = 10 * 60_000;

/** A signed-in session with what only the core itself may do to it. */
export interface OpenSession {
  readonly session: CoreSession;
  /** Every network call under way fails at once, but the key backup's. */
  endCalls(): void;
  /** Ends the session on the homeserver; gives whether that confirmed it. Close it afterwards. */
  logOut(): Promise<boolean>;
  /** Whether a sign-out may lose something of the reader's. */
  hasUnsent(): boolean;
  /** Who ended the session for good, if anybody did. */
  readonly endedBy: "Reader" | "Homeserver" | undefined;
}

/**
 * Opens a session on an account's files. It answers from the stores at once; network and encryption start behind it.
 * `onClosed` runs once, when nothing holds the files any more. `password` is the one that the reader has just typed. What
 * the session does by itself waits for `isShown`.
 */
export function openSession(
  files: AccountFiles,
  app: AppServices,
  onClosed: () => Promise<void>,
  password?: string,
  isShown = Promise.resolve(),
): OpenSession {
  const { folder, record, own, database, vault } = files;
  const closing = new AbortController();
  const state = told<SessionState>();
  const sync = told<SyncState>("Idle");
  const waits = told<number>();
  let endedBy: OpenSession["endedBy"];
  let isLoggedOut = false;

  /** The first reason why the session can't go on is the one that is told. */
  const stopWith = (reason: SessionState): void => {
    if (endedBy || state.value || closing.signal.aborted) return;
    if (reason.kind === "Ended") endedBy = "Homeserver";
    state.tell(reason);
    // It may still be on its way up.
    queueMicrotask(() => void loop.stop());
  };
  database.whenFailing((error) => {
    if (!isDamage(error)) return;
    files.giveUpStore();
    stopWith({ kind: "StoreDamaged" });
  });

  const network = new Network();
  const endNetworkWatch = watchNetwork(network);
  const connection = connect({
    ...record,
    network,
    begin: isShown,
    tokens: files.tokens(),
    onTokens: async (tokens) => files.keepTokens(tokens),
    onLoggedOut: (soft) => stopWith(soft ? { kind: "SoftLoggedOut" } : { kind: "Ended", reason: "UnknownToken" }),
  });
  const allowance = new Allowance({ closing: closing.signal, onWait: waits.tell });
  const homeserver = homeserverOver(connection, record.userId, allowance);
  const rooms = new RoomStore(database);
  const events = new EventStore(database, vault);
  const changes = new ChangeFeed();
  const loadMembers = openMemberLists({ database, rooms, homeserver, changes });
  const encryption = openCryptoLink({
    userId: record.userId,
    deviceId: record.deviceId,
    keys: {
      file: files.keyFile,
      storageKey: vault.key("crypto store"),
      publicKey: record.publicKey,
      onMade: (publicKey) => files.noteRecord({ ...record, publicKey }),
      onLost() {
        if (closing.signal.aborted) return;
        files.noteRecord({ ...record, isKeyless: true });
        stopWith({ kind: "KeysLost" });
      },
    },
    connection,
    database,
    rooms,
    events,
    changes,
    loadMembers,
    guestsOf: (roomId) => guestsOf(files, roomId),
  });
  const loop = startSyncLoop({
    homeserver,
    position: () => syncPosition(rooms),
    apply: (answer, since, missed) =>
      applySync(answer, since, { userId: record.userId, database, rooms, events, changes }, encryption, missed),
    onState: (next) => sync.tell(next === "Error" && isDiskFull(folder) ? "DiskFull" : next),
    network,
    begin: isShown,
  });

  const context: SessionContext = {
    userId: record.userId,
    deviceId: record.deviceId,
    serverName: serverOf(record.userId),
    folder,
    database,
    own,
    rooms,
    events,
    vault,
    homeserver,
    network,
    encryption,
    changes,
    turns: new Turns(),
    loadMembers,
    synced: loop.synced,
    setSyncPresence: loop.setPresence,
    closing: closing.signal,
  };
  const startOrStop = (): ReturnType<typeof startFamilies> => {
    try {
      const typedPassword = keptShortly(password);
      return startFamilies(context, { app, link: encryption, way: record.way, typedPassword });
    } catch (error) {
      closing.abort();
      endNetworkWatch();
      void loop.stop();
      connection.close();
      throw error;
    }
  };
  const families = startOrStop();

  if (record.isKeyless) stopWith({ kind: "KeysLost" });
  // The first answer needs it, and it opens while that is on its way. A failure is told by whoever needs it.
  else encryption.crypto().catch(() => undefined);

  const end = async (): Promise<void> => {
    closing.abort();
    endNetworkWatch();
    const work = async (): Promise<void> => {
      if (!endedBy) await encryption.backUpKeys(BACKUP_WAIT_MS);
      connection.endCalls();
      await loop.stop();
      await families.close();
      await encryption.close();
      await connection.settled();
    };
    const done = work().catch((error: unknown) => log.warn("the session did not end cleanly", { error }));
    await within(CLOSE_LIMIT_MS, done);
    connection.close();
    files.close();
    await onClosed();
  };
  let ended: Promise<void> | undefined;
  const isWithinReach = (): boolean => !state.value && !network.isOut;
  const handOver = async (): Promise<void> => {
    if (!isWithinReach()) return;
    await Promise.all([families.allSettled(SEND_WAIT_MS), errandsDone(own, SEND_WAIT_MS, FRESH_MS)]);
  };

  const session: CoreSession = {
    ...families.operations,
    userId: () => record.userId,
    homeserver: () => record.homeserver ?? record.baseUrl,
    followState: state.follow,
    followSync: sync.follow,
    followWaits: waits.follow,
    reconnect: () => network.back(),
    resumeWay: () => record.way,
    closeWaitsForBackup: () => encryption.hasKeysToBackUp(),
    handOver,
    close() {
      ended ??= end();
      return ended;
    },
  };

  return {
    session,
    endCalls() {
      // The next start finishes a sign-out that the homeserver has not confirmed.
      if (endedBy === "Reader" && !isLoggedOut) endedBy = undefined;
      closing.abort();
      void loop.stop();
      connection.endCalls();
    },
    hasUnsent: () => hasUnsent(own),
    get endedBy() {
      return endedBy;
    },
    async logOut() {
      if (files.isSignedOut()) {
        // The homeserver may have ended the session already.
        const ended = new Promise<void>((resolve) => void state.follow(() => resolve()));
        await within(NETWORK_WAIT_MS, Promise.race([loop.synced, ended]));
      }
      files.noteSignOut();
      if (isWithinReach()) await Promise.all([families.allSettled(LAST_WAIT_MS), errandsDone(own, LAST_WAIT_MS)]);
      if (closing.signal.aborted) return false;
      closing.abort();
      endedBy = "Reader";
      // An answer that is being taken in may wait for the homeserver itself.
      await within(STOP_LIMIT_MS, loop.stop());
      // They go with the account's files, and the homeserver takes none of them once the session has ended.
      await encryption.backUpKeys(BACKUP_WAIT_MS);
      try {
        await logOutOn(connection, record.way);
        isLoggedOut = true;
        return true;
      } catch (error) {
        log.warn("the homeserver did not confirm the sign-out", { error });
        return false;
      }
    },
  };
}

/** Some homeservers ask again for what was typed a moment ago. It lies in memory only, and not for long. */
function keptShortly(password: string | undefined): () => string | undefined {
  let kept = password;
  setTimeout(() => {
    kept = undefined;
  }, PASSWORD_KEPT_MS).unref();
  return () => kept;
}
