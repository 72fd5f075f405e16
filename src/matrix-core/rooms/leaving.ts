import { Logger } from "../../shared/log.ts";
import { atOnce } from "../at-once.ts";
import { type MatrixEvent, record, text, texts } from "../matrix-event.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { Arrivals } from "./arrivals.ts";
import { LEFT_WITH_SPACES, leftWithSpaces } from "./channel-joins.ts";
import { roomsOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { listsOf, type MappedSpace } from "./space-map.ts";
import { isInside } from "./standing.ts";
import { goesOnElsewhere, withEarlierRooms } from "./upgrades.ts";

const log = new Logger("matrix-core/rooms/leaving");

const DEPARTURE_LIMIT_MS = 5000;
/**
 * A room is left once its reader's last words are out, or none has got on for so long: some homeservers take one in a
 * while.
 */
const LAST_WORDS_MS = 30_000;
const LEFT_AT_ONCE = 5;
const LISTED_WITH_SPACE = 200;

/** A space that the reader leaves, with the rooms that go with it. A large one takes a slow homeserver minutes. */
interface Leaving {
  readonly spaceId: string;
  readonly roomIds: readonly string[];
  /** By which events the reader was in all of them as they asked. */
  readonly joins: readonly string[];
  /** Its other channels. The reader's other devices may join them until the space is left. */
  readonly further?: readonly string[];
}

export interface LastWords {
  /** Waits until none of a room's messages is on its way out, but at most so long for any of them to get on. */
  readonly messagesSettled: (roomId: string, atMostMs: number, end?: AbortSignal) => Promise<void>;
}

/** Leaves rooms, and spaces with all their channels and categories but those that another space of the reader's lists too. */
export function openLeaving(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  { messagesSettled }: LastWords,
) {
  const { homeserver, rooms, userId } = context;

  /** Whoever was in a room as they left it has not declined what invites them back. */
  const isIn = (roomId: string, wasIn: boolean): boolean => {
    const membership = rooms.room(roomId)?.membership;
    return wasIn ? membership === "join" : isInside(membership);
  };
  /** Leaves a room once its reader's last words are out, unless they have come back by then. */
  const leaveNow = async ({ homeserver, end }: Errand, roomId: string, wasIn: boolean): Promise<void> => {
    await messagesSettled(roomId, LAST_WORDS_MS, end);
    await arrivals.giveUp(roomId);
    const isThere = (await arrivals.isComing(roomId)) || isIn(roomId, wasIn);
    end.throwIfAborted();
    if (!isThere) return;
    const began = performance.now();
    // Whoever was put out while they were asked has what they want.
    await homeserver
      .leaveRoom(roomId)
      .catch((error: unknown) => arrivals.unlessDone(error, performance.now() - began, () => !isIn(roomId, wasIn)));
  };
  /** Leaves a room so, and the lists have heard of it then. */
  const leaveBy = async (errand: Errand, roomId: string, wasIn = false): Promise<void> => {
    await leaveNow(errand, roomId, wasIn);
    await arrivals.until(() => !isIn(roomId, wasIn), DEPARTURE_LIMIT_MS);
  };

  const ownEvent = (roomId: string): MatrixEvent | undefined => rooms.memberIn(roomId, userId)?.event;
  /** The events by which the reader came back to a room that they were leaving. */
  const returns = new Set<string | undefined>();
  /** Whether the reader has come back to a room since, on whichever device. A new name of theirs is no return. */
  const isBackIn = async ({ joins }: Leaving, roomId: string): Promise<boolean> => {
    const own = ownEvent(roomId);
    if (own?.content.membership !== "join" || joins.includes(own.event_id)) return false;
    // The sync doesn't always tell what was before.
    const told = own.unsigned?.prev_content ? own : await homeserver.event(roomId, own.event_id).catch(() => undefined);
    const before = told?.unsigned?.prev_content;
    return before !== undefined && before.membership !== "join";
  };

  /**
   * The rooms of a space to which its inviter has invited the reader too: they answer once. Of a space that they are not in,
   * only the homeserver knows what it lists, and tells them no more once they have declined.
   */
  const invitedWith = async (
    spaceId: string,
    { homeserver }: Pick<Errand, "homeserver">,
  ): Promise<readonly string[]> => {
    if (rooms.room(spaceId)?.membership !== "invite") return [];
    const inviter = ownEvent(spaceId)?.sender;
    const others = [...book.entries.values()]
      .filter(({ membership }) => membership === "invite")
      .map(({ summary }) => summary.roomId)
      .filter((roomId) => roomId !== spaceId && ownEvent(roomId)?.sender === inviter);
    if (others.length === 0) return [];
    const told = await homeserver
      .hierarchy(spaceId, { limit: LISTED_WITH_SPACE })
      .catch(whereRefusedForGood(() => ({ rooms: [] })));
    const listed = new Set(told.rooms.flatMap((room) => room.children_state.map((child) => child.state_key)));
    return others.filter((roomId) => listed.has(roomId));
  };

  /** Rooms that the reader has joined here in this run. */
  const visited = new Set<string>();
  /** The further channels that another device has joined meanwhile, but for those that are others'. */
  const joinedSince = ({ spaceId, roomIds, further = [] }: Leaving): readonly string[] =>
    further.filter((roomId) => {
      const room = rooms.room(roomId);
      const isPart = room?.membership === "join" && namesOneOf(rooms, new Set([spaceId, ...roomIds]), room);
      return isPart && !visited.has(roomId);
    });
  const keepLeft = (roomIds: readonly string[]): void =>
    rooms.keep(LEFT_WITH_SPACES, [...leftWithSpaces(rooms).union(new Set(roomIds))]);

  /** The rooms first, then the space. What can't be left stays on its own, and holds up nothing. */
  const leavings = openErrands<Leaving>(context, "leavings", {
    async learn(leaving) {
      await Promise.all(
        [leaving.spaceId, ...leaving.roomIds].map(async (roomId) => {
          if (await isBackIn(leaving, roomId)) returns.add(ownEvent(roomId)?.event_id);
        }),
      );
    },
    stands: ({ spaceId, roomIds }) => [spaceId, ...roomIds].some((roomId) => returns.has(ownEvent(roomId)?.event_id)),
    show: ({ spaceId, roomIds }) => book.showLeft([spaceId, ...roomIds]),
    async work(leaving, errand) {
      const { spaceId } = leaving;
      keepLeft(leaving.roomIds);
      // An invitation that is declined has no such event.
      const wasIn = leaving.joins.length > 0;
      const roomIds = wasIn ? leaving.roomIds : [...leaving.roomIds, ...(await invitedWith(spaceId, errand))];
      const left: string[] = [];
      const someAtOnce = atOnce(LEFT_AT_ONCE);
      const leaveOne = async (roomId: string): Promise<void> => {
        errand.end.throwIfAborted();
        try {
          await leaveNow(errand, roomId, wasIn);
          left.push(roomId);
          errand.begin();
        } catch (error) {
          log.warn("a room of a space could not be left", { spaceId, roomId, error });
          if (error instanceof HomeserverError && error.mayPass) throw error;
        }
      };
      const outcomes = await Promise.allSettled(roomIds.map((roomId) => someAtOnce(() => leaveOne(roomId))));
      const failure = outcomes.find((outcome) => outcome.status === "rejected");
      if (errand.end.aborted) {
        // Told only after the reader has come back, their farewell would pass for another one.
        await arrivals.until(() => !left.some((roomId) => isIn(roomId, wasIn)), DEPARTURE_LIMIT_MS);
        errand.end.throwIfAborted();
      }
      await leaveBy(errand, spaceId, wasIn);
      errand.begin();
      // By the next start the reader may have come to one of them for itself.
      const late = errand.cause === "BrokenOff" ? [] : joinedSince(leaving);
      keepLeft(late);
      for (const roomId of late) await leaveOne(roomId);
      if (failure) throw failure.reason;
    },
  });
  /** Whoever comes back while that waits for the homeserver stays. Completes once no request to leave is on its way. */
  const stay = (roomId: string): Promise<void> =>
    leavings.drop((one) => one.spaceId === roomId || one.roomIds.includes(roomId));
  arrivals.follow((roomId) => {
    visited.add(roomId);
    void stay(roomId);
  });

  const leaveFrom = (spaceId: string, partIds: readonly string[], further?: readonly string[]): Promise<void> => {
    // The old rooms of those that were upgraded would be back on the lists, unless the reader only declines to go on.
    const earlier = withEarlierRooms(book.entries, [spaceId, ...partIds].filter(book.joined))
      .map((room) => room.summary.roomId)
      .filter((id) => id !== spaceId && goesOnElsewhere(book.entries, id));
    const roomIds = [...new Set([...partIds, ...earlier])];
    const joins = [spaceId, ...roomIds].flatMap((roomId) => ownEvent(roomId)?.event_id ?? []);
    return leavings.run({ spaceId, roomIds, joins, ...(further && { further }) });
  };

  return {
    leaveSpace(spaceId: string): Promise<void> {
      const mapped = book.spaceOf(spaceId);
      if (!mapped) return leaveFrom(spaceId, []);
      const others = book.spaces.filter((space) => space !== mapped);
      const channels = others.flatMap((space) => roomsOfSpace(book, space));
      const kept = new Set([...others.flatMap(listsOf), ...channels.map((room) => room.summary.roomId)]);
      const parts = partsOf(rooms, book, mapped).map((room) => room.summary.roomId);
      // Whoever came a moment ago may be in channels of which no list knows yet.
      const listed = [mapped, ...mapped.categories].flatMap(({ children }) => children.map(({ roomId }) => roomId));
      const goingToo = [...parts, ...listed.filter(arrivals.isOnTheWay)].filter((id) => !kept.has(id));
      const further = listed.filter((id) => !(kept.has(id) || goingToo.includes(id) || book.joined(id)));
      return leaveFrom(spaceId, goingToo, further);
    },
    /** It is left as a space without channels is, and an invitation is declined so. */
    leaveRoom: (roomId: string): Promise<void> => leaveFrom(roomId, []),
    leaveBy,
    stay,
  };
}

/** Whether a room says itself that it belongs to one of these spaces. */
export function namesOneOf(
  rooms: RoomStore,
  spaceIds: ReadonlySet<string>,
  { number }: Pick<RoomEntry, "number">,
): boolean {
  const { allow } = rooms.stateContent(number, "m.room.join_rules");
  const isOpenTo = (way: unknown): boolean => spaceIds.has(text(record(way)?.room_id) ?? "");
  const isParent = ({ state_key, content }: MatrixEvent): boolean =>
    spaceIds.has(state_key ?? "") && texts(content.via).length > 0;
  return (Array.isArray(allow) && allow.some(isOpenTo)) || rooms.states(number, "m.space.parent").some(isParent);
}

/**
 * The rooms that the reader leaves with a space. Whoever leads it can list anything there, also what is others'. So a space
 * that doesn't name this one stays, with its channels, and so does a private room: there would be no way back.
 */
function partsOf(rooms: RoomStore, book: RoomBook, space: MappedSpace): readonly RoomEntry[] {
  const places = new Set([space.spaceId]);
  const categories = space.categories.filter(({ spaceId }) => {
    const entry = book.joined(spaceId);
    const isPart = !entry || namesOneOf(rooms, places, entry);
    if (isPart) places.add(spaceId);
    return isPart;
  });
  const joined = categories.flatMap(({ spaceId }) => book.joined(spaceId) ?? []);
  const channels = roomsOfSpace(book, { ...space, categories });
  return [...channels.filter((room) => !room.summary.isPrivate || namesOneOf(rooms, places, room)), ...joined];
}
