import { Logger } from "../../shared/log.ts";
import type { Follower } from "../interface.ts";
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
  let isOpen = true;
  let isRunning = false;
  let isStale = false;

  const suggested = (): { readonly spaceId: string; readonly roomId: string; readonly via: readonly string[] }[] =>
    [...book.entries.values()]
      .filter(isJoinedSpace)
      .flatMap(({ summary, children = [] }) =>
        children
          .filter(({ roomId, isSuggested }) => isSuggested && !known.has(roomId))
          .map(({ roomId, via }) => ({ spaceId: summary.roomId, roomId, via })),
      );
  const remember = (roomIds: readonly string[]): void => {
    for (const roomId of roomIds) known.add(roomId);
    rooms.keep(KEPT, [...known]);
  };

  const run = async (): Promise<void> => {
    isStale = true;
    if (isRunning) return;
    isRunning = true;
    while (isStale && isOpen && !closing.aborted) {
      isStale = false;
      const wanted = suggested();
      for (const spaceId of new Set(wanted.map((channel) => channel.spaceId))) {
        try {
          await directory.load(spaceId);
        } catch (error) {
          log.debug("a space's channels could not be read", { spaceId, error });
        }
      }
      for (const { roomId, via } of wanted) {
        if (!isOpen) break;
        const membership = book.entries.get(roomId)?.membership;
        const isOpenToReader =
          membership === "invite" || directory.joinable.has(roomId) || directory.categories.has(roomId);
        remember([roomId]);
        if (membership === "join" || !isOpenToReader) continue;
        await homeserver.joinRoom(roomId, via).catch((error: unknown) => {
          log.debug("a channel of a space could not be joined", { roomId, error });
        });
      }
    }
    isRunning = false;
  };

  void context.synced.then(() => {
    if (!isOpen) return;
    // Spaces from before this device signed in are as the reader left them.
    if (isFirstRun) remember(suggested().map((channel) => channel.roomId));
    else void run();
  });
  const unfollow = book.follow((_, spacesChanged) => {
    if (spacesChanged && rooms.kept(KEPT) !== undefined) void run();
  });
  return {
    close() {
      isOpen = false;
      unfollow();
    },
  };
}
