import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { serverOf } from "../matrix-core/rooms/links.ts";
import { Vault } from "../matrix-core/secrets/vault.ts";
import { ChangeFeed } from "../matrix-core/session/changes.ts";
import { type Connection, connect } from "../matrix-core/session/connection.ts";
import { type Homeserver, homeserverOver } from "../matrix-core/session/homeserver.ts";
import { openMemberLists } from "../matrix-core/session/member-lists.ts";
import { Network } from "../matrix-core/session/network.ts";
import type { Encryption, SessionContext } from "../matrix-core/session/session-context.ts";
import { Turns } from "../matrix-core/session/turns.ts";
import { Database } from "../matrix-core/storage/database.ts";
import { EventStore } from "../matrix-core/storage/event-store.ts";
import { OWN_TABLES } from "../matrix-core/storage/own-tables.ts";
import { RoomStore } from "../matrix-core/storage/room-store.ts";
import { SESSION_TABLES } from "../matrix-core/storage/session-tables.ts";
import { applySync, syncPosition } from "../matrix-core/sync/sync-apply.ts";
import { startSyncLoop } from "../matrix-core/sync/sync-loop.ts";
import type { TestAccount } from "./homeserver.ts";

interface PlainSession {
  readonly context: SessionContext;
  /** Starts the sync; completes once the first answer is in the store. */
  sync(): Promise<void>;
  close(): Promise<void>;
}

/** Leaves every message as it is: for families' tests in rooms without encryption. */
const PLAIN: Encryption = {
  decrypt: async () => ({ locked: "keys" }),
  prepare: async () => undefined,
  encrypt: async (_, type, content) => ({ type, content }),
  retryLocked: async () => undefined,
} as Partial<Encryption> as Encryption;

/** Has the test answer some of a session's requests itself. */
export function answer({ homeserver }: Pick<SessionContext, "homeserver">, answers: Partial<Homeserver>): void {
  Object.defineProperty(homeserver, "background", { value: homeserver });
  Object.assign(homeserver, { until: () => homeserver }, answers);
}

const folders: string[] = [];
process.once("exit", () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

/** A folder that goes with the process: a test may open its session in it a second time. */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "talvero-session-"));
  folders.push(folder);
  return folder;
}

/**
 * What a signed-in session hands its families, on a real homeserver but without encryption. Start the families on its
 * context, then call `sync`. With the folder of an earlier session it goes on where that one ended.
 */
export function plainSession(
  account: TestAccount,
  folder = newFolder(),
  masterKey: Uint8Array = new Uint8Array(32).fill(7),
): PlainSession {
  const { userId, deviceId, homeserver: baseUrl, accessToken } = account;
  const network = new Network();
  const connection: Connection = connect({ baseUrl, userId, deviceId, tokens: { accessToken }, network });
  const database = new Database(join(folder, "store.db"), SESSION_TABLES);
  const own = new Database(join(folder, "own.db"), OWN_TABLES);
  const vault = new Vault(masterKey);
  const homeserver = homeserverOver(connection, userId);
  const rooms = new RoomStore(database);
  const events = new EventStore(database, vault);
  const changes = new ChangeFeed();
  const closing = new AbortController();
  let start: () => void = () => undefined;
  const started = new Promise<void>((resolve) => {
    start = resolve;
  });
  const encryption = { takeKeys: async () => undefined, decrypt: PLAIN.decrypt, afterSync: () => undefined };
  const loop = started.then(() =>
    startSyncLoop({
      homeserver,
      network,
      position: () => syncPosition(rooms),
      apply: (answer, since) => applySync(answer, since, { userId, database, rooms, events, changes }, encryption),
      onState: () => undefined,
    }),
  );
  const synced = loop.then((running) => running.synced);
  let isStarted = false;
  const context: SessionContext = {
    userId,
    deviceId,
    serverName: serverOf(userId),
    folder,
    database,
    own,
    rooms,
    events,
    vault,
    homeserver,
    network,
    encryption: PLAIN,
    changes,
    turns: new Turns(),
    loadMembers: openMemberLists({ database, rooms, homeserver, changes }),
    synced,
    setSyncPresence: (presence, isAway) => void loop.then((running) => running.setPresence(presence, isAway)),
    closing: closing.signal,
  };
  return {
    context,
    async sync() {
      isStarted = true;
      start();
      await synced;
    },
    async close() {
      closing.abort();
      if (isStarted) await (await loop).stop();
      connection.close();
      database.close();
      own.close();
    },
  };
}

/** Waits until the value passes: what others did arrives with one of the next syncs. */
export async function until<Value>(
  read: () => Value,
  passes: (value: Value) => boolean,
  limitMs = 60_000,
): Promise<Value> {
  let left = limitMs;
  for (;;) {
    const value = read();
    if (passes(value)) return value;
    if (left <= 0) throw new Error(`still ${JSON.stringify(value)?.slice(0, 1000)}`);
    const before = performance.now();
    await sleep(20);
    // While a virtual machine stands still nothing can come.
    left -= Math.min(performance.now() - before, 1000);
  }
}

/** A name that no other test uses. */
export const uniqueName = (name: string): string => `${name} ${randomBytes(3).toString("hex")}`;
