import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { atOnce } from "../at-once.ts";
import { type MatrixEvent, record, text, texts } from "../matrix-event.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { unknownHere } from "../unknown-here.ts";
import { LEFT_WITH_SPACES } from "./channel-joins.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import { notedErrands, openErrands } from "./errands.ts";
import { serverOf, serversOf } from "./links.ts";
import { roomsOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import type { MappedSpace } from "./space-map.ts";

const log = new Logger("matrix-core/rooms/membership");

/** How long an operation waits for the sync to tell of a room that the homeserver already let the reader into. */
const ARRIVAL_LIMIT_MS = 20_000;
const DEPARTURE_LIMIT_MS = 5000;
const FIRST_CHANNEL_LIMIT_MS = 3000;
const SPACE_LIMIT_MS = 3000;
const LEFT_AT_ONCE = 5;
const LEAVINGS = "leavings";

/** What was not answered may be done soon, and later where the reader has waited for long. */
const UNANSWERED_LIMIT_MS = 5000;

/** A space that the reader leaves, with the rooms that go with it. A large one takes a slow homeserver minutes. */
interface Leaving {
  readonly spaceId: string;
  readonly roomIds: readonly string[];
}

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

/** What stands before a homeserver gives up on it before it is done, as we do. */
const isUnanswered = (error: unknown): boolean =>
  error instanceof HomeserverError && error.code === undefined && ["Network", "Server"].includes(error.kind);

export function membershipOperations(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  markDirect: MarkDirect,
) {
  const { homeserver, own, rooms, serverName, userId, turns } = context;

  /** Whoever leaves a channel and joins it again is in it then, however slow the homeserver is. */
  const inTurn = (roomId: string, work: () => Promise<void>): Promise<void> => turns.run(`member of ${roomId}`, work);
  const join = async (roomId: string, via: readonly string[]): Promise<void> => {
    await inTurn(roomId, async () => void (await arrivals.join(roomId, via)));
    await arrivals.arrived(roomId);
  };

  const isIn = (roomId: string): boolean => ["join", "invite"].includes(rooms.room(roomId)?.membership ?? "leave");
  const leaveNow = async ({ leaveRoom }: Pick<Homeserver, "leaveRoom">, roomId: string): Promise<void> => {
    if (!isIn(roomId)) return;
    const began = performance.now();
    // Whoever was put out while they were asked has what they want.
    await leaveRoom(roomId).catch((error: unknown) =>
      arrivals.unlessDone(error, performance.now() - began, () => !isIn(roomId)),
    );
  };
  /** Leaves a room, or declines the invitation to it. No list has it from the first moment on. */
  const leave = (roomId: string): Promise<void> =>
    book.whileLeaving([roomId], () =>
      inTurn(roomId, async () => {
        await leaveNow(homeserver, roomId);
        await arrivals.until(() => !isIn(roomId), DEPARTURE_LIMIT_MS);
      }),
    );

  /** Whether a room says itself that it belongs to one of these spaces. */
  const namesOneOf = (spaceIds: ReadonlySet<string>, { number }: RoomEntry): boolean => {
    const { allow } = rooms.stateContent(number, "m.room.join_rules");
    const isOpenTo = (way: unknown): boolean => spaceIds.has(text(record(way)?.room_id) ?? "");
    const isParent = ({ state_key, content }: MatrixEvent): boolean =>
      spaceIds.has(state_key ?? "") && texts(content.via).length > 0;
    return (Array.isArray(allow) && allow.some(isOpenTo)) || rooms.states(number, "m.space.parent").some(isParent);
  };

  /**
   * The rooms that the reader leaves with a space. Whoever leads it can list anything there, also what is others'. So a
   * space that doesn't name this one stays, with its channels, and so does a private room: there would be no way back.
   */
  const partsOf = (space: MappedSpace): readonly RoomEntry[] => {
    const places = new Set([space.spaceId]);
    const joined: RoomEntry[] = [];
    const categories = space.categories.filter(({ spaceId }) => {
      const entry = book.entries.get(spaceId);
      if (entry?.membership === "join") {
        if (!namesOneOf(places, entry)) return false;
        joined.push(entry);
      }
      places.add(spaceId);
      return true;
    });
    const channels = roomsOfSpace(book, { ...space, categories });
    return [...channels.filter((room) => !room.summary.isPrivate || namesOneOf(places, room)), ...joined];
  };

  /** The rooms first, then the space. What can't be left stays on its own, and holds up nothing. */
  const leavings = openErrands(context, LEAVINGS, async ({ spaceId, roomIds }: Leaving, errand) => {
    // Whoever was told of a failure is still in all of it.
    if (errand.isLeft) return;
    rooms.keep(LEFT_WITH_SPACES, [
      ...new Set([...(rooms.kept<readonly string[]>(LEFT_WITH_SPACES) ?? []), ...roomIds]),
    ]);
    const someAtOnce = atOnce(LEFT_AT_ONCE);
    const leaveOne = async (roomId: string): Promise<void> => {
      errand.end.throwIfAborted();
      try {
        await leaveNow(errand.homeserver, roomId);
        errand.begin();
      } catch (error) {
        log.warn("a room of a space could not be left", { spaceId, roomId, error });
        if (error instanceof HomeserverError && error.mayPass) throw error;
      }
    };
    const outcomes = await Promise.allSettled(roomIds.map((roomId) => someAtOnce(() => leaveOne(roomId))));
    const failure = outcomes.find((outcome) => outcome.status === "rejected");
    if (failure) throw failure.reason;
    await leave(spaceId);
  });
  const leaveAll = (leaving: Leaving): Promise<void> =>
    book.whileLeaving([leaving.spaceId, ...leaving.roomIds], () => leavings.run(leaving));
  for (const { ask, isLeft } of notedErrands<Leaving>(own, LEAVINGS)) {
    if (isLeft) continue;
    leaveAll(ask).catch((error: unknown) => log.warn("a space could not be left for good", { ...ask, error }));
  }
  // Whoever comes back while that waits for the homeserver stays.
  arrivals.follow((roomId) => void leavings.drop((one) => one.spaceId === roomId || one.roomIds.includes(roomId)));

  /** Leaves every channel of the space, but those that another space of the reader's lists too, then the space. */
  const leaveSpace = (spaceId: string): Promise<void> => {
    const mapped = book.spaceOf(spaceId);
    const others = book.spaces.filter((space) => space !== mapped);
    const kept = new Set(others.flatMap((space) => roomsOfSpace(book, space)));
    const parts = mapped ? partsOf(mapped) : [];
    return leaveAll({ spaceId, roomIds: parts.filter((room) => !kept.has(room)).map((room) => room.summary.roomId) });
  };

  interface Following {
    readonly spaceId: string;
    readonly inviter: string;
  }
  const spacesToJoin = openErrands(context, "spaces-to-join", async ({ spaceId, inviter }: Following, errand) => {
    errand.begin();
    // The reader may have answered that invitation meanwhile.
    if (rooms.room(spaceId)?.membership === "invite") await join(spaceId, [serverOf(inviter)]);
  });
  /** Whoever is invited to a channel is invited to its space with it. They answer once, and come to both. */
  const joinSpaceOf = async (roomId: string, inviter: string): Promise<void> => {
    const channel = book.entries.get(roomId);
    const space = [...book.entries.values()].find(
      ({ membership, summary, number }) =>
        membership === "invite" &&
        summary.isSpace &&
        rooms.member(number, userId)?.event.sender === inviter &&
        channel !== undefined &&
        namesOneOf(new Set([summary.roomId]), channel),
    );
    if (!space) return;
    const joined = spacesToJoin.run({ spaceId: space.summary.roomId, inviter }).catch((error: unknown) => {
      log.info("the space of a channel could not be joined", { roomId, error });
    });
    await within(SPACE_LIMIT_MS, joined);
  };

  return {
    joinSpaceRoom: join,

    async joinNewRoom(roomId: string): Promise<string> {
      const earlier = book.entries.get(roomId);
      const next = earlier?.membership === "join" ? earlier.successor : undefined;
      // An address could lead elsewhere by now.
      if (!earlier || !next?.startsWith("!")) throw unknownHere("room");
      if (book.entries.get(next)?.membership === "join") return next;
      const mover = rooms.state(earlier.number, "m.room.tombstone")?.sender;
      const others = serversOf(rooms, roomId, serverName);
      await join(next, [...new Set([...(mover === undefined ? [] : [serverOf(mover)]), ...others])]);
      return next;
    },

    async acceptInvitation(roomId: string): Promise<void> {
      const invitation = rooms.memberIn(roomId, userId)?.event;
      // The inviter's server is the one that surely knows the room.
      const via = invitation ? [serverOf(invitation.sender)] : [];
      // Noted before the answer: without its mark the conversation would stand among the rooms, on all devices.
      const marked = invitation?.content.is_direct === true && markDirect(roomId, [invitation.sender]);
      await arrivals.join(roomId, via);
      await Promise.all([arrivals.welcomed(roomId), marked]);
      if (invitation) await joinSpaceOf(roomId, invitation.sender);
    },

    declineInvitation: leave,
    leaveRoom: leave,
    leaveSpace,
  };
}
