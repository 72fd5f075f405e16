/*
 * Shows the picture as the editor's draft has it, on a button that asks the owner to let the
 * reader choose another. Removing goes straight to the editor, while choosing is left to the
 * caller, which has the dialog for it.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { useDraftPicture } from "../../../common/controls/pictures/use-draft-picture.ts";
import styles from "./avatar-section.module.css";
import { FORBIDDEN_HINT } from "./name-in-place.tsx";
import type { ProfileEditor } from "./use-profile-editor.ts";

interface AvatarSectionProps {
  readonly editor: ProfileEditor;
  readonly onChangeAvatar: () => void;
}

/** The picture of the edited profile, to change or remove. */
export function AvatarSection({ editor, onChangeAvatar }: AvatarSectionProps) {
  // `ready` and `canChangePicture` are asked separately. Before the editor is ready the button is
  // merely disabled, since it isn't known yet whether the server forbids a change. Once it is
  // ready, a false `canChangePicture` brings up the hint as well.
  const { face, draft, ready, canChangePicture, removable, removePicture } = editor;
  // Saved face and draft both go in, so that a new choice shows here before it is saved.
  const content = useDraftPicture(face, draft.picture, AVATAR_SIZES.Profile);
  return (
    <section>
      <h3 className={styles.heading}>Avatar</h3>
      <div className={styles.tile}>
        <Tooltip text="Change Avatar" placement="Above">
          <button
            type="button"
            aria-label="Change Avatar"
            disabled={!canChangePicture}
            onClick={() => onChangeAvatar()}
            className={classNames(styles.change, ring.ring)}
          >
            <Avatar content={content} size={AVATAR_SIZES.Profile} shape="Circle" />
          </button>
        </Tooltip>
        {canChangePicture && removable && (
          <Tooltip text="Remove Avatar" placement="Above">
            <IconButton label="Remove Avatar" icon="X" onClick={() => removePicture()} className={styles.remove} />
          </Tooltip>
        )}
      </div>
      {ready && !canChangePicture && <p className={styles.hint}>{FORBIDDEN_HINT}</p>}
    </section>
  );
}
