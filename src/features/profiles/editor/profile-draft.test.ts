/*
 * Checks the pure rules that turn a saved profile and a draft into the editor's state and the
 * writes to be made. `stateOf` builds the state, and the tables hand its `main` or `space` part on
 * to `mainChanges` or `spaceWriteOf`, as a save does. So each row checks that the flags for
 * unsaved and savable agree with what would be written.
 */
import { expect, test } from "vitest";
import type { OwnProfile, ProfileRights, SpaceProfile } from "../../../shared/core-port/people.ts";
import { space } from "../../../testing/records.ts";
import { editorStateOf, mainChanges, type ProfileDraft, spaceWriteOf } from "./profile-draft.ts";

const own: OwnProfile = { displayName: "Mara", avatarIndex: 2, initials: "M", avatarUrl: "mxc://home/mara" };
/**
 * Without an `avatarUrl` the profile counts as having no picture, so there is nothing to remove.
 */
const plain: OwnProfile = { displayName: "Mara", avatarIndex: 2, initials: "M" };
const rights: ProfileRights = { canChangeName: true, canChangeAvatar: true, canSetCustomStatus: true };
const bytes = new Uint8Array([1]);
const chosen = {
  kind: "Chosen",
  picture: { bytes, mimeType: "image/png", previewUrl: "blob:1", fileName: "a.png" },
} as const;
const kept = { kind: "Kept" } as const;
const removed = { kind: "Removed" } as const;
const main = { kind: "Main" } as const;
const garden = { kind: "Space", space: space("Garden") } as const;

/**
 * Giving a space's profile also makes that space the target; without one the main profile is
 * edited.
 */
const stateOf = (draft: ProfileDraft, profile = own, spaceProfile?: SpaceProfile) =>
  editorStateOf({ own: profile, rights, target: spaceProfile ? garden : main, spaceProfile }, draft);

// The columns are the title, the draft, the saved profile, the kinds of change expected in order,
// and whether the draft is unsaved and can be saved. The last two differ for the emptied name: it
// keeps the reader from leaving, but blocks the save even though the picture could be written.
test.each<[string, ProfileDraft, OwnProfile, readonly string[], boolean, boolean]>([
  ["nothing touched", { picture: kept }, own, [], false, false],
  ["the same name with blanks", { name: " Mara ", picture: kept }, own, [], false, false],
  ["another name and picture", { name: "Mo", picture: chosen }, own, ["Name", "Picture"], true, true],
  ["an emptied name, which nobody may have", { name: " ", picture: chosen }, own, ["Picture"], true, false],
  ["the picture removed", { picture: removed }, own, ["RemovePicture"], true, true],
  ["no picture to remove", { picture: removed }, plain, [], false, false],
])("the main profile with %s", (_, draft, profile, changes, unsaved, canSave) => {
  const state = stateOf(draft, profile);
  expect(mainChanges(state.main, draft, rights).map(({ kind }) => kind)).toEqual(changes);
  expect(state).toMatchObject({ unsaved, canSave });
});

test("what the homeserver forbids is no change", () => {
  const forbidden = { ...rights, canChangeName: false, canChangeAvatar: false };
  const draft = { name: "", picture: chosen };
  // The emptied name would count as unsaved and the picture as a change, were it not for the
  // rights.
  expect(editorStateOf({ own, rights: forbidden, target: main, spaceProfile: undefined }, draft).unsaved).toBe(false);
});

const asEverywhere: SpaceProfile = { name: "Mara", nameDiffersFromGlobal: false, avatarDiffersFromGlobal: false };
/**
 * The blank behind "Bo" shows that names are compared and written trimmed: typing " Bo" over it
 * would be no change. The picture differs from the main one by being absent, as there is no
 * `avatarUrl`.
 */
const ownInSpace: SpaceProfile = { name: "Bo ", nameDiffersFromGlobal: true, avatarDiffersFromGlobal: true };

test.each<[string, ProfileDraft, SpaceProfile, unknown]>([
  ["nothing touched", { picture: kept }, ownInSpace, undefined],
  ["a name of its own", { name: " Bo", picture: kept }, asEverywhere, { name: "Bo", picture: { kind: "Keep" } }],
  ["its name emptied", { name: "", picture: kept }, ownInSpace, { picture: { kind: "Keep" } }],
  ["no name to empty", { name: " ", picture: kept }, asEverywhere, undefined],
  ["its picture removed", { picture: removed }, ownInSpace, { name: "Bo", picture: { kind: "Global" } }],
  ["no picture of its own to remove", { picture: removed }, asEverywhere, undefined],
  ["a picture", { picture: chosen }, asEverywhere, { picture: { kind: "Set", bytes, mimeType: "image/png" } }],
])("a space's profile with %s", (_, draft, profile, write) => {
  const { space: saved, unsaved, canSave } = stateOf(draft, own, profile);
  expect(saved && spaceWriteOf(saved, draft)).toEqual(write);
  // In a space whatever is unsaved can be saved, an emptied name included.
  expect([unsaved, canSave]).toEqual([write !== undefined, write !== undefined]);
});

test("a space shows the main picture and name where it has none of its own", () => {
  expect(stateOf({ picture: kept }, own, asEverywhere).face).toMatchObject({
    ...{ name: "Mara", fieldName: "", placeholder: "Mara", picture: { avatarUrl: own.avatarUrl } },
  });
  const { name, picture } = stateOf({ picture: kept }, own, ownInSpace).face ?? {};
  // The name is shown as saved, blank included. The main picture's address must not appear here,
  // since the space's picture differs and has none.
  expect([name, picture]).toEqual(["Bo ", { avatarIndex: 2, initials: "M" }]);
});
