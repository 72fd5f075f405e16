/*
 * Draws the reader's picture and display name with a button beneath the name; it keeps no state
 * and leaves the profile as it is.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { OwnProfile } from "../../../shared/core-port/people.ts";
import styles from "./profile-block.module.css";

const AVATAR_SIZE = 40;

interface ProfileBlockProps {
  readonly profile: OwnProfile;
  /**
   * Runs on a press of the button. What opens then is up to the owner of this block.
   */
  readonly onEditProfiles: () => void;
}

/** The reader, and the way to what others see of them. */
export function ProfileBlock({ profile, onEditProfiles }: ProfileBlockProps) {
  // The picture takes the whole profile as its face, while the name beside it is read from
  // displayName alone.
  return (
    <div className={styles.block}>
      <FacePicture face={profile} size={AVATAR_SIZE} />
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
