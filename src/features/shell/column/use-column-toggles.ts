import { useEffect, useMemo, useState } from "react";
import type { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { Jump, RoomOpener, ThreadToOpen } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../../shared/core-port/messages.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { ModViewTarget } from "../../moderation/mod-view-column.tsx";
import type { SearchOrigin } from "../../search/search-origin.ts";
import { ColumnFollowing } from "./column-following.ts";
import {
  COLUMN_AT_START,
  type ColumnState,
  type ColumnToggle,
  type RoomWidth,
  type TakenPanel,
  turnedFiles,
  turnedToggle,
  withModView,
  withoutPanel,
  withPanelAside,
  withResultsBack,
  withSearch,
  withThread,
} from "./column-state.ts";

/** What the views do to the right column. The operations stay the same for the workspace's life. */
interface ColumnOperations {
  readonly turn: (toggle: ColumnToggle, roomId: RoomId, width: RoomWidth) => void;
  readonly turnFiles: (roomId: RoomId) => void;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
  readonly openSearch: (origin: SearchOrigin, query: SearchQuery) => void;
  /** Opens the message to which the panel leads. */
  readonly jumpFromPanel: (message: Jump) => void;
  /** Lets the panel give way to the conversation under it. */
  readonly putPanelAside: () => void;
  /** Shows the results again that a jump has put aside. */
  readonly bringResultsBack: () => void;
  readonly openModView: (target: ModViewTarget) => void;
  readonly closePanel: (kind: TakenPanel["kind"]) => void;
}

export interface ColumnToggles {
  readonly column: ColumnState;
  readonly operations: ColumnOperations;
}

/** Holds the right column's state; it follows the open room and the threads that openings ask for. */
export function useColumnToggles(
  chosenPlace: ChosenPlaceStore,
  threads: OpeningRequests<ThreadToOpen>,
  opener: Pick<RoomOpener, "openMessage" | "stay">,
): ColumnToggles {
  const [column, setColumn] = useState(COLUMN_AT_START);
  const [following] = useState(() => new ColumnFollowing(chosenPlace, threads, opener, setColumn));
  useEffect(() => following.start(), [following]);

  const operations = useMemo<ColumnOperations>(
    () => ({
      turn: (toggle, roomId, width) => setColumn((state) => turnedToggle(state, toggle, roomId, width)),
      turnFiles: (roomId) => setColumn((state) => turnedFiles(state, roomId)),
      openThread: (key, root) => {
        // It has a message box of its own, which they want now.
        opener.stay();
        setColumn((state) => withThread(state, key, root));
      },
      openSearch: (origin, query) => setColumn((state) => withSearch(state, origin, query)),
      openModView: (target) => setColumn((state) => withModView(state, target)),
      closePanel: (kind) => setColumn((state) => withoutPanel(state, kind)),
      jumpFromPanel: (message) => void following.jumpFromPanel(message),
      putPanelAside: () => setColumn(withPanelAside),
      bringResultsBack: () => setColumn(withResultsBack),
    }),
    [following, opener],
  );
  return useMemo(() => ({ column, operations }), [column, operations]);
}
