import { Logger } from "../../shared/log.ts";
import { backgroundWork } from "../background-work.ts";
import type { Follower } from "../interface.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { RoomBook } from "./room-book.ts";
import { isJoinedSpace } from "./room-book.ts";
import type { SpaceDirectory } from "./space-tree.ts";

const log = new Logger("matrix-core/rooms/channel-joins");

const KEPT = "rooms/joined-for-spaces";

/**
 * Joins the channels that a space asks its members to join, in its categories too: all of them when the reader comes to the
 * space, later each new one. A channel is joined for the reader once only, so whoever leaves it stays out.
 */
export function keepChannelsJoined(context: SessionContext, book: RoomBook, directory: SpaceDirectory): Follower {
  const { homeserver, rooms, closing } = context;
  const known = new Set(rooms.kept<readonly string[]>(KEPT));
  const isFirstRun = rooms.kept(KEPT) === undefined;
  const end = new AbortController();
  let joining: { readonly roomId: string; readonly end: AbortController } | undefined;

  const suggested = (): { readonly spaceId: string; readonly roomId: string; readonly via: readonly string[] }[] =>
    [...book.entries.values()]
      .filter(isJoinedSpace)
      .flatMap(({ summary, children = [] }) =>
        children
          .filter(({ roomId, isSuggested }) => isSuggested && !known.has(roomId))
          .map(({ roomId, via }) => ({ spaceId: summary.roomId, roomId, via })),
      );
  const isSuggested = (roomId: string): boolean => suggested().some((channel) => channel.roomId === roomId);
  const remember = (roomIds: readonly string[]): void => {
    for (const roomId of roomIds) known.add(roomId);
    rooms.keep(KEPT, [...known]);
  };

  /** A large space takes minutes, where the homeserver lets nobody join many rooms at once. */
  const run = backgroundWork("joining the channels of a space", AbortSignal.any([closing, end.signal]), async () => {
    const wanted = suggested();
    for (const spaceId of new Set(wanted.map((channel) => channel.spaceId))) {
      try {
        await directory.load(spaceId);
      } catch (error) {
        log.debug("a space's channels could not be read", { spaceId, error });
        if (isOffline(error)) throw error;
      }
    }
    for (const { roomId, via } of wanted) {
      if (end.signal.aborted) return;
      // The reader may have left the space by now.
      if (!isSuggested(roomId)) continue;
      const membership = book.entries.get(roomId)?.membership;
      const isOpenToReader =
        membership === "invite" || directory.joinable.has(roomId) || directory.categories.has(roomId);
      if (membership !== "join" && isOpenToReader) {
        joining = { roomId, end: new AbortController() };
        const signal = AbortSignal.any([end.signal, joining.end.signal]);
        try {
          await homeserver.background.joinRoom(roomId, via, signal);
        } catch (error) {
          log.debug("a channel of a space could not be joined", { roomId, error });
          if (isOffline(error)) throw error;
          // The next run tries again what may work by then.
          if (error instanceof HomeserverError && error.mayPass) continue;
        } finally {
          joining = undefined;
        }
      }
      remember([roomId]);
    }
  });

  void context.synced.then(() => {
    if (end.signal.aborted) return;
    // Spaces from before this device signed in are as the reader left them.
    if (isFirstRun) remember(suggested().map((channel) => channel.roomId));
    else run();
  });
  const unfollow = book.follow((_, spacesChanged) => {
    if (!spacesChanged || rooms.kept(KEPT) === undefined) return;
    if (joining && !isSuggested(joining.roomId)) joining.end.abort();
    run();
  });
  return {
    close() {
      end.abort();
      unfollow();
    },
  };
}

const isOffline = (error: unknown): boolean => error instanceof HomeserverError && error.kind === "Network";
