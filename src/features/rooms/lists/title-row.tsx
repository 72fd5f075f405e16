/*
 * Shows the heading over a list of rooms, and makes it a menu button when the place is a space.
 * TitleRow looks the space up in the rail store and hands its summary to SpaceTitle; for another
 * place, or a space that the rail does not hold, it shows a plain heading. SpaceTitle keeps the
 * measured box of its row as state: setting it opens SpaceNameMenu at that box, and clearing it
 * closes the menu.
 */
import { type MouseEvent, useRef, useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { useSpaceRights } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import { listTitleOf } from "../../../common/core/places/places.ts";
import type { System } from "../../../common/core/system.ts";
import { useStorePart } from "../../../common/core/use-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place, SpaceSummary } from "../../../shared/core-port/rooms.ts";
import { SpaceNameMenu } from "./space-name-menu.tsx";
import styles from "./title-row.module.css";

interface TitleRowProps {
  /**
   * Without a place the heading stays in the page but is empty.
   */
  readonly place: Place | undefined;
  /** The id of the heading, which names the column. */
  readonly titleId: string;
  readonly core: Core;
  readonly system: System;
  readonly requests: RoomRequests;
}

/** The name of the place over its list; a space's name opens the space's menu. */
export function TitleRow({ place, titleId, core, system, requests }: TitleRowProps) {
  const space = useStorePart(core.rail, (rail) =>
    place?.kind === "Space" ? rail?.spaces.find(({ spaceId }) => spaceId === place.spaceId) : undefined,
  );
  // The key gives each space its own SpaceTitle. Without it, going to another space would keep the
  // state, and a menu open for the first would stay open for the second.
  if (space) return <SpaceTitle key={space.spaceId} {...{ space, titleId, core, system, requests }} />;
  return (
    <div className={styles.title}>
      <h2 id={titleId} className={classNames(styles.heading, styles.words)}>
        {place && listTitleOf(place, undefined)}
      </h2>
    </div>
  );
}

interface SpaceTitleProps extends Omit<TitleRowProps, "place"> {
  readonly space: SpaceSummary;
}

function SpaceTitle({ space, titleId, core, system, requests }: SpaceTitleProps) {
  const row = useRef<HTMLDivElement>(null);
  const name = useRef<HTMLButtonElement>(null);
  // The row's box while the menu is open, undefined while it is closed. It is measured at opening,
  // in viewport coordinates, so it does not follow a later scroll or resize.
  const [menuAt, setMenuAt] = useState<TargetBox>();
  const isOpen = menuAt !== undefined;
  const open = (): void => setMenuAt(row.current?.getBoundingClientRect());
  // A right click opens the menu in place of the browser's own. Unlike a left click it does not
  // toggle: with the menu open it only measures the row again.
  const openInstead = (event: MouseEvent): void => {
    event.preventDefault();
    open();
  };
  return (
    <div ref={row} className={styles.title}>
      <h2 id={titleId} className={styles.heading}>
        <button
          ref={name}
          type="button"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          onClick={() => (isOpen ? setMenuAt(undefined) : open())}
          onContextMenu={openInstead}
          className={styles.space}
        >
          <span className={styles.words}>{space.displayName}</span>
          <Glyph name="CaretDown" className={styles.caret} />
        </button>
      </h2>
      <SpaceInviteButton core={core} spaceId={space.spaceId} onInvite={requests.inviteToSpace} />
      {menuAt && (
        <SpaceNameMenu
          {...{ core, space, system, requests }}
          titleRow={menuAt}
          opener={name}
          onClose={() => setMenuAt(undefined)}
        />
      )}
    </div>
  );
}

interface SpaceInviteButtonProps {
  readonly core: Core;
  readonly spaceId: SpaceId;
  readonly onInvite: (spaceId: SpaceId) => void;
}

function SpaceInviteButton({ core, spaceId, onInvite }: SpaceInviteButtonProps) {
  const rights = useSpaceRights(core, spaceId);
  // The string has to be ruled out before mayInvite can be read. A reader who may not invite
  // therefore does not see the button flash up while the rights are read.
  if (rights === "Reading" || !rights.mayInvite) return null;
  return (
    <Tooltip text="Invite People" placement="Above">
      <IconButton label="Invite People" icon="UsersPlus" onClick={() => onInvite(spaceId)} className={styles.invite} />
    </Tooltip>
  );
}
