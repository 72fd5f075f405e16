/*
 * Draws one friend as a list item: a wide button that opens the conversation, and two small ones
 * for a message and for the menu. The row itself knows only whether it is pointed at. Which row
 * Tab reaches and whose menu is open come from the list above, and presses and focus are reported
 * back to it. The row is memoised, so it is drawn again only when a prop changes, and callbacks
 * made anew on each render would undo that.
 */
import { type MouseEvent, memo } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { RowButton } from "../../common/controls/buttons/row-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { usePointed } from "../../common/controls/cards/use-pointed.ts";
import { classNames } from "../../common/controls/class-names.ts";
import { rovingItemProps } from "../../common/controls/focus/roving-focus.ts";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import { PersonName } from "../../common/controls/people/person-name.tsx";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { StatusPresence } from "../../common/controls/people/status-dot.tsx";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { Friend, PersonFace } from "../../shared/core-port/people.ts";
import styles from "./friend-row.module.css";

/** Where a menu opens from a pressed button: at the pointer, or in the button's middle after a key press. */
function clickPoint({ detail, clientX, clientY, currentTarget }: MouseEvent): WindowPoint {
  // `detail` counts the clicks and is 0 when a key pressed the button, in which case the pointer's
  // coordinates say nothing.
  if (detail > 0) return { x: clientX, y: clientY };
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  // A button 32 wide and high at left 100 and top 40 gives the point 116, 56.
  return { x: left + width / 2, y: top + height / 2 };
}

interface FriendRowProps {
  readonly friend: Friend;
  /**
   * Undefined draws no dot at all.
   */
  readonly dot: StatusPresence | undefined;
  /**
   * Undefined leaves the line out, while an empty string would still draw an empty one.
   */
  readonly line: string | undefined;
  /**
   * Keeps the row lit after the pointer has left it for the menu, and keeps the tooltip of More
   * shut.
   */
  readonly menuOpen: boolean;
  /** The row is the one that Tab reaches, with its buttons. */
  readonly isStop: boolean;
  readonly onFocused: (userId: UserId) => void;
  /**
   * Called by the row itself and by its Message button alike.
   */
  readonly onOpen: (person: PersonFace) => void;
  readonly onMenu: (person: PersonFace, button: Element, point: WindowPoint) => void;
}

/** A friend with what can be done from the list. */
export const FriendRow = memo(function FriendRow(props: FriendRowProps) {
  const { dot, line, menuOpen, isStop, onFocused, onOpen, onMenu } = props;
  const { person } = props.friend;
  // The handlers go on the list item, so pointing at the small buttons counts as pointing at the
  // row.
  const { pointed, ...pointing } = usePointed();
  const isLit = pointed || menuOpen;
  // Buttons in the other rows can still be clicked but are no Tab stops, so a long list costs the
  // keyboard only one row's stops.
  const tabIndex = isStop ? 0 : -1;
  return (
    <li className={classNames(styles.friend, isLit && styles.lit)} {...pointing}>
      <RowButton
        selected={false}
        roving={rovingItemProps(person.userId, isStop, onFocused)}
        onClick={() => onOpen(person)}
        className={styles.row}
      >
        <FacePicture
          face={person}
          size={AVATAR_SIZES.List}
          statusDot={dot && { presence: dot, size: "Small" }}
          className={styles.avatar}
        />
        <span className={styles.words}>
          <span className={styles.name}>
            <PersonName name={person.displayName} paletteIndex={person.avatarIndex} colouring="Heading" />
            {isLit && <span className={styles.userId}>{person.userId}</span>}
          </span>
          {line !== undefined && <span className={styles.line}>{line}</span>}
        </span>
      </RowButton>
      <Tooltip text="Message" placement="Above">
        <IconButton
          label="Message"
          icon="ChatCircle"
          tabIndex={tabIndex}
          onClick={() => onOpen(person)}
          className={styles.action}
        />
      </Tooltip>
      <Tooltip text="More" placement="Above" shut={menuOpen}>
        <IconButton
          label="More"
          icon="DotsThreeVertical"
          tabIndex={tabIndex}
          expanded={menuOpen}
          onClick={(event) => onMenu(person, event.currentTarget, clickPoint(event))}
          className={styles.action}
        />
      </Tooltip>
    </li>
  );
});
