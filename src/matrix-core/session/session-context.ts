import type { Content, MatrixEvent } from "../matrix-event.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database } from "../storage/database.ts";
import type { EventStore, Lock } from "../storage/event-store.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { ChangeFeed } from "./changes.ts";
import type { Gate, Homeserver, Presence, Questions } from "./homeserver.ts";
import type { Network } from "./network.ts";
import type { Turns } from "./turns.ts";

/**
 * What every family of a signed-in session is handed. A family ("rooms", "timeline") is a function that takes this
 * context, and other families it needs, and gives a `Family`:
 *
 * ```ts
 * export function startTyping({ homeserver, changes }: SessionContext) {
 *   const unfollow = changes.follow((step) => ...);
 *   return { operations: { followTyping: (roomId, callback) => ... }, close: unfollow };
 * }
 * ```
 *
 * `operations` carry the names and the contracts of `CoreSession`; `core-session.ts` starts the families in order and
 * puts their operations together. An operation fails with a `CoreError`.
 *
 * It is offline first: the session exists before the network answers, so read from the stores at once, and expect requests
 * to fail.
 */
export interface SessionContext {
  readonly userId: string;
  readonly deviceId: string;
  /** The server's name, as in the reader's own id. */
  readonly serverName: string;
  /** The account's own folder, for files such as `media` and `staged`. */
  readonly folder: string;
  /** The store: what the homeserver has too. It may be begun anew at any start. */
  readonly database: Database;
  /** What no homeserver can give back, such as what the reader wrote; a small file of its own. */
  readonly own: Database;
  readonly rooms: RoomStore;
  readonly events: EventStore;
  readonly vault: Vault;
  /** To change something there takes an errand. */
  readonly homeserver: Questions;
  readonly network: Network;
  readonly encryption: Encryption;
  readonly changes: ChangeFeed;
  /**
   * What must not overtake another waits for its turn here: whatever is read, changed and written back as a whole, which
   * `sync/own-step.ts` sees to, and several edits of or votes about one message.
   */
  readonly turns: Turns;
  /** Loads a room's whole member list into the store, once; later calls answer at once. */
  readonly loadMembers: (roomId: string) => Promise<void>;
  /** Completes once the first sync of this run is through; what a restart left behind may be sent from then on. */
  readonly synced: Promise<void>;
  /**
   * How others see the reader from the next sync on; "online" until somebody says otherwise. Who is away sees less
   * soon.
   */
  readonly setSyncPresence: (presence: Presence, isAway: boolean) => void;
  /** Aborted when the session ends or the app stops: nothing new begins, waits end. */
  readonly closing: AbortSignal;
}

/** What an errand is handed: it can change something on the homeserver. */
export interface WritingContext extends SessionContext {
  readonly homeserver: Homeserver;
}

/**
 * The context with the requests that change something, none of which goes out after `end`, and each by `gate`.
 * `scripts/import-rules.ts` names who may ask for it: whoever keeps on the disk by itself what the homeserver has yet to hear,
 * and what nobody has asked for.
 */
export function writing(
  context: SessionContext,
  isBackground: boolean,
  end = context.closing,
  gate?: Gate,
): WritingContext {
  return { ...context, homeserver: (context.homeserver as Homeserver).until(end, gate, isBackground) };
}

export interface Family<Operations extends object> {
  readonly operations: Operations;
  /** Ends what the family began. Nothing may rest on it: the process can be killed at any time. */
  readonly close: () => void | Promise<void>;
}

export type Decrypted = { readonly type: string; readonly content: Content } | { readonly locked: Lock };

/** The encryption as the other families see it. */
export interface Encryption {
  /**
   * Opens an "m.room.encrypted" event. When its key comes later, the store gets the clear content by itself and the
   * change feed names the event in `changedEvents`.
   */
  decrypt(roomId: string, event: MatrixEvent): Promise<Decrypted>;
  /** For when somebody begins to write in a room: their message would wait for its readers' devices. Never fails. */
  prepare(roomId: string): Promise<void>;
  /** The event as it must go out: encrypted in an encrypted room, else as given. Call it at the moment of sending. */
  encrypt(
    roomId: string,
    type: string,
    content: Content,
  ): Promise<{ readonly type: string; readonly content: Content }>;
  /** Tries the room's locked events again; for when it is opened. */
  retryLocked(roomId: string): Promise<void>;
}
