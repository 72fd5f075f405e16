/*
 * Backs the settings pages of a room or space: it lays the reader's draft over the loaded settings
 * and derives from both what the fields show, what is unsaved and what may be saved. A save sends
 * the settings change and the channel's move together, then writes the outcome into the loaded
 * settings and takes the sent parts out of the draft. Editing can go on while a save runs, so each
 * step after the wait works on the newest state through updater functions.
 */
import { useState } from "react";
import {
  type PictureChoice,
  previewUrlOf,
  usePicturePicking,
  usePreviewsRevoked,
} from "../../common/controls/pictures/picture-choice.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import { type LoadedSettings, withOutcome } from "./loaded-settings.ts";
import {
  canSave,
  isUnsaved,
  moveOf,
  type SettingsDraft,
  settingsChangeOf,
  shownFieldsOf,
  UNTOUCHED,
  withoutSent,
} from "./settings-draft.ts";
import { saveSettings, settingsSaves } from "./settings-saving.ts";
import { useSettingsLoad } from "./use-settings-load.ts";

/** The settings of a room or space while they are edited. */
export interface SettingsEditor {
  readonly loaded: LoadedSettings;
  /** The name and topic as the fields show them. */
  readonly fields: { readonly name: string; readonly topic: string };
  readonly picture: PictureChoice;
  /** The chosen place in the space, or else the present one. */
  readonly parentId: SpaceId | undefined;
  readonly unsaved: boolean;
  readonly canSave: boolean;
  readonly saving: boolean;
  /** The reader has changes that are neither saved nor on their way. */
  readonly hasToLose: boolean;
  /** Why the last save failed. */
  readonly problem: string | undefined;
  readonly setName: (text: string) => void;
  readonly setTopic: (text: string) => void;
  readonly choosePicture: (file: File) => void;
  readonly removePicture: () => void;
  readonly chooseParent: (parentId: SpaceId) => void;
  readonly reset: () => void;
  readonly save: () => void;
}

/** Nothing until the settings are read. `onClose` runs when they can't be. */
export function useRoomSettings(
  core: Core,
  objectUrls: ObjectUrls,
  roomId: RoomId,
  spaceId: SpaceId | undefined,
  onClose: () => void,
): SettingsEditor | undefined {
  const toast = useToast();
  const { loaded, change: changeLoaded } = useSettingsLoad(core, roomId, spaceId, onClose);
  const [draft, setDraft] = useState(UNTOUCHED);
  /** The draft that is being saved. */
  const [sent, setSent] = useState<SettingsDraft>();
  const [problem, setProblem] = useState<string>();
  const picking = usePicturePicking(core, objectUrls);
  usePreviewsRevoked([previewUrlOf(draft.picture), loaded?.settings.previewUrl], objectUrls);
  // Stands after the last hook, because React needs the same hooks in the same order on every
  // render.
  if (!loaded) return undefined;

  const { settings, rights, placement, offered } = loaded;
  // Undefined unless the reader may move the channel and has chosen another place than its present
  // one. Choosing the present place again therefore counts as no change.
  const move = moveOf(placement?.parentId, draft, offered.mayMove);
  const edit = (change: Partial<SettingsDraft>): void => setDraft((before) => ({ ...before, ...change }));

  const save = async (): Promise<void> => {
    const change = settingsChangeOf(settings, draft, rights);
    // Keeps the very object and no copy, as `hasToLose` compares by identity. `edit` makes a new
    // object, so the first edit during a save already counts as something to lose.
    setSent(draft);
    const outcome = await saveSettings(core, roomId, change, move);
    setSent(undefined);
    // `draft` and `move` are still those from when the save began, which is what the outcome is
    // about. This must precede the increase below: `changeLoaded` makes running loads no longer
    // count, and would do so to the fresh read too.
    changeLoaded((before) => withOutcome(before, outcome, { change, move, picture: draft.picture }));
    settingsSaves.increase();
    if (outcome.kind === "Saved") {
      // Compares field by field with what was sent: a topic typed anew during the save stays, an
      // untouched one goes.
      setDraft((now) => withoutSent(now, draft));
      setProblem(undefined);
      return;
    }
    // The move is still to be made.
    if (outcome.failure === "Move") setDraft((now) => withoutSent(now, { ...draft, parentId: undefined }));
    // Where the settings were refused, the whole draft has been kept, the move included, since
    // that was not tried.
    setProblem(outcome.line);
    toast({ kind: "Failure", text: outcome.line });
  };

  // Can be true while `canSave` is false: emptying the name of a room called "Lounge" is an
  // unsaved change, but one that can't be saved.
  const unsaved = isUnsaved(settings, draft, rights, move);
  return {
    loaded,
    fields: shownFieldsOf(settings, draft),
    picture: draft.picture,
    parentId: draft.parentId ?? placement?.parentId,
    unsaved,
    canSave: !sent && canSave(settings, draft, rights, move),
    saving: sent !== undefined,
    hasToLose: unsaved && draft !== sent,
    problem,
    setName: (name) => edit({ name }),
    setTopic: (topic) => edit({ topic }),
    choosePicture: (file) => picking.pick(file, (picture) => edit({ picture: { kind: "Chosen", picture } })),
    removePicture: () => {
      picking.forget();
      edit({ picture: { kind: "Removed" } });
    },
    chooseParent: (parentId) => edit({ parentId }),
    reset: () => {
      picking.forget();
      // Only the draft goes; the loaded settings stay, so the fields fall back to the saved values
      // without a new read.
      setDraft(UNTOUCHED);
      setProblem(undefined);
    },
    save: () => void save(),
  };
}
