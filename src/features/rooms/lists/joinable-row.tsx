import { memo } from "react";
import { rovingItemProps } from "../../../common/controls/focus/roving-focus.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { ELLIPSIS } from "../../../common/controls/progress-lines.ts";
import type { JoinableRoom } from "../../../shared/core-port/rooms.ts";
import { RowFrame, RowHash } from "../rows/row-frame.tsx";
import { FAINT_LOOK } from "../rows/row-look.ts";
import styles from "./joinable-row.module.css";

const JOINING = `Joining${ELLIPSIS}`;

interface JoinableRowProps {
  readonly room: JoinableRoom;
  /** The press has been made, and the homeserver takes its time. */
  readonly isJoining: boolean;
  readonly tabStop: boolean;
  readonly onFocused: (key: string) => void;
  readonly onJoin: (room: JoinableRoom) => void;
  readonly number: number | undefined;
  readonly count: number | undefined;
}

/** A channel that a press joins. */
export const JoinableRow = memo(function JoinableRow({
  room,
  isJoining,
  tabStop,
  onFocused,
  onJoin,
  number,
  count,
}: JoinableRowProps) {
  return (
    <RowFrame
      name={room.displayName}
      state={isJoining ? JOINING : undefined}
      look={FAINT_LOOK}
      shape="Channel"
      icon={<RowHash locked={false} />}
      tooltip="Join this channel"
      onClick={() => onJoin(room)}
      roving={rovingItemProps(room.roomId, tabStop, onFocused)}
      number={number}
      count={count}
    >
      {isJoining ? <span className={styles.joining}>{JOINING}</span> : <Glyph name="Plus" />}
    </RowFrame>
  );
});
