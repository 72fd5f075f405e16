/*
 * Lists the open invitations with an accept and a decline button for each, and a context menu that
 * acts on the inviter. The section follows two stores: the core's invitations decide which rows
 * exist, and answersUnderWay decides which of them are busy. Pressing a button starts
 * acceptInvitation or askAndDecline, whose progress comes back to the row through the second
 * store. The section keeps one piece of state of its own, the open context menu.
 */
import { useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { useTileFocus } from "../../../common/controls/cards/use-tile-focus.ts";
import { classNames } from "../../../common/controls/class-names.ts";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { GrowingRows } from "../../../common/controls/growing-rows.tsx";
import { contextMenuOf, type OpenContextMenu } from "../../../common/controls/menus/context-menu.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import { RoomPicture } from "../../../common/controls/people/room-picture.tsx";
import { ignoreAfterAsking, ignoreEntries } from "../../../common/controls/person-menus/ignore-actions.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { useStore } from "../../../common/core/use-store.ts";
import rows from "../rows/room-rows.module.css";
import { acceptInvitation, answersUnderWay, askAndDecline } from "./invitation-answers.ts";
import styles from "./invitations-section.module.css";
import { SectionHeading } from "./section-heading.tsx";

interface InvitationsSectionProps {
  readonly core: Core;
  readonly opener: Pick<RoomOpener, "openMade" | "waitAgain">;
}

/** The invitations that wait for the reader's answer; nothing while there is none. */
export function InvitationsSection({ core, opener }: InvitationsSectionProps) {
  const invitations = useStore(core.invitations);
  const dialogs = useDialogLayer();
  const toast = useToast();
  // Maps a room id to the words of its answer, such as "Joining...". A row without an entry gets
  // undefined and counts as idle.
  const answers = useStore(answersUnderWay);
  // One slot for the whole section, so opening a menu on another row replaces the first. It holds
  // the room as it was at that moment, together with the point to open at.
  const [menu, setMenu] = useState<OpenMenu>();
  const tileFocus = useTileFocus();
  // Must stay below the hooks: React needs the same hooks in each render, also when the last
  // invitation goes. It takes away the heading and an open menu as well.
  if (invitations.length === 0) return null;
  return (
    <>
      <SectionHeading words="Invitations" />
      <ul ref={tileFocus} aria-label="Invitations" className={classNames(rows.rows, styles.invitations)}>
        <GrowingRows rows={invitations}>
          {(room) => (
            <InvitationRow
              key={room.roomId}
              room={room}
              underWay={answers.get(room.roomId)}
              onAccept={() => void acceptInvitation(core, toast, room, opener)}
              onDecline={() => void askAndDecline(core, dialogs, toast, room)}
              onMenu={(point) => setMenu({ room, anchor: { kind: "Point", ...point } })}
            />
          )}
        </GrowingRows>
      </ul>
      {menu && <InviterMenu core={core} {...menu} onClose={() => setMenu(undefined)} />}
    </>
  );
}

/**
 * What is kept while a menu is open; its fields are spread into InviterMenu as props.
 */
interface OpenMenu {
  readonly room: RoomSummary;
  readonly anchor: CardAnchor;
}

/** Ends all invitations of somebody at once: to decline a hundred takes two hundred clicks. */
function InviterMenu({
  core,
  room: { inviterId, inviterName = "" },
  anchor,
  onClose,
}: OpenMenu & Pick<InvitationsSectionProps, "core"> & { readonly onClose: () => void }) {
  // This menu asks through its own dialog layer handle and toast, since it ignores a person rather
  // than answering one invitation.
  const dialogs = useDialogLayer();
  const toast = useToast();
  // Rows without an inviterId get no context menu handler, so this mainly narrows the type for the
  // code below. It has to follow the hooks.
  if (inviterId === undefined) return null;
  const inviter = { userId: inviterId, displayName: inviterName };
  // The promise is dropped, so choosing the entry doesn't wait for the question or for its
  // outcome.
  const ignore = (): void => void ignoreAfterAsking(core, dialogs, toast, inviter);
  // The inviter is described as somebody other than the reader who isn't ignored yet. The unignore
  // action does nothing, as it has no part in that state.
  const entries = ignoreEntries({ isReader: false, ignored: false }, { ignore, unignore: () => undefined });
  return <Menu entries={entries} anchor={anchor} label={inviterName} width="Menu" onClose={onClose} />;
}

interface InvitationRowProps {
  readonly room: RoomSummary;
  /** Says that the answer is on its way. */
  readonly underWay: string | undefined;
  /**
   * Also runs the check for an answer under way, so the row itself needs no guard against a double
   * press.
   */
  readonly onAccept: () => void;
  readonly onDecline: () => void;
  /**
   * Receives the point at which the menu opens; the section adds the room to it.
   */
  readonly onMenu: OpenContextMenu;
}

function InvitationRow({ room, underWay, onAccept, onDecline, onMenu }: InvitationRowProps) {
  const { displayName, isSpace, inviterName } = room;
  // Progress takes the place of the inviter: "Joining..." is shown instead of "Invited by Ada".
  // With no progress and no known inviter it is undefined, and the second line isn't drawn at all.
  const line = underWay ?? (inviterName === undefined ? undefined : `Invited by ${inviterName}`);
  // Buttons are marked with aria-disabled rather than disabled, which by itself neither takes the
  // focus away nor stops a click. Both answers therefore check answersUnderWay themselves.
  const isBusy = underWay !== undefined;
  // Tells apart buttons that all read "Accept" or "Decline". A room Garden gives "Garden, Invited
  // by Ada", or just "Garden" when there is no line, since the filter drops the missing part
  // before the comma is set.
  const subject = [displayName, line].filter(Boolean).join(", ");
  return (
    <li
      aria-label={displayName}
      aria-busy={isBusy}
      className={styles.row}
      onContextMenu={room.inviterId === undefined ? undefined : contextMenuOf(onMenu)}
    >
      {isSpace ? (
        <FacePicture face={room} size={AVATAR_SIZES.List} shape="RoundedSquare" />
      ) : (
        <RoomPicture room={room} size={AVATAR_SIZES.List} />
      )}
      <span className={styles.words}>
        <span className={styles.name}>{displayName}</span>
        {line !== undefined && <span className={styles.line}>{line}</span>}
      </span>
      <Tooltip text="Accept" placement="Above">
        <IconButton
          label="Accept"
          aria-description={subject}
          icon="Check"
          aria-disabled={isBusy}
          className={classNames(styles.answer, styles.accept)}
          onClick={onAccept}
        />
      </Tooltip>
      <Tooltip text="Decline" placement="Above">
        <IconButton
          label="Decline"
          icon="X"
          aria-description={subject}
          aria-disabled={isBusy}
          className={styles.answer}
          onClick={onDecline}
        />
      </Tooltip>
    </li>
  );
}
