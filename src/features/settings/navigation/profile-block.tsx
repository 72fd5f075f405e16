import { Button } from "../../../common/controls/buttons/button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { useAvatarContent } from "../../../common/controls/people/avatar-content.ts";
import type { OwnProfile } from "../../../shared/core-port/people.ts";
import styles from "./profile-block.module.css";

const AVATAR_SIZE = 40;

interface ProfileBlockProps {
  readonly profile: OwnProfile;
  readonly onEditProfiles: () => void;
}

/** The reader, and the way to what others see of them. */
export function ProfileBlock({ profile, onEditProfiles }: ProfileBlockProps) {
  const content = useAvatarContent(profile, AVATAR_SIZE);
  return (
    <div className={styles.block}>
      <Avatar content={content} size={AVATAR_SIZE} shape="Circle" />
      <div className={styles.words}>
        <p className={styles.name}>{profile.displayName}</p>
        <Button type="button" kind="Row" onClick={onEditProfiles} className={styles.edit}>
          Edit Profiles
          <Glyph name="PencilSimple" />
        </Button>
      </div>
    </div>
  );
}
