import type { CoreRoomFiles, CoreSession, CoreThreadList, Follower } from "../../../matrix-core/interface.ts";
import type { CoreError } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ThreadEntry } from "../../../shared/core-port/reading.ts";
import { refusal } from "../rejection.ts";

interface ThreadSink {
  threads(threads: readonly ThreadEntry[]): void;
  end(): void;
}

interface OpenThreadList {
  readonly roomId: RoomId;
  readonly list: Promise<CoreThreadList>;
  readonly sink: ThreadSink;
  threads?: Follower;
  closed: boolean;
}

interface OpenFileListing {
  readonly roomId: RoomId;
  readonly listing: CoreRoomFiles;
}

const noThreadList = (roomId: RoomId): CoreError => refusal(`no thread list of ${roomId} is open`);

/** Keeps the one thread list and the one file listing that the page has open, each of some room. */
export class ListingHolder {
  #threadList: OpenThreadList | undefined;
  #fileListing: OpenFileListing | undefined;

  /** Opens the room's thread list in place of the one open before and follows it until the follower is closed. */
  async followThreads(session: CoreSession, roomId: RoomId, sink: ThreadSink): Promise<Follower> {
    const older = this.#threadList;
    if (older) {
      this.#closeThreads(older);
      older.sink.end();
    }
    const opened: OpenThreadList = { roomId, list: session.openThreadList(roomId), sink, closed: false };
    this.#threadList = opened;
    try {
      const list = await opened.list;
      if (!opened.closed) opened.threads = list.followThreads((threads) => sink.threads(threads));
    } catch (error) {
      this.#closeThreads(opened);
      throw error;
    }
    return { close: () => this.#closeThreads(opened) };
  }

  /** The next page of the open thread list; gives whether the last page is loaded. */
  async loadMoreThreads(roomId: RoomId): Promise<boolean> {
    const opened = this.#threadList;
    if (opened?.roomId !== roomId) throw noThreadList(roomId);
    const list = await opened.list;
    if (opened.closed) throw noThreadList(roomId);
    return list.loadMore();
  }

  openFiles(session: CoreSession, roomId: RoomId): void {
    this.end();
    this.#fileListing = { roomId, listing: session.openRoomFiles(roomId) };
  }

  files(roomId: RoomId): CoreRoomFiles {
    if (this.#fileListing?.roomId !== roomId) throw refusal(`no file listing of ${roomId} is open`);
    return this.#fileListing.listing;
  }

  closeFiles(roomId: RoomId): void {
    if (this.#fileListing?.roomId === roomId) this.end();
  }

  /** Closes the file listing. The thread list closes with its subscription. */
  end(): void {
    const open = this.#fileListing;
    this.#fileListing = undefined;
    open?.listing.close();
  }

  /** Nothing of the list reaches the page from now on; the core's list is closed once it has opened. */
  #closeThreads(opened: OpenThreadList): void {
    if (opened.closed) return;
    opened.closed = true;
    if (this.#threadList === opened) this.#threadList = undefined;
    opened.threads?.close();
    void opened.list.then(
      (list) => list.close(),
      () => {},
    );
  }
}
