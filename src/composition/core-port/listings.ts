/*
 * Opens a room's thread list and its file listing over the core port and gives the page a handle
 * to each. A handle keeps its own open flag, so once it is closed or replaced, `loadMore` and
 * `picture` are refused here without a request. Threads arrive through a subscription, files
 * through plain requests. `oneAtATime` can wrap either opener and marks the earlier handle as
 * replaced before it opens the next.
 */
import type { Calls, RoomFilesListing, ThreadListing, ThreadsFollower } from "../../common/core/core.ts";
import { CoreError } from "../../shared/core-error.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { Requests } from "../../shared/core-port/requests.ts";
import { Logger } from "../../shared/log.ts";
import { pageRecord } from "./page-record.ts";
import type { PortClient } from "./port-client.ts";
import { endErrorOf } from "./stream-stores.ts";

const logger = new Logger("composition/core-port/listings");

/** A listing of which the core host keeps one open at a time. */
interface Replaceable {
  /** Refuses every later call: the core host has opened another one in its place. */
  replace(): void;
}

function closedListing(what: string): CoreError {
  return new CoreError({ kind: "Failed", message: `the ${what} is closed or replaced` });
}

/** Opens listings one after the other; each replaces the one before. */
export function oneAtATime<Args extends readonly unknown[], Listing extends Replaceable>(
  open: (...args: Args) => Listing,
): (...args: Args) => Listing {
  let current: Listing | undefined;
  return (...args) => {
    current?.replace();
    current = open(...args);
    return current;
  };
}

export function openThreadListing(
  client: PortClient,
  { loadMoreThreads }: Calls<Requests>,
  roomId: RoomId,
  follower: ThreadsFollower,
): ThreadListing & Replaceable {
  let isOpen = true;
  // Kept apart from `isOpen` because `replace` clears that flag without telling the follower,
  // which still has to hear the end when the stream stops or the handle is closed.
  let isEnded = false;
  const end = (error?: CoreError): void => {
    isOpen = false;
    if (isEnded) return;
    isEnded = true;
    follower.ended(error);
  };
  const cancel = client.subscribe(
    "threadList",
    [roomId],
    (entries) => follower.threads(pageRecord(entries)),
    (rejection) => end(endErrorOf(rejection)),
  );
  return {
    async loadMore() {
      if (!isOpen) throw closedListing("thread list");
      return loadMoreThreads(roomId);
    },
    close() {
      // A cancelled subscription tells no end, so `end` has to tell the follower itself; on a
      // second close `isEnded` keeps it quiet.
      cancel();
      end();
    },
    replace() {
      isOpen = false;
    },
  };
}

export function openFilesListing(calls: Calls<Requests>, roomId: RoomId): RoomFilesListing & Replaceable {
  let isOpen = true;
  const opening = calls.openRoomFiles(roomId);
  opening.catch(() => {}); // Every later call meets the failure.
  const opened = async (): Promise<void> => {
    if (!isOpen) throw closedListing("file listing");
    await opening;
  };
  return {
    async loadMore() {
      await opened();
      return calls.loadMoreRoomFiles(roomId);
    },
    async picture(eventId, width, height) {
      await opened();
      return calls.roomFilePicture(roomId, eventId, width, height);
    },
    close() {
      // `closeRoomFiles` names only the room, so a replaced handle sends nothing: its request
      // could otherwise hit a newer listing of the same room.
      if (!isOpen) return;
      isOpen = false;
      calls.closeRoomFiles(roomId).catch((error) => {
        logger.warn("a room's file listing could not be closed", { roomId, error });
      });
    },
    replace() {
      isOpen = false;
    },
  };
}
