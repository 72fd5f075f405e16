import { memo, useLayoutEffect, useMemo, useRef } from "react";
import { NO_REVEALS, type SpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { EditingState } from "../../../common/core/timeline/edit-store.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { type Mosaics, mosaicsOf, NO_MOSAICS } from "../media/mosaics.ts";
import type { RowHost } from "../row/row-host.ts";
import { EmptyRow, TimelineRow } from "../row/timeline-row.tsx";

interface MessageRowsProps {
  readonly rows: readonly MessageItem[];
  /** The line above the new messages is drawn. */
  readonly drawsMarker: boolean;
  readonly mosaics: Mosaics;
  readonly host: RowHost;
  readonly today: number;
  readonly reveals: SpoilerReveals;
  /** The edit that is open in this list. */
  readonly edit: EditingState | undefined;
  /** Given to a room's list, for its beginning. */
  readonly room: RoomSummary | undefined;
}

/**
 * One list item for every row, in their order. The list is not virtualised: the core lets go of rows far from the reader.
 */
export const MessageRows = memo(function MessageRows(props: MessageRowsProps) {
  const { rows, drawsMarker, mosaics, host, today, reveals, edit, room } = props;
  return rows.map((item, index) => {
    const { itemId, kind } = item;
    if (mosaics.joined.has(itemId)) return <EmptyRow key={itemId} folded />;
    if (kind === "ReadMarker" && !drawsMarker) return <EmptyRow key={itemId} />;
    return (
      <TimelineRow
        key={itemId}
        item={item}
        host={host}
        today={today}
        // A revealed spoiler draws none of the others anew.
        reveals={mayHaveSpoiler(item) ? reveals : NO_REVEALS}
        mosaic={mosaics.mosaics.get(itemId)}
        isFirstNew={drawsMarker && rows[index - 1]?.kind === "ReadMarker"}
        edit={edit?.itemId === itemId ? edit : undefined}
        room={kind === "TimelineStart" ? room : undefined}
      />
    );
  });
});

/** The rest of a long message comes with a press. */
const mayHaveSpoiler = ({ rich, isCut }: MessageItem): boolean =>
  isCut || rich.some(({ runs }) => runs.some(({ spoiler }) => spoiler));

/** `edited` is drawn as a row of its own, so that the edit has a place. */
export function useMosaics(rows: readonly MessageItem[], formsMosaics: boolean, edited: ItemId | undefined): Mosaics {
  const last = useRef(NO_MOSAICS);
  const mosaics = useMemo(
    () => (formsMosaics ? mosaicsOf(rows, edited, last.current) : NO_MOSAICS),
    [rows, formsMosaics, edited],
  );
  useLayoutEffect(() => {
    last.current = mosaics;
  }, [mosaics]);
  return mosaics;
}
