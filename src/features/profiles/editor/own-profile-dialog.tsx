/*
 * Puts the reader's card, the styles panel, the picture dialog and the bar for unsaved changes
 * around one profile editor. A name typed on the card and a picture picked in the dialog land in
 * the same draft, and the bar saves or resets them together. Only what is open at the moment is
 * kept here as state of its own.
 */
import { useState } from "react";
import { SecondaryIconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import { ChangesBar } from "../../../common/controls/notices/changes-bar.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { ChangePictureDialog } from "../../../common/controls/pictures/change-picture-dialog.tsx";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import { FullProfileFrame } from "../full-profile/full-profile-frame.tsx";
import { OwnCard } from "./own-card.tsx";
import styles from "./own-profile-dialog.module.css";
import { StylesPanel } from "./styles-panel.tsx";
import { useProfileEditor } from "./use-profile-editor.ts";

interface OwnProfileDialogProps {
  readonly host: ProfileHost;
  readonly stylesOpen: boolean;
  /** Without a space the reader's main profile is edited first. */
  readonly space?: SpaceSummary | undefined;
  readonly onClose: () => void;
}

/** The reader's own full profile, in which they change it. It stays open while there are changes to lose. */
export function OwnProfileDialog({ host, stylesOpen, space, onClose }: OwnProfileDialogProps) {
  const { core, stores } = host;
  // Created here and handed down, as separate editors would have separate drafts. The frame passes
  // `onClose` to `leave` and doesn't call it directly, so that the editor can hold the reader back
  // while something is unsaved.
  const editor = useProfileEditor(core, stores.objectUrls, space ? { kind: "Space", space } : { kind: "Main" });
  // `stylesOpen` counts only for the first render. From then on the reader's own presses show and
  // hide the panel, and a later change of the prop does nothing.
  const [isPanelOpen, setPanelOpen] = useState(stylesOpen);
  // Kept here and not in the panel, because the picture dialog is rendered beside the frame and
  // doesn't depend on the panel staying open.
  const [isChangingPicture, setChangingPicture] = useState(false);
  return (
    <>
      <FullProfileFrame
        onClose={() => editor.leave(onClose)}
        className={classNames(styles.frame, isPanelOpen && styles.withPanel)}
      >
        {isPanelOpen ? (
          <StylesPanel
            host={host}
            editor={editor}
            onHide={() => setPanelOpen(false)}
            onChangeAvatar={() => setChangingPicture(true)}
          />
        ) : (
          <Tooltip text="Show Styles" placement="Above">
            <SecondaryIconButton
              label="Show Styles"
              icon="PaintBrush"
              onClick={() => setPanelOpen(true)}
              className={styles.show}
            />
          </Tooltip>
        )}
        <div className={styles.column}>
          <div className={styles.card}>
            <OwnCard host={host} editor={editor} />
          </div>
          {editor.unsaved && (
            <ChangesBar
              canSave={editor.canSave}
              saving={editor.saving}
              nudges={editor.nudges}
              onReset={editor.reset}
              onSave={() => void editor.save()}
              className={styles.changes}
            />
          )}
        </div>
      </FullProfileFrame>
      {isChangingPicture && (
        <ChangePictureDialog
          title="Change Avatar"
          onPick={(file) => {
            // The dialog closes as soon as a file is picked, and the editor takes the file from
            // there. Closing without a pick leaves the draft untouched.
            setChangingPicture(false);
            editor.choosePicture(file);
          }}
          onClose={() => setChangingPicture(false)}
        />
      )}
    </>
  );
}
