import { useEffect, useState } from "react";
import type { Core } from "../../common/core/core.ts";
import { withKeptParts } from "../../common/core/kept-parts.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PinnedList } from "../../shared/core-port/reading.ts";

/** Where a card's list of pinned messages stands. "Refused" is final: the core gives no more of it. */
export type PinnedStatus =
  { readonly kind: "Waiting" } | { readonly kind: "Refused" } | { readonly kind: "Listed"; readonly list: PinnedList };

/** Follows a room's pinned messages while the card that asks is open. */
export function usePinnedList(core: Pick<Core, "followPinned">, roomId: RoomId): PinnedStatus {
  const [status, setStatus] = useState<PinnedStatus>({ kind: "Waiting" });
  useEffect(
    () =>
      core.followPinned(roomId, {
        list: (list) =>
          setStatus((before) => ({
            kind: "Listed",
            list: withKeptParts(before.kind === "Listed" ? before.list : undefined, list),
          })),
        ended: (error) => {
          if (error) setStatus({ kind: "Refused" });
        },
      }),
    [core, roomId],
  );
  return status;
}
