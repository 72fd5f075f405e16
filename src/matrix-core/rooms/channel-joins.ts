import { Logger } from "../../shared/log.ts";
import { arrivalOf } from "../attention/unread.ts";
import { backgroundWork } from "../background-work.ts";
import type { Follower } from "../interface.ts";
import { HomeserverError, whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { Arrivals } from "./arrivals.ts";
import type { RoomBook } from "./room-book.ts";
import { isJoinedSpace } from "./room-entry.ts";
import type { SpaceDirectory } from "./space-tree.ts";
import { isOut } from "./standing.ts";

const log = new Logger("matrix-core/rooms/channel-joins");

/** What fails for longer is joined by a later run. */
const TRIES = 3;
const KEPT = "rooms/joined-for-spaces";
/** Channels that the reader left only as they left their space. Whoever comes back to it finds them again. */
export const LEFT_WITH_SPACES = "rooms/left-with-spaces";
export const leftWithSpaces = (rooms: RoomStore): ReadonlySet<string> => new Set(rooms.kept(LEFT_WITH_SPACES));

/**
 * Joins a space's own channels, in its categories too: those that open to its members, where it asks them to join. That is
 * all of them when the reader comes to the space, later each new one, and the room in which a channel of theirs goes on.
 * Whoever leads a space can list and recommend anything there; the rest waits for the reader. A channel is joined for them
 * once only, so whoever was out of it stays out.
 */
export function keepChannelsJoined(
  context: SessionContext,
  book: RoomBook,
  directory: SpaceDirectory,
  arrivals: Arrivals,
): Follower {
  const { database, homeserver, rooms, userId, closing } = context;
  const known = new Set(rooms.kept<readonly string[]>(KEPT));
  const isFirstRun = rooms.kept(KEPT) === undefined;
  const end = new AbortController();
  let joining: { readonly roomId: string; readonly end: AbortController } | undefined;

  /** The rooms in which those go on that the reader is in. */
  const successors = (): ReadonlySet<string | undefined> =>
    new Set([...book.entries.keys()].map((roomId) => book.joined(roomId)?.successor));
  const suggested = (): { readonly spaceId: string; readonly roomId: string; readonly via: readonly string[] }[] => {
    const comingBack = leftWithSpaces(rooms);
    const next = successors();
    return [...book.entries.values()].filter(isJoinedSpace).flatMap(({ summary, children = [] }) =>
      children
        .filter(({ roomId, isSuggested }) => isSuggested || next.has(roomId))
        .filter(({ roomId }) => !known.has(roomId) || comingBack.has(roomId))
        .map(({ roomId, via }) => ({ spaceId: summary.roomId, roomId, via })),
    );
  };
  const isSuggested = (roomId: string): boolean => suggested().some((channel) => channel.roomId === roomId);
  const remember = (roomIds: readonly string[]): void => {
    for (const roomId of roomIds) known.add(roomId);
    rooms.keep(KEPT, [...known]);
    rooms.keep(LEFT_WITH_SPACES, [...leftWithSpaces(rooms).difference(new Set(roomIds))]);
  };

  /**
   * Whether a channel that the reader is in goes on here, and they are invited. Into one that is open to anybody they are not
   * put: it may be that of others, to which somebody leads all their members.
   */
  const isInvitedOn = (roomId: string): boolean =>
    successors().has(roomId) && book.entries.get(roomId)?.membership === "invite";

  /** Whether a channel opens to the members of the space that lists it, or of the one round that, and not of another. */
  const isOwn = async (spaceId: string, roomId: string, via: readonly string[]): Promise<boolean> => {
    if (!directory.forMembers.has(roomId)) return false;
    const told = await homeserver.background.roomSummary(roomId, via).catch(whereNotOffered(() => undefined));
    const around = book.spaces.filter((space) => space.categories.some((category) => category.spaceId === spaceId));
    const own = [spaceId, ...around.map((space) => space.spaceId)];
    return told?.allowed_room_ids?.some((id) => own.includes(id)) ?? true;
  };

  /** Whether the reader has left a channel, on any device, or was put out. */
  const wasOut = async (spaceId: string, roomId: string): Promise<boolean> => {
    // Nobody is told of rooms that they were never in.
    const own =
      rooms.memberIn(roomId, userId)?.event ??
      (await homeserver.background
        .member(roomId, userId)
        .catch(whereRefused(["Forbidden", "NotFound"], () => undefined)));
    if (own?.sender !== userId || !leftWithSpaces(rooms).has(roomId)) return isOut(own?.content.membership);
    // They may have come back on another device, and have left it there for itself. Both times are by their own homeserver.
    const cameBackAt = arrivalOf(database, userId, rooms.ensure(spaceId))?.time ?? 0;
    return isOut(own.content.membership) && own.origin_server_ts > cameBackAt;
  };

  /** A large space takes minutes, where the homeserver lets nobody join many rooms at once. */
  const run = backgroundWork("joining the channels of a space", AbortSignal.any([closing, end.signal]), async () => {
    const wanted = suggested().filter(({ roomId }) => !directory.isUntold(roomId));
    /** Spaces of which the homeserver may tell more later. */
    const untold = new Set<string>();
    /** Why some of it is to be tried again. */
    let hitch: HomeserverError | undefined;
    for (const spaceId of new Set(wanted.map((channel) => channel.spaceId))) {
      try {
        await directory.load(spaceId);
      } catch (error) {
        log.debug("a space's channels could not be read", { spaceId, error });
        if (isOffline(error)) throw error;
        if (!(error instanceof HomeserverError) || !error.mayPass) continue;
        hitch = error;
        untold.add(spaceId);
      }
    }
    for (const { spaceId, roomId, via } of wanted) {
      if (end.signal.aborted) return;
      // The reader may have left the space by now.
      if (!isSuggested(roomId) || untold.has(spaceId) || directory.isUntold(roomId)) continue;
      if (!book.joined(roomId)) {
        const own = new AbortController();
        joining = { roomId, end: own };
        const signal = AbortSignal.any([end.signal, own.signal]);
        try {
          if ((isInvitedOn(roomId) || (await isOwn(spaceId, roomId, via))) && !(await wasOut(spaceId, roomId)))
            await askAgain(() => arrivals.joinByItself(roomId, via, signal), {
              tries: TRIES,
              closing: signal,
            });
        } catch (error) {
          log.debug("a channel of a space could not be joined", { roomId, error });
          if (own.signal.aborted) {
            if (!book.joined(roomId)) continue;
          } else if (isOffline(error)) throw error;
          else if (error instanceof HomeserverError && error.mayPass) {
            hitch = error;
            continue;
          }
        } finally {
          joining = undefined;
        }
      }
      remember([roomId]);
    }
    if (hitch) throw hitch;
  });

  void context.synced.then(() => {
    if (end.signal.aborted) return;
    // Spaces from before this device signed in are as the reader left them.
    if (isFirstRun) remember(suggested().map((channel) => channel.roomId));
    else run();
  });
  /** Until then nobody can tell which spaces are from before this device signed in. */
  const isReady = (): boolean => rooms.kept(KEPT) !== undefined;
  const unfollowDirectory = directory.follow(() => isReady() && run());
  const unfollow = book.follow((changes, spacesChanged) => {
    // The reader may be quicker, and out again by the time that the homeserver takes another join.
    if (joining && book.joined(joining.roomId)) joining.end.abort();
    const goesOn = changes.some(({ before, after }) => before?.successor !== after?.successor);
    if (!(spacesChanged || goesOn) || !isReady()) return;
    if (joining && !isSuggested(joining.roomId)) joining.end.abort();
    run();
  });
  return {
    close() {
      end.abort();
      unfollowDirectory();
      unfollow();
    },
  };
}

const isOffline = (error: unknown): boolean => error instanceof HomeserverError && error.kind === "Network";
