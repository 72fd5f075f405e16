/*
 * Draws one entry of the public directory as a list item filled by a single button. Pressing it
 * hands the whole room record to onChoose. The button takes its accessible name from the name
 * line, and its description from the topic and the facts. The card is memoised, so it is drawn
 * again when its room or handler is a different object.
 */
import { type CSSProperties, memo, useId } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import type { DirectoryRoom } from "../../shared/core-port/rooms.ts";
import styles from "./explore-card.module.css";

/** How many people are in a room: "1,234 Members". */
const membersText = (count: number): string => `${count.toLocaleString("en-GB")} ${count === 1 ? "Member" : "Members"}`;

interface ExploreCardProps {
  readonly room: DirectoryRoom;
  /**
   * Should stay the same function between renders, or the memo saves nothing and the whole list is
   * drawn again with each page.
   */
  readonly onChoose: (room: DirectoryRoom) => void;
}

/** One public room or space. The whole card is its button. */
export const ExploreCard = memo(function ExploreCard({ room, onChoose }: ExploreCardProps) {
  // The title falls back from name to alias to roomId. That skips only null and undefined, so an
  // empty name would stay empty, whereas an empty topic is dropped.
  const { roomId, name, alias, topic, avatarIndex, isSpace, isJoined, joinedCount } = room;
  // A prefix that keeps the ids of many cards apart. Without a topic the description still refers
  // to its id, which browsers pass over.
  const id = useId();
  return (
    <li className={styles.item}>
      <button
        type="button"
        aria-labelledby={`${id}name`}
        aria-describedby={`${id}topic ${id}facts`}
        onClick={() => onChoose(room)}
        className={classNames(styles.card, ring.ring)}
      >
        <span style={{ "--band": `var(--brush-avatar${avatarIndex})` } as CSSProperties} className={styles.band} />
        <span className={classNames(styles.picture, isSpace && styles.ofSpace)}>
          <FacePicture face={room} size={AVATAR_SIZES.RailIcon} shape={isSpace ? "Rail" : "Circle"} />
        </span>
        <span id={`${id}name`} className={styles.name}>
          {name ?? alias ?? roomId}
        </span>
        {topic && (
          <span id={`${id}topic`} className={styles.topic}>
            {topic}
          </span>
        )}
        <span id={`${id}facts`} className={styles.facts}>
          <span className={styles.members}>{membersText(joinedCount)}</span>
          <span>{isSpace ? "Space" : "Room"}</span>
          {isJoined && <span className={styles.joined}>Joined</span>}
        </span>
      </button>
    </li>
  );
});
