/*
 * Draws one member as a button that opens a card on a click and a menu on a context menu request.
 * The row is placed by its index instead of by the flow of the list, since its neighbours may not
 * be drawn. What it shows of presence arrives ready made in the props, while the picture is put
 * off until the row has stood for a moment.
 */
import { memo, useEffect, useId, useState } from "react";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { usePointed } from "../../common/controls/cards/use-pointed.ts";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { rovingItemProps } from "../../common/controls/focus/roving-focus.ts";
import { contextMenuOf } from "../../common/controls/menus/context-menu.ts";
import { Avatar } from "../../common/controls/people/avatar.tsx";
import { useAvatarContent, useAvatars } from "../../common/controls/people/avatar-content.ts";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { DOT_WORDS } from "../../common/controls/people/own-status.ts";
import { PersonName } from "../../common/controls/people/person-name.tsx";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { StatusPresence } from "../../common/controls/people/status-dot.tsx";
import { VerificationMarks, verificationWords } from "../../common/controls/people/verification-marks.tsx";
import type { NameColouring } from "../../common/controls/room-drawing.ts";
import type { Face, MemberFace, PersonFace } from "../../shared/core-port/people.ts";
import styles from "./member-row.module.css";

/** What a row opens on its member. */
export interface MemberActions {
  /**
   * `row` is the button's box in window coordinates, measured at the click; it does not follow
   * later scrolling.
   */
  readonly openCard: (member: PersonFace, row: TargetBox) => void;
  readonly openMenu: (member: PersonFace, point: WindowPoint, row: TargetBox) => void;
}

interface MemberRowProps {
  readonly member: MemberFace;
  /** The row's place in its group of `count` members. */
  readonly index: number;
  /**
   * Counts the whole group, including members whose rows are not drawn.
   */
  readonly count: number;
  readonly colouring: NameColouring;
  /**
   * Undefined draws no dot and leaves its words out of the description.
   */
  readonly dot: StatusPresence | undefined;
  readonly line: string | undefined;
  readonly actions: MemberActions;
  /**
   * True for one row of the whole list at a time, not one per group.
   */
  readonly tabStop: boolean;
  readonly onFocused: (key: string) => void;
}

/** A member of the open room. It is drawn again only when something that it shows has changed. */
export const MemberRow = memo(function MemberRow(props: MemberRowProps) {
  const { member, index, count, colouring, dot, line, actions, tabStop, onFocused } = props;
  const { userId, displayName, verification, isCrowned } = member;
  const content = useRestingFace(member);
  const stateId = useId();
  // The marks and the crown report the pointer so that the row's own tooltip, the user id, shuts
  // while it is over them. Otherwise the crown's tooltip and the row's would stand open together.
  const marks = usePointed();
  const crown = usePointed();
  // The button's label is the bare name, so everything else is described here for screen readers.
  // Missing parts are dropped before joining; with no dot, marks or line, the user id alone
  // remains.
  const state = [dot && DOT_WORDS[dot], verificationWords(verification), line, userId].filter(Boolean).join(", ");
  // Position and size of the group are stated outright, because a screen reader counting the drawn
  // items would get them wrong. The first member has index 0 and is announced as 1. Its offset is
  // a multiple of the row height, which must match the height that the list reserves per member.
  return (
    <li
      aria-posinset={index + 1}
      aria-setsize={count}
      style={{ top: `calc(${index} * var(--height-member-row))` }}
      className={styles.item}
    >
      <Tooltip text={userId} placement="Above" isDescribed shut={marks.pointed || crown.pointed}>
        <button
          {...rovingItemProps(userId, tabStop, onFocused)}
          type="button"
          aria-label={displayName}
          aria-describedby={stateId}
          onClick={({ currentTarget }) => actions.openCard(member, currentTarget.getBoundingClientRect())}
          onContextMenu={contextMenuOf((point, row) => actions.openMenu(member, point, row))}
          className={classNames(styles.row, ring.ring)}
        >
          <Avatar
            content={content}
            size={AVATAR_SIZES.List}
            shape="Circle"
            statusDot={dot && { presence: dot, size: "Small" }}
          />
          <span className={styles.words}>
            <span className={styles.name}>
              <PersonName
                name={displayName}
                paletteIndex={member.avatarIndex}
                colouring={colouring}
                className={styles.own}
              />
              <span
                onPointerEnter={marks.onPointerEnter}
                onPointerLeave={marks.onPointerLeave}
                className={styles.marks}
              >
                <VerificationMarks verification={verification} />
              </span>
            </span>
            {line !== undefined && <span className={styles.line}>{line}</span>}
          </span>
          {isCrowned && (
            <Tooltip text="Admin" placement="Above">
              <span
                aria-hidden="true"
                onPointerEnter={crown.onPointerEnter}
                onPointerLeave={crown.onPointerLeave}
                className={styles.crown}
              >
                👑
              </span>
            </Tooltip>
          )}
        </button>
      </Tooltip>
      <span id={stateId} hidden>
        {state}
      </span>
    </li>
  );
});

/**
 * Milliseconds that a row must stay mounted before its picture is asked for.
 */
const RESTING_MS = 100;

/**
 * A member's face. Its picture is lazy, asked for once the row has stood for a moment: rows that fly by ask for nothing.
 */
function useRestingFace({ avatarIndex, initials, avatarUrl }: Face) {
  const avatars = useAvatars();
  const size = AVATAR_SIZES.List;
  // Worked out once, when the row is mounted. A picture that is already at hand shows at once, so
  // that scrolling back does not flash the initials.
  const [hasRested, setRested] = useState(() => Boolean(avatarUrl && avatars.picture(avatarUrl, size).snapshot()));
  // A row that goes before the time is up clears its timer and so never asks. Once set,
  // `hasRested` stays true for the life of the row, and a changed picture is then asked for
  // without a wait.
  useEffect(() => {
    if (hasRested) return;
    const timer = setTimeout(() => setRested(true), RESTING_MS);
    return () => clearTimeout(timer);
  }, [hasRested]);
  // Until then the address is left out altogether, and the face is made from the index and the
  // initials.
  return useAvatarContent({ avatarIndex, initials, ...(hasRested && avatarUrl && { avatarUrl }) }, size);
}
