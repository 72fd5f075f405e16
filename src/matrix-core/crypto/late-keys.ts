import { Logger } from "../../shared/log.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { type ChangeFeed, changesOf, roomChange } from "../session/changes.ts";
import type { Decrypted } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import type { EventStore, StoredEvent } from "../storage/event-store.ts";
import type { RoomStore } from "../storage/room-store.ts";

const log = new Logger("matrix-core/crypto/late-keys");

/** How long an event may be on its way to the store after it was tried. */
const ON_ITS_WAY_MS = 60_000;

/** Events tried at once, and the most that one key or one opened room brings back. */
const AT_ONCE = 100;
const MOST = 5000;

interface LateKeysOptions {
  readonly database: Database;
  readonly rooms: RoomStore;
  readonly events: EventStore;
  readonly changes: ChangeFeed;
  readonly decrypt: (roomId: string, event: MatrixEvent) => Promise<Decrypted>;
  readonly onDecrypted: (roomId: string, event: MatrixEvent) => void;
}

export interface LateKeys {
  /** Opens the events that waited for a key, or learns why they stay locked. */
  keyCame(roomId: string, sessionId: string): void;
  /** Tries a room's locked events again. */
  retry(roomId: string): Promise<void>;
  /** Completes when nothing is tried any more; nothing new begins. */
  close(): Promise<void>;
}

/** Keys can come long after their messages: from a sender's device, the key backup or a recovery. */
export function openLateKeys(options: LateKeysOptions): LateKeys {
  const { database, rooms, events, changes, decrypt, onDecrypted } = options;
  let isClosed = false;
  let last = Promise.resolve();
  /** Keys that came and wait for their turn, so that a thousand of them make one round. */
  const waiting = new Map<string, Set<string>>();

  /** The sessions whose keys came lately, in two halves of which the older one is dropped now and then. */
  let recent = new Set<string>();
  let lessRecent = new Set<string>();
  let turned = Date.now();
  const turnRecent = (): void => {
    if (Date.now() - turned < ON_ITS_WAY_MS) return;
    [lessRecent, recent, turned] = [recent, new Set(), Date.now()];
  };
  // An event can be tried just before its key comes, and written just after it.
  events.whenLocked((room, sessionId) => {
    if (!recent.has(sessionId) && !lessRecent.has(sessionId)) return;
    const roomId = rooms.idOf(room);
    if (roomId !== undefined) tryAgain(roomId, sessionId);
  });

  const open = async (roomId: string, room: number, locked: readonly StoredEvent[]): Promise<void> => {
    for (let start = 0; start < locked.length && !isClosed; start += AT_ONCE) {
      const batch = locked.slice(start, start + AT_ONCE);
      const results = await Promise.all(
        batch.map(async ({ event, locked }) => ({ event, locked, clear: await decrypt(roomId, event) })),
      );
      const changed = results.filter(({ locked, clear }) => "content" in clear || clear.locked !== locked);
      if (changed.length === 0 || isClosed) continue;
      let opened: typeof changed = [];
      changes.step(database, () => {
        opened = changed.filter(({ event, clear }) => events.unlock(event, clear));
        return changesOf(roomChange({ room, roomId, changedEvents: changed.map(({ event }) => event.event_id) }));
      });
      for (const { event, clear } of opened) onDecrypted(roomId, { ...event, ...clear });
    }
  };

  const inLine = (work: () => Promise<void>): Promise<void> => {
    const turn = last.then(() => (isClosed ? undefined : work()));
    last = turn.catch((error: unknown) => log.warn("locked messages could not be tried again", { error }));
    return turn;
  };

  const openWaiting = async (): Promise<void> => {
    const keys = [...waiting];
    waiting.clear();
    for (const [roomId, sessions] of keys) {
      const room = rooms.numberOf(roomId);
      if (room === undefined) continue;
      await open(
        roomId,
        room,
        [...sessions].flatMap((session) => events.locked(room, MOST, session)),
      );
    }
  };

  const tryAgain = (roomId: string, sessionId: string): void => {
    if (waiting.size === 0) void inLine(openWaiting).catch(() => {});
    const sessions = waiting.get(roomId) ?? new Set();
    waiting.set(roomId, sessions.add(sessionId));
  };

  return {
    keyCame(roomId, sessionId) {
      turnRecent();
      recent.add(sessionId);
      tryAgain(roomId, sessionId);
    },
    retry(roomId) {
      return inLine(async () => {
        const room = rooms.numberOf(roomId);
        if (room !== undefined) await open(roomId, room, events.locked(room, MOST));
      });
    },
    async close() {
      isClosed = true;
      await last;
    },
  };
}
