import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { useReturned } from "../../common/controls/use-returns.ts";
import type { Core, RoomFilesListing } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { FileNews, RoomFile } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";
import { FilePictures } from "./file-pictures.ts";

const logger = new Logger("features/room-files/use-room-files");

/** The files of a room as far as they were read. */
export interface RoomFilesStatus {
  readonly files: readonly RoomFile[];
  readonly loading: boolean;
  /** The last page could not be read. It is asked for again once the homeserver is back, or the listing opened anew. */
  readonly failed: boolean;
  /** There is another page to ask for. */
  readonly more: boolean;
  /** There once the first page is. */
  readonly pictures?: FilePictures;
}

const LOADING: RoomFilesStatus = { files: [], loading: true, failed: false, more: false };

interface OpenListing {
  readonly listing: RoomFilesListing;
  readonly pictures: FilePictures;
  /** A page is under way. */
  paging: boolean;
}

/** A file that came while the first page was read may be in both. */
function withNews(listed: readonly RoomFile[], news: FileNews | undefined): readonly RoomFile[] {
  if (!news) return listed;
  const told = new Set([...news.deleted, ...news.files.map(({ eventId }) => eventId)]);
  return [...news.files, ...listed.filter(({ eventId }) => !told.has(eventId))];
}

/** Holds the room's file listing open while the panel that asks stands. What is shared meanwhile comes first. */
export function useRoomFiles(
  core: Pick<Core, "account" | "openRoomFiles" | "newFiles">,
  roomId: RoomId,
  urls: ObjectUrls,
): RoomFilesStatus & { readonly loadMore: () => void } {
  const [status, setStatus] = useState(LOADING);
  const open = useRef<OpenListing>(undefined);

  const readPage = useCallback(
    async (opened: OpenListing): Promise<void> => {
      opened.paging = true;
      try {
        let page = await opened.listing.loadMore();
        // The core comes back from time to time, also where nobody has shared a file for years.
        while (page.files.length === 0 && page.hasMore && open.current === opened)
          page = await opened.listing.loadMore();
        if (open.current !== opened) return;
        const { files, hasMore } = page;
        const { pictures } = opened;
        setStatus((before) => ({
          files: [...before.files, ...files],
          loading: false,
          failed: false,
          more: hasMore,
          pictures,
        }));
      } catch (error) {
        if (open.current !== opened) return;
        logger.warn("a page of the room's files could not be loaded", { roomId, error });
        setStatus((before) => ({ ...before, loading: false, failed: true, more: false }));
      } finally {
        opened.paging = false;
      }
    },
    [roomId],
  );

  useEffect(() => {
    const listing = core.openRoomFiles(roomId);
    const opened = { listing, pictures: new FilePictures(listing, roomId, urls), paging: false };
    open.current = opened;
    void readPage(opened);
    return () => {
      open.current = undefined;
      opened.pictures.close();
      listing.close();
    };
  }, [core, roomId, urls, readPage]);

  const loadMore = useCallback((): void => {
    const opened = open.current;
    if (!opened || opened.paging) return;
    setStatus((before) => ({ ...before, loading: true, failed: false }));
    void readPage(opened);
  }, [readPage]);

  useReturned(core.account, () => {
    open.current?.pictures.tryAgain();
    if (status.failed) loadMore();
  });

  const news = useStore(core.newFiles(roomId));
  const files = useMemo(() => withNews(status.files, news), [status.files, news]);
  return { ...status, files, loadMore };
}
