import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import type { RoomPreview } from "../../shared/core-port/rooms.ts";
import styles from "./room-preview-card.module.css";

/** What a room is and how many are in it, as far as the homeserver says. */
function previewFacts({ isSpace, memberCount }: Pick<RoomPreview, "isSpace" | "memberCount">): string {
  const kind = isSpace ? "Space" : "Room";
  return memberCount === undefined ? kind : `${kind} · ${memberCount} ${memberCount === 1 ? "member" : "members"}`;
}

interface RoomPreviewCardProps {
  readonly preview: RoomPreview;
}

/** The room that an address leads to. */
export function RoomPreviewCard({ preview }: RoomPreviewCardProps) {
  const { displayName, topic, isSpace } = preview;
  return (
    <div className={styles.preview}>
      <FacePicture face={preview} size={AVATAR_SIZES.Preview} shape={isSpace ? "RoundedSquare" : "Circle"} />
      <div className={styles.words}>
        <p className={styles.name}>{displayName}</p>
        <p className={styles.facts}>{previewFacts(preview)}</p>
        {topic !== "" && <p className={styles.topic}>{topic}</p>}
      </div>
    </div>
  );
}
