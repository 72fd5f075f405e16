import { CoreError } from "../../shared/core-error.ts";
import { Listeners } from "../../shared/listeners.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { type SessionContext, writing } from "../session/session-context.ts";
import { roomsOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";

/** How long an operation waits for the sync to tell of a room that the homeserver already let the reader into. */
const ARRIVAL_LIMIT_MS = 20_000;
const FIRST_CHANNEL_LIMIT_MS = 3000;
/** What was not answered may be done soon, and later where the reader has waited for long. */
const UNANSWERED_LIMIT_MS = 5000;
const LATE_LIMIT_MS = 60_000;

interface Join {
  readonly idOrAlias: string;
  readonly via: readonly string[];
}

export type Arrivals = ReturnType<typeof watchArrivals>;

/** Holds back the answers of operations that end in a room until the lists know it. */
export function watchArrivals(context: SessionContext, book: RoomBook) {
  const { homeserver, network, rooms, userId } = context;
  const expected = new Map<string, Promise<void>>();
  const joined = new Listeners<[string]>();
  /** Completes once the lists have it so. What never comes is not waited for for ever. */
  const until = (isThere: () => boolean, limitMs = ARRIVAL_LIMIT_MS): Promise<void> => book.waitFor(isThere, limitMs);
  const isJoined = (roomId: string): boolean => book.joined(roomId) !== undefined;
  /** Completes once the lists know the room as joined. */
  const arrived = (roomId: string): Promise<void> => {
    const arrival = expected.get(roomId) ?? until(() => isJoined(roomId)).finally(() => expected.delete(roomId));
    expected.set(roomId, arrival);
    return arrival;
  };
  const hasChannel = (spaceId: string): boolean => {
    const space = book.spaceOf(spaceId);
    return !space?.children.some((child) => child.isSuggested) || roomsOfSpace(book, space).length > 0;
  };
  const mayBeDone = (error: unknown): boolean => isUnanswered(error) && !network.isOut;
  /**
   * For a request that has failed: fails too, unless it was done all the same, as the sync tells where no answer came.
   */
  const unlessDone = async (error: unknown, tookMs: number, isDone: () => boolean): Promise<void> => {
    if (mayBeDone(error)) await until(isDone, Math.max(UNANSWERED_LIMIT_MS, 2 * tookMs));
    if (!isDone()) throw error;
  };
  const joins = openErrands<Join, string | undefined>(context, "joins", {
    hearsOfWaits: true,
    about: ({ idOrAlias }) => idOrAlias,
    // Whoever has declined meanwhile, or come and gone, stays out.
    stands: ({ idOrAlias }) => rooms.memberIn(idOrAlias, userId)?.event.event_id,
    isDecision: ({ idOrAlias }) => rooms.memberIn(idOrAlias, userId)?.membership === "leave",
    async work({ idOrAlias, via }, errand) {
      const began = performance.now();
      try {
        return (await errand.homeserver.joinRoom(idOrAlias, via)).room_id;
      } catch (error) {
        if (!mayBeDone(error)) throw error;
        const tookMs = performance.now() - began;
        const roomId = idOrAlias.startsWith("#") ? await homeserver.resolveAlias(idOrAlias) : idOrAlias;
        await unlessDone(error, tookMs, () => isJoined(roomId));
        return roomId;
      }
    },
  });
  /** By their rooms, whether the homeserver has let the reader in. */
  const coming = new Map<string, Promise<boolean>>();
  return {
    /** Joins a room and gives its id. Where no answer comes, its arrival by the sync is one. */
    async join(idOrAlias: string, via: readonly string[]): Promise<string> {
      const roomId = await joins.run({ idOrAlias, via });
      if (!roomId) throw new CoreError({ kind: "Failed", message: "you have left it on another device" });
      joined.tell(roomId);
      return roomId;
    },
    /** Ends a join that waits for the homeserver; completes once it is not on its way. */
    giveUp: (roomId: string): Promise<void> => joins.drop(({ idOrAlias }) => idOrAlias === roomId),
    /** Hears of each room that the reader joins so. */
    follow: (listener: (roomId: string) => void): void => void joined.add(listener),
    /** Joins a room for the reader, who has not asked for that one. Nothing goes out after `end`. */
    async joinByItself(roomId: string, via: readonly string[], end: AbortSignal): Promise<void> {
      const joining = writing(context, true, end).homeserver.joinRoom(roomId, via);
      const answer = joining.then(() => true, mayBeDone);
      coming.set(roomId, answer);
      void answer
        .then((isIn) => (isIn ? until(() => isJoined(roomId)) : undefined))
        .catch(() => undefined)
        .finally(() => coming.delete(roomId));
      await joining;
    },
    /** Whether the homeserver may let the reader into a room so, or has, and no list knows of it yet. */
    isOnTheWay: (roomId: string): boolean => coming.has(roomId) || expected.has(roomId),
    /** Whether it has let them in, once that is known. */
    isComing: async (roomId: string): Promise<boolean> => (await coming.get(roomId)) ?? expected.has(roomId),
    unlessDone,
    until,
    arrived,
    /**
     * Completes once the reader is in a room that they come to: of a space, also a channel is there that it asks its
     * members to join.
     */
    async welcomed(roomId: string): Promise<void> {
      await arrived(roomId);
      await until(() => hasChannel(roomId), FIRST_CHANNEL_LIMIT_MS);
    },
    /** Completes once a room has come that is on its way; others are known as well as they will be. */
    settled: (roomId: string): Promise<void> => expected.get(roomId) ?? Promise.resolve(),
  };
}

/** Whether no answer came from the homeserver itself: we have given up on it, or what stands before it has. */
const isUnanswered = (error: unknown): boolean =>
  error instanceof HomeserverError && error.code === undefined && ["Network", "Server"].includes(error.kind);

/**
 * For an errand whose asker was told of a failure: whether it was begun all the same. Once the homeserver answers again, so
 * does the sync, which tells.
 */
export async function cameAbout(
  { homeserver }: Errand,
  book: Pick<RoomBook, "waitFor">,
  isThere: () => boolean,
): Promise<boolean> {
  if (!isThere()) {
    await homeserver.versions();
    await book.waitFor(isThere, LATE_LIMIT_MS);
  }
  return isThere();
}
