/*
 * Draws a channel that the reader hasn't joined as a faint row with a plus, which gives way to
 * progress words while a join runs. It is memoized, so it skips drawing as long as its props stay
 * identical; onFocused and onJoin should therefore keep their identity between renders of the
 * parent.
 */
import { memo } from "react";
import { rovingItemProps } from "../../../common/controls/focus/roving-focus.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { JoinableRoom } from "../../../shared/core-port/rooms.ts";
import { RowFrame, RowHash } from "../rows/row-frame.tsx";
import { FAINT_LOOK } from "../rows/row-look.ts";
import styles from "./joinable-row.module.css";

interface JoinableRowProps {
  readonly room: JoinableRoom;
  /** Says that the reader is joining it. */
  readonly underWay: string | undefined;
  /**
   * Whether this row is the one that the Tab key reaches in its list.
   */
  readonly tabStop: boolean;
  readonly onFocused: (key: string) => void;
  /**
   * Gets the whole room, because joining needs its via and displayName besides the id.
   */
  readonly onJoin: (room: JoinableRoom) => void;
  readonly number: number | undefined;
  readonly count: number | undefined;
}

/** A channel that a press joins. */
export const JoinableRow = memo(function JoinableRow({
  room,
  underWay,
  tabStop,
  onFocused,
  onJoin,
  number,
  count,
}: JoinableRowProps) {
  return (
    <RowFrame
      name={room.displayName}
      state={underWay}
      look={FAINT_LOOK}
      shape="Channel"
      icon={<RowHash locked={false} />}
      tooltip="Join this channel"
      onClick={() => onJoin(room)}
      roving={rovingItemProps(room.roomId, tabStop, onFocused)}
      number={number}
      count={count}
    >
      {underWay ? <span className={styles.joining}>{underWay}</span> : <Glyph name="Plus" />}
    </RowFrame>
  );
});
