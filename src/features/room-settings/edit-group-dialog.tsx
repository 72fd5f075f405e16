/*
 * Lets the reader change the name and icon of a group conversation. The outer component obtains an
 * editor from useEditGroup and draws nothing until there is one; the card then gets it as a prop
 * and keeps no draft of its own. What is typed or picked goes to the editor's setters and comes
 * back as its values, and the editor also tells whether saving is possible. The rights it carries
 * lock the icon and the name separately.
 */
import { useRef } from "react";
import { Button, DialogButtonColumns } from "../../common/controls/buttons/button.tsx";
import card from "../../common/controls/dialogs/dialog-card.module.css";
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import { useCallingOff } from "../../common/controls/menus/use-calling-off.ts";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import { useAvatarContent } from "../../common/controls/people/avatar-content.ts";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { RoundPictureEditor } from "../../common/controls/pictures/round-picture-editor.tsx";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import styles from "./edit-group-dialog.module.css";
import { type GroupEditor, useEditGroup } from "./use-edit-group.ts";

const TITLE = "Edit Group";

interface EditGroupDialogProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly objectUrls: ObjectUrls;
  readonly onClose: () => void;
}

/** Gives a group conversation another name or picture. */
export function EditGroupDialog({ roomId, ...surroundings }: EditGroupDialogProps) {
  // The room's id is kept out of this bundle, which is passed on whole to the card. The card needs
  // no id, as the editor was made for the room.
  const { core, objectUrls, onClose } = surroundings;
  const editor = useEditGroup(core, objectUrls, roomId, onClose);
  // Without an editor there is no card with a Cancel button or a backdrop, so the reader calls the
  // dialog off through this. Once the card stands, its overlay takes onClose itself.
  useCallingOff(!editor, onClose, undefined);
  return editor ? <EditGroupCard editor={editor} {...surroundings} /> : null;
}

interface EditGroupCardProps extends Omit<EditGroupDialogProps, "roomId"> {
  readonly editor: GroupEditor;
}

/**
 * Mounted only when the editor exists, so its hooks can count on loaded settings.
 */
function EditGroupCard({ editor, core, objectUrls, onClose }: EditGroupCardProps) {
  const { settings, rights, picture, name, showsRemoveIcon, canSave, saving } = editor;
  const field = useRef<HTMLInputElement>(null);
  // May give no URL, and then the editor below shows the settings' previewUrl.
  const { pictureUrl } = useAvatarContent(settings, AVATAR_SIZES.GroupEdit);
  return (
    <DialogOverlay
      label={TITLE}
      initialFocus={field}
      initialCaret="End"
      onClose={onClose}
      onBackdrop={onClose}
      hiddenWhileCovered
    >
      <div className={card.card}>
        <DialogHead title={TITLE} onClose={onClose} />
        <div className={styles.icon}>
          <RoundPictureEditor
            core={core}
            size="Large"
            title="Change Icon"
            picture={picture}
            savedUrl={pictureUrl ?? settings.previewUrl}
            urls={objectUrls}
            disabled={!rights.canChangePicture}
            onChange={editor.setPicture}
          />
          {showsRemoveIcon && (
            <Button kind="Row" type="button" onClick={() => editor.removeIcon()}>
              Remove Icon
            </Button>
          )}
        </div>
        <TextField
          ref={field}
          kind="Text"
          label="Group Name"
          value={name}
          onChange={editor.setName}
          placeholder={settings.displayName}
          readOnly={!rights.canRename}
          autoComplete="off"
        />
        <ProgressLine text={saving ? "Saving" : undefined} />
        <DialogButtonColumns
          first={{ label: "Cancel", kind: "Secondary", type: "button", onClick: onClose }}
          second={{ label: "Save", kind: "Primary", type: "button", disabled: !canSave, onClick: editor.save }}
        />
      </div>
    </DialogOverlay>
  );
}
