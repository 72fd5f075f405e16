/*
 * Draws the open room's name for the header in one of two shapes. `RoomTitle` chooses between them
 * by the room and the reader's rights: a group conversation that they may change becomes a button
 * which hands the room's id to `requests.editGroup`, any other room a plain heading under a
 * tooltip. Both shapes put a mark before the name, a picture for a conversation and a hash sign
 * otherwise.
 */
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { RoomPicture } from "../../../common/controls/people/room-picture.tsx";
import { isConversation, type RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { mayEditGroup, type ReadOf } from "../../../common/controls/room-menus/room-rights.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomRights } from "../../../shared/core-port/rooms.ts";
import styles from "./room-title.module.css";

/** The size of a conversation's picture before its name. */
const PICTURE_SIZE = 24;

interface TitleProps {
  readonly room: RoomSummary;
  readonly drawing?: RoomDrawing | undefined;
}

interface RoomTitleProps extends TitleProps {
  readonly groupRights: ReadOf<RoomRights>;
  readonly requests: Pick<RoomRequests, "editGroup">;
  /** What the header has no room to say of the room: the pointer finds it here. */
  readonly unsaid?: string | undefined;
}

/** The open room's name. That of a group conversation which the reader may change leads to changing it. */
export function RoomTitle({ room, drawing, groupRights, requests, unsaid }: RoomTitleProps) {
  // While the rights are still "Reading" the name stays plain, and the button comes only once they
  // are known to allow the change. That test has to come first, as `mayEditGroup` is given
  // whatever is left after it.
  const isEditable = room.isGroupDm && groupRights !== "Reading" && mayEditGroup(groupRights);
  if (isEditable) {
    return <EditGroupPill room={room} requests={requests} />;
  }
  // With nothing unsaid the tooltip is held shut; the empty text is only there to fill its
  // property.
  return (
    <Tooltip text={unsaid ?? ""} placement="Above" shut={unsaid === undefined}>
      <div className={styles.plain}>
        <RoomMark room={room} drawing={drawing} />
        <h1 className={styles.name}>{room.displayName}</h1>
      </div>
    </Tooltip>
  );
}

function RoomMark({ room, drawing }: TitleProps) {
  if (isConversation(room, drawing)) {
    return <RoomPicture room={room} size={PICTURE_SIZE} className={styles.mark} />;
  }
  return (
    <span aria-hidden="true" className={styles.hash}>
      #
    </span>
  );
}

/**
 * The button stands inside the `h1`, so the room's name is a level 1 heading in both shapes.
 */
function EditGroupPill({ room, requests }: TitleProps & Pick<RoomTitleProps, "requests">) {
  return (
    <h1 className={styles.heading}>
      <Tooltip text="Edit Group" placement="Above">
        <button type="button" onClick={() => requests.editGroup(room.roomId)} className={styles.pill}>
          <RoomMark room={room} drawing="ByRoom" />
          <span className={styles.name}>{room.displayName}</span>
          <Glyph name="PencilSimple" className={styles.pencil} />
        </button>
      </Tooltip>
    </h1>
  );
}
