/*
 * Holds the draft of a group's name and picture, saves it and closes the editor once nothing is
 * left to save. `useSettingsLoad` supplies the saved settings and rights, the draft lies over
 * them, and `groupChangeOf` works out the difference that a save sends. When the save has ended,
 * its outcome is put into the loaded settings first, and only then is the draft reduced by what
 * was sent.
 */
import { useState } from "react";
import { useOwnClose } from "../../common/controls/dialogs/use-own-close.ts";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { type PictureChoice, previewUrlOf, usePreviewsRevoked } from "../../common/controls/pictures/picture-choice.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import { withOutcome } from "./loaded-settings.ts";
import {
  pictureShows,
  type SavedSettings,
  type SettingsDraft,
  type SettingsRights,
  settingsChangeOf,
  shownFieldsOf,
  UNTOUCHED,
  withoutSent,
} from "./settings-draft.ts";
import { type SaveOutcome, saveSettings, settingsSaves } from "./settings-saving.ts";
import { useSettingsLoad } from "./use-settings-load.ts";

/** What a save of a group is to send. A group's topic is nobody's to change here. */
const groupChangeOf = (
  saved: SavedSettings,
  draft: SettingsDraft,
  rights: SettingsRights,
): RoomSettingsChange | undefined => settingsChangeOf(saved, draft, { ...rights, canChangeTopic: false });

/** Taking a chosen picture away brings the saved one back. */
const removedIconOf = (picture: PictureChoice): PictureChoice => ({
  kind: picture.kind === "Chosen" ? "Kept" : "Removed",
});

export interface GroupEditor {
  readonly settings: SavedSettings;
  readonly rights: SettingsRights;
  readonly picture: PictureChoice;
  readonly name: string;
  readonly showsRemoveIcon: boolean;
  readonly canSave: boolean;
  readonly saving: boolean;
  readonly setName: (name: string) => void;
  readonly setPicture: (picture: PictureChoice) => void;
  readonly removeIcon: () => void;
  readonly save: () => void;
}

/** A group conversation's name and picture while they are edited; nothing until they are read. */
export function useEditGroup(
  core: Core,
  objectUrls: ObjectUrls,
  roomId: RoomId,
  onClose: () => void,
): GroupEditor | undefined {
  const toast = useToast();
  const close = useOwnClose(onClose);
  // No space is passed, so there is no placement to read, and saves here never carry a move.
  // `close` runs if the first read fails.
  const { loaded, change: changeLoaded } = useSettingsLoad(core, roomId, undefined, close);
  const [draft, setDraft] = useState(UNTOUCHED);
  const [saving, setSaving] = useState(false);
  useFocusBack(saving);
  usePreviewsRevoked([previewUrlOf(draft.picture), loaded?.settings.previewUrl], objectUrls);

  // Runs after the save has been awaited and needs the draft as it is by then. With the draft from
  // the start of the save, `withoutSent` would find nothing newer, and whatever was typed
  // meanwhile would be lost.
  const ended = useLatest((outcome: SaveOutcome, change: RoomSettingsChange, sent: SettingsDraft) => {
    setSaving(false);
    if (!loaded) return;
    const after = withOutcome(loaded, outcome, { change, move: undefined, picture: sent.picture });
    changeLoaded(() => after);
    // Comes after `changeLoaded`, which makes running loads no longer count. In the other order it
    // would discard the very read that this increase sets off.
    settingsSaves.increase();
    // Returns before the draft is touched, so a failed save leaves the reader's changes in place
    // and the editor open.
    if (outcome.kind === "Failed") return toast({ kind: "Failure", text: outcome.line });
    // What the reader has changed since the save was sent is still to be saved.
    const left = withoutSent(draft, sent);
    setDraft(left);
    // If "Tea" was sent and the field now says "Tea club", the name stays in `left`, still differs
    // from the saved one, and the editor remains open. With nothing typed meanwhile it closes.
    if (!groupChangeOf(after.settings, left, after.rights)) close();
  });
  if (!loaded) return undefined;

  const { settings, rights } = loaded;
  const { picture } = draft;
  // Undefined also for a name of blanks alone when the picture is kept, so such a draft can't be
  // saved.
  const change = groupChangeOf(settings, draft, rights);
  const setPicture = (next: PictureChoice): void => setDraft((before) => ({ ...before, picture: next }));
  return {
    settings,
    rights,
    picture,
    name: shownFieldsOf(settings, draft).name,
    showsRemoveIcon: rights.canChangePicture && pictureShows(settings, picture),
    canSave: !saving && change !== undefined,
    saving,
    setName: (name) => setDraft((before) => ({ ...before, name })),
    setPicture,
    removeIcon: () => setPicture(removedIconOf(picture)),
    save: () => {
      if (!change) return;
      setSaving(true);
      // Needs no catch, since `saveSettings` turns refusals into a "Failed" outcome.
      void saveSettings(core, roomId, change, undefined).then((outcome) => ended(outcome, change, draft));
    },
  };
}
