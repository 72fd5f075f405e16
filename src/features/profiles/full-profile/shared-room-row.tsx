/*
 * Draws one shared room or space as a list item with a pressable row. It keeps no state and hands
 * the whole room to `onOpen`, so the list around it decides what a press does; here `isSpace` only
 * picks the picture's shape, a rounded square for a space and a circle for a room.
 */
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { SharedRoom } from "../../../shared/core-port/people.ts";
import styles from "./shared-tabs.module.css";

interface SharedRoomRowProps {
  readonly room: SharedRoom;
  readonly onOpen: (room: SharedRoom) => void;
}

/** A room or space that leads there. */
export function SharedRoomRow({ room, onOpen }: SharedRoomRowProps) {
  return (
    <li>
      <RowButton selected={false} inCard onClick={() => onOpen(room)} className={styles.row}>
        <FacePicture face={room} size={AVATAR_SIZES.Message} shape={room.isSpace ? "RoundedSquare" : "Circle"} />
        <span className={styles.name}>{room.name}</span>
      </RowButton>
    </li>
  );
}
