import { useEffect, useState } from "react";
import {
  type PictureChoice,
  previewUrlOf,
  usePicturePicking,
  usePreviewRevoked,
} from "../../../common/controls/pictures/picture-choice.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core, ProfileEditCore } from "../../../common/core/core.ts";
import { CountStore } from "../../../common/core/count-store.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import { useSpaceTree } from "../../../common/core/places/use-space-tree.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { ProfileRights, SpaceProfile } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import { editorStateOf, type ProfileDraft, type ProfileTarget, UNTOUCHED } from "./profile-draft.ts";
import { type ProfileField, saveDraft } from "./profile-saving.ts";

const logger = new Logger("features/profiles/editor/use-profile-editor");

/** The name and the picture may well be changed: the homeserver decides when it is asked to. */
const READ_FAILED: ProfileRights = { canChangeName: true, canChangeAvatar: true, canSetCustomStatus: false };

async function readRights(core: Pick<ProfileEditCore, "profileRights">): Promise<ProfileRights> {
  try {
    return await core.profileRights();
  } catch (error) {
    logger.warn("the profile's rights could not be read", { error });
    return READ_FAILED;
  }
}

/** How many saves have ended on this page, also in an editor that is closed by now. */
const profileSaves = new CountStore();

/** The reader's profile in the chosen space, read again after each save; the one read before stays meanwhile. */
function useSpaceProfile(
  core: Pick<ProfileEditCore, "spaceProfile">,
  target: ProfileTarget,
  saves: number,
): SpaceProfile | undefined {
  const [read, setRead] = useState<{ readonly spaceId: SpaceId; readonly profile: SpaceProfile }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies(saves): a save changes what is read.
  useEffect(() => {
    if (target.kind === "Main") return;
    const { spaceId } = target.space;
    let isCurrent = true;
    core.spaceProfile(spaceId).then(
      (profile) => {
        if (isCurrent) setRead({ spaceId, profile });
      },
      (error: unknown) => logger.warn("the reader's profile in a space could not be read", { spaceId, error }),
    );
    return () => {
      isCurrent = false;
    };
  }, [core, target, saves]);
  return target.kind === "Space" && read?.spaceId === target.space.spaceId ? read.profile : undefined;
}

/** One profile being edited. To choose a profile again makes another record of it. */
interface Editing {
  readonly target: ProfileTarget;
  readonly draft: ProfileDraft;
  /** A picture of the draft that is saved by now. It stays on show, since the saved one has yet to load. */
  readonly savedPicture?: PictureChoice;
}

/** What of a draft is still to be saved. */
const unsavedOf = ({ draft, savedPicture }: Editing): ProfileDraft =>
  draft.picture === savedPicture ? { ...draft, picture: UNTOUCHED.picture } : draft;

/** What a save leaves: the fields that failed, and whatever the reader has changed since it began. */
function afterSaving(now: Editing, sent: Editing, failed: readonly ProfileField[]): Editing {
  const { target, draft } = now;
  if (target !== sent.target) return now;
  const isNameLeft = draft.name !== sent.draft.name || failed.includes("Name");
  const isPictureLeft = draft.picture !== sent.draft.picture || failed.includes("Picture");
  const picture = isPictureLeft || draft.picture.kind === "Chosen" ? draft.picture : UNTOUCHED.picture;
  return {
    target,
    draft: { picture, ...(isNameLeft && draft.name !== undefined && { name: draft.name }) },
    ...(!isPictureLeft && { savedPicture: picture }),
  };
}

/** The reader's changes of one of their profiles, and the saving of them. */
export function useProfileEditor(core: Core, urls: ObjectUrls, opening: ProfileTarget) {
  const toast = useToast();
  const picking = usePicturePicking(core, urls);
  const [editing, setEditing] = useState<Editing>({ target: opening, draft: UNTOUCHED });
  const [nudges, setNudges] = useState(0);
  /** The draft that is being saved. */
  const [sent, setSent] = useState<ProfileDraft>();
  const saves = useStore(profileSaves);
  const { target, draft } = editing;

  const own = useStore(core.ownProfile);
  const tree = useSpaceTree(core, target.kind === "Space" ? target.space.spaceId : undefined);
  const spaceProfile = useSpaceProfile(core, target, saves);
  const read = useRead(core, [], readRights);
  const rights = read === "Reading" ? undefined : read;
  const unsavedDraft = unsavedOf(editing);
  const state = editorStateOf({ own, rights, target, spaceProfile }, unsavedDraft);
  const { face, ready, unsaved, removable } = state;
  const canSave = state.canSave && !sent;
  usePreviewRevoked(previewUrlOf(draft.picture), urls);

  const change = (changed: Partial<ProfileDraft>): void =>
    setEditing((now) => ({ ...now, draft: { ...now.draft, ...changed } }));
  const restart = (next: ProfileTarget): void => {
    picking.forget();
    setEditing({ target: next, draft: UNTOUCHED });
  };
  /** Goes on unless there are changes to lose; then it points to them. What is being saved is not lost. */
  const unlessUnsaved = (go: () => void): void => {
    if (unsaved && draft !== sent) setNudges((count) => count + 1);
    else go();
  };

  const save = async (): Promise<void> => {
    if (!canSave || !rights) return;
    setSent(draft);
    const failed = await saveDraft(core, toast, { target, state, rights, tree, draft: unsavedDraft });
    setEditing((now) => afterSaving(now, editing, failed));
    profileSaves.increase();
    setSent(undefined);
  };

  return {
    target,
    chooseTarget: (next: ProfileTarget) => unlessUnsaved(() => restart({ ...next })),
    ready,
    canChangeName: ready && rights?.canChangeName === true,
    canChangePicture: ready && rights?.canChangeAvatar === true,
    face,
    draft,
    setName: (name: string) => change({ name }),
    choosePicture: (file: File) => picking.pick(file, (picture) => change({ picture: { kind: "Chosen", picture } })),
    removePicture: () => {
      picking.forget();
      change({ picture: { kind: "Removed" } });
    },
    removable,
    unsaved,
    canSave,
    saving: sent !== undefined,
    nudges,
    reset: () => restart(target),
    save,
    leave: (close: () => void) => unlessUnsaved(close),
  };
}

export type ProfileEditor = ReturnType<typeof useProfileEditor>;
