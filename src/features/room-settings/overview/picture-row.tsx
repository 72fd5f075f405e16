/*
 * Previews the room's picture as the draft would leave it and offers to change or remove it. The
 * draft picture from the editor is laid over the saved avatar, and the same draft yields the note
 * under the buttons. The dialog for picking a file is mounted only while local state says so, and
 * its result goes to the editor.
 */
import { useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useAvatarContent } from "../../../common/controls/people/avatar-content.ts";
import { AvatarFace } from "../../../common/controls/people/avatar-face.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { ChangePictureDialog } from "../../../common/controls/pictures/change-picture-dialog.tsx";
import { type PictureChoice, previewUrlOf } from "../../../common/controls/pictures/picture-choice.ts";
import { pictureShows } from "../settings-draft.ts";
import type { SettingsEditor } from "../use-room-settings.ts";
import styles from "./picture-row.module.css";

/**
 * Returns undefined for a kept picture, which leaves the note out of the row altogether.
 */
function pictureNoteOf(picture: PictureChoice): string | undefined {
  switch (picture.kind) {
    case "Kept":
      return undefined;
    case "Chosen":
      return `New picture: ${picture.picture.fileName}`;
    case "Removed":
      return "The picture will be removed.";
  }
}

interface PictureRowProps {
  /**
   * The row asks for only these four members, so it can be rendered without the rest of the
   * editor.
   */
  readonly editor: Pick<SettingsEditor, "loaded" | "picture" | "choosePicture" | "removePicture">;
}

/** The room's picture as it will be, with what changes it. */
export function PictureRow({ editor }: PictureRowProps) {
  const { picture, loaded, choosePicture, removePicture } = editor;
  const { settings, rights } = loaded;
  const [isChanging, setIsChanging] = useState(false);
  // Splits the saved avatar address off, so that bare describes the same room without its picture.
  const { avatarUrl, ...bare } = settings;
  const isRemoved = picture.kind === "Removed";
  // The hook runs on every render, as React requires. The removed case therefore differs only in
  // its argument: without avatarUrl, the content is built as for a room that has no picture.
  const saved = useAvatarContent(isRemoved ? bare : settings, AVATAR_SIZES.Profile);
  const chosenUrl = previewUrlOf(picture);
  // The order of the spreads matters: a chosen picture must come after the saved content to
  // replace its pictureUrl. With a chosen URL, pictureUrl and previewUrl are both that URL;
  // without one, the saved pictureUrl stays and previewUrl comes from the settings. A removed
  // picture clears previewUrl, or the old preview would still be handed to the face.
  const face = {
    ...saved,
    ...(chosenUrl !== undefined && { pictureUrl: chosenUrl }),
    previewUrl: isRemoved ? undefined : (chosenUrl ?? settings.previewUrl),
  };
  const note = pictureNoteOf(picture);
  // Tells whether there is a picture to remove. The Remove button is then only marked with
  // aria-disabled, which doesn't stop clicks, so its handler checks this value as well.
  const shows = pictureShows(settings, picture);

  return (
    <div className={styles.row}>
      <AvatarFace
        content={face}
        size={AVATAR_SIZES.Profile}
        shape={settings.isSpace ? "RoundedSquare" : "Circle"}
        className={styles.face}
      />
      <div className={styles.side}>
        <div className={styles.buttons}>
          <Button kind="Primary" type="button" disabled={!rights.canChangePicture} onClick={() => setIsChanging(true)}>
            Change Picture
          </Button>
          <Button
            kind="Secondary"
            type="button"
            disabled={!rights.canChangePicture}
            // A disabled button would lose the keyboard that has just pressed it.
            aria-disabled={!shows || undefined}
            onClick={() => shows && removePicture()}
          >
            Remove
          </Button>
        </div>
        {note && <p className={styles.note}>{note}</p>}
      </div>
      {isChanging && (
        <ChangePictureDialog
          title="Change Picture"
          onPick={(file) => {
            // Clearing the flag unmounts the dialog. Closing it without a pick does just that and
            // leaves the draft picture as it was.
            setIsChanging(false);
            choosePicture(file);
          }}
          onClose={() => setIsChanging(false)}
        />
      )}
    </div>
  );
}
