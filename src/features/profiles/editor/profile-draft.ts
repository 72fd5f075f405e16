import type { ChosenPicture, PictureChoice } from "../../../common/controls/pictures/picture-choice.ts";
import type { Face, OwnProfile, ProfileRights, SpacePicture, SpaceProfile } from "../../../shared/core-port/people.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";

/** Which of the reader's profiles is edited: the one that everybody sees, or the one of a single space. */
export type ProfileTarget = { readonly kind: "Main" } | { readonly kind: "Space"; readonly space: SpaceSummary };

/** What the reader has changed. The name is as typed, and absent while they have not touched it. */
export interface ProfileDraft {
  readonly name?: string;
  readonly picture: PictureChoice;
}

export const UNTOUCHED: ProfileDraft = { picture: { kind: "Kept" } };

/** How a saved profile looks in the editor. */
interface EditorFace {
  readonly name: string;
  /** What the name field starts with. */
  readonly fieldName: string;
  readonly placeholder?: string;
  readonly picture: Face;
  /** The look once the profile's own picture is removed. */
  readonly removedPicture: Face;
}

const withoutPicture = ({ avatarIndex, initials }: Face): Face => ({ avatarIndex, initials });

function mainFace(own: OwnProfile): EditorFace {
  const { displayName } = own;
  return { name: displayName, fieldName: displayName, picture: own, removedPicture: withoutPicture(own) };
}

/** Whatever a space has none of its own of is that of the main profile. */
function spaceFace(own: OwnProfile, space: SpaceProfile): EditorFace {
  const { displayName } = own;
  const avatarUrl = space.avatarDiffersFromGlobal ? space.avatarUrl : own.avatarUrl;
  return {
    name: space.nameDiffersFromGlobal ? space.name : displayName,
    fieldName: space.nameDiffersFromGlobal ? space.name : "",
    placeholder: displayName,
    picture: { ...withoutPicture(own), ...(avatarUrl !== undefined && { avatarUrl }) },
    removedPicture: own,
  };
}

/** One write of the main profile. */
export type MainChange =
  | { readonly kind: "Name"; readonly name: string }
  | { readonly kind: "Picture"; readonly picture: ChosenPicture }
  | { readonly kind: "RemovePicture" };

interface MainSaved {
  readonly name: string;
  readonly hasPicture: boolean;
}

/** What is to be written of the main profile, in this order. */
export function mainChanges(saved: MainSaved, draft: ProfileDraft, rights: ProfileRights): readonly MainChange[] {
  const changes: MainChange[] = [];
  const name = draft.name?.trim();
  if (rights.canChangeName && name && name !== saved.name) changes.push({ kind: "Name", name });
  if (!rights.canChangeAvatar) return changes;
  const { picture } = draft;
  if (picture.kind === "Chosen") changes.push({ kind: "Picture", picture: picture.picture });
  if (picture.kind === "Removed" && saved.hasPicture) changes.push({ kind: "RemovePicture" });
  return changes;
}

const isNameEmptied = ({ name }: ProfileDraft): boolean => name?.trim() === "";

/** An emptied name counts as a change, though it can't be saved: everybody has a name. */
function isMainUnsaved(saved: MainSaved, draft: ProfileDraft, rights: ProfileRights): boolean {
  return (rights.canChangeName && isNameEmptied(draft)) || mainChanges(saved, draft, rights).length > 0;
}

interface SpaceSaved {
  /** The name that only this space shows; empty where there is none. */
  readonly ownName: string;
  readonly hasOwnPicture: boolean;
}

/** One write of a space's profile. Without a name the space shows the main one again. */
export interface SpaceProfileWrite {
  readonly name?: string;
  readonly picture: SpacePicture;
}

function spacePictureOf({ hasOwnPicture }: SpaceSaved, choice: PictureChoice): SpacePicture | undefined {
  switch (choice.kind) {
    case "Kept":
      return undefined;
    case "Chosen":
      return { kind: "Set", bytes: choice.picture.bytes, mimeType: choice.picture.mimeType };
    case "Removed":
      return hasOwnPicture ? { kind: "Global" } : undefined;
  }
}

/** What is to be written of a space's profile; none where nothing differs. */
export function spaceWriteOf(saved: SpaceSaved, draft: ProfileDraft): SpaceProfileWrite | undefined {
  const name = (draft.name ?? saved.ownName).trim();
  const picture = spacePictureOf(saved, draft.picture);
  if (name === saved.ownName.trim() && !picture) return undefined;
  return { ...(name !== "" && { name }), picture: picture ?? { kind: "Keep" } };
}

/** What the editor knows of the profile that it edits, and of the draft beside it. */
export interface ProfileEditorState {
  readonly face: EditorFace | undefined;
  /** Until then nothing can be changed, and nothing keeps the reader. */
  readonly ready: boolean;
  readonly main: MainSaved;
  readonly space: SpaceSaved | undefined;
  readonly unsaved: boolean;
  readonly canSave: boolean;
  /** The profile would lose a picture of its own. */
  readonly removable: boolean;
}

interface EditorKnowledge {
  readonly own: OwnProfile | undefined;
  readonly rights: ProfileRights | undefined;
  readonly target: ProfileTarget;
  readonly spaceProfile: SpaceProfile | undefined;
}

export function editorStateOf(
  { own, rights, target, spaceProfile }: EditorKnowledge,
  draft: ProfileDraft,
): ProfileEditorState {
  const isMain = target.kind === "Main";
  const main = { name: own?.displayName ?? "", hasPicture: own?.avatarUrl !== undefined };
  const face = own && (isMain ? mainFace(own) : spaceProfile && spaceFace(own, spaceProfile));
  const space =
    !isMain && face && spaceProfile
      ? { ownName: face.fieldName, hasOwnPicture: spaceProfile.avatarDiffersFromGlobal }
      : undefined;
  const unsaved =
    rights !== undefined &&
    face !== undefined &&
    (space ? spaceWriteOf(space, draft) !== undefined : isMainUnsaved(main, draft, rights));
  const { kind } = draft.picture;
  return {
    face,
    ready: rights !== undefined && face !== undefined,
    main,
    space,
    unsaved,
    canSave: unsaved && !(isMain && isNameEmptied(draft)),
    removable: kind === "Chosen" || (kind === "Kept" && (space ? space.hasOwnPicture : isMain && main.hasPicture)),
  };
}
