import { Avatar } from "../../common/controls/people/avatar.tsx";
import { useAvatarContent } from "../../common/controls/people/avatar-content.ts";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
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
  const content = useAvatarContent(preview, AVATAR_SIZES.Preview);
  return (
    <div className={styles.preview}>
      <Avatar content={content} size={AVATAR_SIZES.Preview} shape={isSpace ? "RoundedSquare" : "Circle"} />
      <div className={styles.words}>
        <p className={styles.name}>{displayName}</p>
        <p className={styles.facts}>{previewFacts(preview)}</p>
        {topic !== "" && <p className={styles.topic}>{topic}</p>}
      </div>
    </div>
  );
}
