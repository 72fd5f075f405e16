import { Listeners } from "../../shared/listeners.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { roomsOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";

/** How long an operation waits for the sync to tell of a room that the homeserver already let the reader into. */
const ARRIVAL_LIMIT_MS = 20_000;
const FIRST_CHANNEL_LIMIT_MS = 3000;
/** What was not answered may be done soon, and later where the reader has waited for long. */
const UNANSWERED_LIMIT_MS = 5000;

export interface Arrivals {
  /** Joins a room and gives its id. Where no answer comes, its arrival by the sync is one. */
  join(idOrAlias: string, via: readonly string[]): Promise<string>;
  /** Hears of each room that the reader joins so. */
  follow(listener: (roomId: string) => void): void;
  /** For a request that has failed: fails too, unless it was done all the same, as the sync tells where no answer came. */
  unlessDone(error: unknown, tookMs: number, isDone: () => boolean): Promise<void>;
  /** Completes once the lists have it so. What never comes is not waited for for ever. */
  until(isThere: () => boolean, limitMs?: number): Promise<void>;
  /** Completes once the lists know the room as joined. */
  arrived(roomId: string): Promise<void>;
  /** The same for a room that the reader comes to: of a space, also a channel is there that it asks its members to join. */
  welcomed(roomId: string): Promise<void>;
  /** The same, but only for rooms that are on their way; others are known as well as they will be. */
  settled(roomId: string): Promise<void>;
}

/** Holds back the answers of operations that end in a room until the lists know it. */
export function watchArrivals({ homeserver, network }: SessionContext, book: RoomBook): Arrivals {
  const expected = new Map<string, Promise<void>>();
  const joined = new Listeners<[string]>();
  const until = (isThere: () => boolean, limitMs = ARRIVAL_LIMIT_MS): Promise<void> => book.waitFor(isThere, limitMs);
  const isJoined = (roomId: string): boolean => book.entries.get(roomId)?.membership === "join";
  const arrived = (roomId: string): Promise<void> => {
    let arrival = expected.get(roomId);
    if (!arrival) {
      arrival = until(() => isJoined(roomId)).finally(() => {
        expected.delete(roomId);
      });
      expected.set(roomId, arrival);
    }
    return arrival;
  };
  const hasChannel = (spaceId: string): boolean => {
    const space = book.spaceOf(spaceId);
    return !space?.children.some((child) => child.isSuggested) || roomsOfSpace(book, space).length > 0;
  };
  const mayBeDone = (error: unknown): boolean => isUnanswered(error) && !network.isOut;
  const unlessDone: Arrivals["unlessDone"] = async (error, tookMs, isDone) => {
    if (mayBeDone(error)) await until(isDone, Math.max(UNANSWERED_LIMIT_MS, 2 * tookMs));
    if (!isDone()) throw error;
  };
  const join: Arrivals["join"] = async (idOrAlias, via) => {
    const began = performance.now();
    try {
      return (await homeserver.joinRoom(idOrAlias, via)).room_id;
    } catch (error) {
      if (!mayBeDone(error)) throw error;
      const tookMs = performance.now() - began;
      const roomId = idOrAlias.startsWith("#") ? await homeserver.resolveAlias(idOrAlias) : idOrAlias;
      await unlessDone(error, tookMs, () => isJoined(roomId));
      return roomId;
    }
  };
  return {
    async join(idOrAlias, via) {
      const roomId = await join(idOrAlias, via);
      joined.tell(roomId);
      return roomId;
    },
    follow: (listener) => void joined.add(listener),
    unlessDone,
    until,
    arrived,
    async welcomed(roomId) {
      await arrived(roomId);
      await until(() => hasChannel(roomId), FIRST_CHANNEL_LIMIT_MS);
    },
    settled: (roomId) => expected.get(roomId) ?? Promise.resolve(),
  };
}

/** Whether no answer came from the homeserver itself: we have given up on it, or what stands before it has. */
const isUnanswered = (error: unknown): boolean =>
  error instanceof HomeserverError && error.code === undefined && ["Network", "Server"].includes(error.kind);
