import { useCallback, useEffect, useRef, useState } from "react";
import { useReturns } from "../../common/controls/use-returns.ts";
import type { Core, ThreadListing } from "../../common/core/core.ts";
import { withKeptParts } from "../../common/core/kept-parts.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/threads/use-thread-list");

/** A room's threads as far as they are known. They may come before their page is answered. */
export interface ThreadListStatus {
  /** After "Refused" the core gives no more of the list. It is opened anew once the homeserver is back. */
  readonly phase: "Loading" | "Loaded" | "Refused";
  readonly threads: readonly ThreadEntry[];
  /** There is another page to ask for. */
  readonly more: boolean;
  /** The last page asked for did not come. It can be asked for again. */
  readonly moreFailed: boolean;
}

const LOADING: ThreadListStatus = { phase: "Loading", threads: [], more: false, moreFailed: false };

interface OpenList {
  listing?: ThreadListing;
  /** A page is under way. */
  paging: boolean;
}

/** Holds the room's thread list open while the card that asks stands. */
export function useThreadList(
  core: Pick<Core, "account" | "openThreadList">,
  roomId: RoomId,
): ThreadListStatus & { readonly loadMore: () => void } {
  const [status, setStatus] = useState(LOADING);
  const current = useRef<OpenList>(undefined);
  const returns = useReturns(core.account, status.phase === "Refused");

  const readPage = useCallback(
    async (open: OpenList | undefined, first: boolean): Promise<void> => {
      if (!open?.listing || open.paging) return;
      open.paging = true;
      try {
        const isLast = await open.listing.loadMore();
        if (current.current !== open) return;
        setStatus((before) => ({
          ...before,
          phase: before.phase === "Refused" ? "Refused" : "Loaded",
          more: !isLast,
          moreFailed: false,
        }));
      } catch (error) {
        if (current.current !== open) return;
        logger.warn("a page of the thread list could not be loaded", { roomId, first, error });
        setStatus((before) => (first ? { ...before, phase: "Refused", more: false } : { ...before, moreFailed: true }));
      } finally {
        open.paging = false;
      }
    },
    [roomId],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies(returns): a list that was refused is opened anew.
  useEffect(() => {
    setStatus(LOADING);
    const open: OpenList = { paging: false };
    current.current = open;
    open.listing = core.openThreadList(roomId, {
      threads: (threads) => {
        if (current.current !== open) return;
        setStatus((before) => ({ ...before, threads: withKeptParts(before.threads, threads) }));
      },
      ended: (error) => {
        if (!error || current.current !== open) return;
        logger.warn("the thread list ended", { roomId, error });
        setStatus((before) => ({ ...before, phase: "Refused", more: false }));
      },
    });
    void readPage(open, true);
    return () => {
      current.current = undefined;
      open.listing?.close();
    };
  }, [core, roomId, readPage, returns]);

  const loadMore = useCallback((): void => void readPage(current.current, false), [readPage]);
  return { ...status, loadMore };
}
