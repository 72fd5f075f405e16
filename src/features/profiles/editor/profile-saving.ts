import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import { wordListOf } from "../../../common/controls/word-list.ts";
import type { ProfileEditCore } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import { roomInTree } from "../../../common/core/places/room-in-tree.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { ProfileRights } from "../../../shared/core-port/people.ts";
import type { SpaceTree } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import {
  type MainChange,
  mainChanges,
  type ProfileDraft,
  type ProfileEditorState,
  type ProfileTarget,
  type SpaceProfileWrite,
  spaceWriteOf,
} from "./profile-draft.ts";

const logger = new Logger("features/profiles/editor/profile-saving");

export type ProfileField = "Name" | "Picture";

const FIELD_WORDS: Readonly<Record<ProfileField, string>> = { Name: "name", Picture: "picture" };

const fieldOf = ({ kind }: MainChange): ProfileField => (kind === "Name" ? "Name" : "Picture");

type MainWriter = Pick<ProfileEditCore, "setDisplayName" | "setAvatar" | "removeAvatar">;

function write(core: MainWriter, change: MainChange): Promise<void> {
  switch (change.kind) {
    case "Name":
      return core.setDisplayName(change.name);
    case "Picture":
      return core.setAvatar(change.picture.bytes, change.picture.mimeType);
    case "RemovePicture":
      return core.removeAvatar();
  }
}

/**
 * Hands all changes to the core at once, which makes one after another: it finishes them though the app is closed meanwhile.
 * The reader is told once of those that failed; gives their fields.
 */
export async function saveMainProfile(
  core: MainWriter,
  toast: ShowToast,
  changes: readonly MainChange[],
): Promise<readonly ProfileField[]> {
  const failed: { readonly field: ProfileField; readonly reason: string }[] = [];
  const outcomes = await Promise.allSettled(changes.map((change) => write(core, change)));
  for (const [index, change] of changes.entries()) {
    const outcome = outcomes[index];
    if (outcome?.status !== "rejected") continue;
    logger.warn("a field of the reader's profile could not be saved", { kind: change.kind, error: outcome.reason });
    failed.push({ field: fieldOf(change), reason: reasonOf(outcome.reason) });
  }
  const fields = failed.map(({ field }) => field);
  const [first] = failed;
  if (first) {
    const words = wordListOf(fields.map((field) => FIELD_WORDS[field]));
    toast({ kind: "Failure", text: `Your ${words} could not be saved: ${first.reason}` });
  }
  return fields;
}

interface SavedSpace {
  readonly spaceId: SpaceId;
  readonly name: string;
  readonly nameOf: (roomId: RoomId) => string;
}

/** Gives whether the space took the profile. Rooms of it that didn't are named to the reader. */
async function saveSpaceProfile(
  core: Pick<ProfileEditCore, "setSpaceProfile">,
  toast: ShowToast,
  { spaceId, name, nameOf }: SavedSpace,
  change: SpaceProfileWrite,
): Promise<boolean> {
  let unwritten: readonly RoomId[];
  try {
    unwritten = await core.setSpaceProfile(spaceId, change.name, change.picture);
  } catch (error) {
    logger.warn("the reader's profile in a space could not be saved", { spaceId, error });
    toast({ kind: "Failure", text: `Your profile could not be changed in ${name}: ${reasonOf(error)}` });
    return false;
  }
  if (unwritten.length > 0) {
    logger.warn("rooms of a space kept the reader's former profile", { unwritten });
    toast({
      kind: "Failure",
      text: `Your profile could not be changed in ${unwritten.map(nameOf).join(", ")}.`,
    });
  }
  return true;
}

/** What a save works on, as it stood when the reader asked for it. */
interface SavedDraft {
  readonly target: ProfileTarget;
  readonly state: ProfileEditorState;
  readonly rights: ProfileRights;
  readonly tree: OnPage<SpaceTree> | undefined;
  readonly draft: ProfileDraft;
}

/** Saves a draft; gives the fields that are still to be saved. Never fails: the reader is told. */
export async function saveDraft(
  core: ProfileEditCore,
  toast: ShowToast,
  saved: SavedDraft,
): Promise<readonly ProfileField[]> {
  const { target, state, rights, tree, draft } = saved;
  if (target.kind === "Main") return saveMainProfile(core, toast, mainChanges(state.main, draft, rights));
  const change = state.space && spaceWriteOf(state.space, draft);
  const { spaceId, displayName: name } = target.space;
  const isSaved =
    !change || (await saveSpaceProfile(core, toast, { spaceId, name, nameOf: (id) => nameIn(tree, id) }, change));
  return isSaved ? [] : ["Name", "Picture"];
}

/** A space's profile is also written to the space itself and its categories. */
function nameIn(tree: OnPage<SpaceTree> | undefined, roomId: RoomId): string {
  const part = tree && [tree.space, ...tree.categories].find(({ spaceId }) => spaceId === roomId);
  return (roomInTree(tree, roomId) ?? part)?.displayName ?? roomId;
}
