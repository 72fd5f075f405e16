/*
 * Checks the rules for a draft of settings without a page or a core: what of it is a change, what
 * may be saved, and what is left after a save. Saved settings, draft and rights go in as plain
 * values, and the results are compared as a whole. The later tests feed the result of one step
 * into the next, as a save followed by a read would do.
 */
import { expect, test } from "vitest";
import type { PictureChoice } from "../../common/controls/pictures/picture-choice.ts";
import type { RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import {
  canSave,
  isUnsaved,
  NO_RIGHTS,
  type SettingsDraft,
  settingsChangeOf,
  TOPIC_LIMIT,
  withoutSent,
  withRead,
  withSaved,
} from "./settings-draft.ts";
import { unsavedPartsOf } from "./settings-saving.ts";

const face = { avatarIndex: 0, initials: "G" };
/**
 * The blanks around the topic are there on purpose: the same words without them must not count as
 * a change.
 */
const saved = { ...face, displayName: "go", name: "go", topic: " black first ", isSpace: false };
const all = { ...NO_RIGHTS, canRename: true, canChangeTopic: true, canChangePicture: true };
const kept = { picture: { kind: "Kept" } } as const;
const picked = { bytes: new Uint8Array([1]), mimeType: "image/png", previewUrl: "blob:1", fileName: "go.png" };
const chosen: PictureChoice = { kind: "Chosen", picture: picked };
const removed = { kind: "Removed" } as const;
const KEEP = { kind: "Keep" } as const;

// Each row gives a draft, the change it amounts to and whether it may be saved. The last row shows
// that the two can differ: a topic one character over the limit is a change, yet can't be saved.
test.each<[string, SettingsDraft, RoomSettingsChange | undefined, boolean]>([
  ["the saved name typed back", { ...kept, name: "go" }, undefined, false],
  ["a topic with other blanks around it", { ...kept, topic: "black first" }, undefined, false],
  ["a name with blanks around it", { ...kept, name: " chess " }, { name: "chess", picture: KEEP }, true],
  ["an emptied topic", { ...kept, topic: " " }, { topic: "", picture: KEEP }, true],
  ["a picture taken away where there is none", { picture: removed }, undefined, false],
  [
    "a new picture",
    { picture: chosen },
    { picture: { kind: "Set", bytes: picked.bytes, mimeType: "image/png" } },
    true,
  ],
  ["a topic that is too long", { ...kept, topic: "x".repeat(TOPIC_LIMIT + 1) }, expect.anything(), false],
])("%s", (_, draft, change, maySave) => {
  expect(settingsChangeOf(saved, draft, all)).toEqual(change);
  expect(canSave(saved, draft, all, undefined)).toBe(maySave);
  // Without rights nothing in the draft counts, so a right that is lost while typing can't lead to
  // a request.
  expect(settingsChangeOf(saved, draft, NO_RIGHTS)).toBeUndefined();
});

test("a name without letters is a change that can't be saved", () => {
  const draft = { ...kept, name: "  " };
  expect(settingsChangeOf(saved, draft, all)).toBeUndefined();
  // Blanks alone give no name to send, but the reader did alter the field, so the draft counts as
  // unsaved while saving stays barred.
  expect([isUnsaved(saved, draft, all, undefined), canSave(saved, draft, all, undefined)]).toEqual([true, false]);
  // Where the saved name is empty as well, the trimmed draft equals it and there is nothing
  // unsaved.
  expect(isUnsaved({ ...saved, name: "" }, draft, all, undefined), "where there was none before").toBe(false);
});

test("a topic that is too long holds up only those who may shorten it", () => {
  // The topic in the room is over the limit already; the draft only changes the name.
  const long = { ...saved, topic: "x".repeat(TOPIC_LIMIT + 1) };
  const draft = { ...kept, name: "chess" };
  expect(canSave(long, draft, all, undefined)).toBe(false);
  // Whoever can't change the topic can't shorten it either, so its length must not stop them from
  // saving a name.
  expect(canSave(long, draft, { ...all, canChangeTopic: false }, undefined)).toBe(true);
});

test("a save takes from the draft what it sent, and leaves what was typed since", () => {
  const sent: SettingsDraft = { name: "chess", topic: "white first", parentId: "!games", picture: chosen };
  expect(withoutSent(sent, sent)).toEqual(kept);
  // Only the topic differs from what was sent, so it alone stays; the name, the category and the
  // picture are dropped.
  expect(withoutSent({ ...sent, topic: "white first!" }, sent)).toEqual({ ...kept, topic: "white first!" });
  // The category was not sent this time and the picture was changed after sending, so both are
  // kept for the next save.
  expect(withoutSent({ ...sent, picture: removed }, { ...sent, parentId: undefined })).toEqual({
    picture: removed,
    parentId: "!games",
  });
});

test("a saved picture stands for its copy until another one is read", () => {
  const change = { name: "chess", picture: { kind: "Set", bytes: picked.bytes, mimeType: "image/png" } } as const;
  const after = withSaved({ ...saved, avatarUrl: "mxc://old" }, change, chosen);
  // The old address is dropped and the local preview takes its place, since the address of the new
  // picture is not known until the next read.
  expect(after).toEqual({ ...saved, name: "chess", displayName: "chess", previewUrl: "blob:1" });
  const read = withRead(after, { ...saved, avatarUrl: "mxc://new" });
  // The first address read after the save is taken for the picture just sent, so its preview goes
  // on being shown.
  expect(read).toMatchObject({ avatarUrl: "mxc://new", previewUrl: "blob:1" });
  // A second, different address means that someone set another picture, and the preview would show
  // the wrong one. The same holds when no address is read at all.
  expect(withRead(read, { ...saved, avatarUrl: "mxc://other" })).not.toHaveProperty("previewUrl");
  expect(withRead(read, saved)).not.toHaveProperty("previewUrl");
  expect(withSaved(read, { picture: { kind: "Remove" } }, removed)).toEqual(saved);
});

test.each([
  ["the new name", { name: "chess", topic: "" }, ["Topic", "Picture"]],
  ["the new name and topic", { name: "chess", topic: "white first" }, ["Picture"]],
  ["nothing, for it can't be read", undefined, ["Name", "Topic", "Picture"]],
])("of a refused change whose fresh read shows %s the rest counts as unsaved", (_, fresh, parts) => {
  const change = { name: "chess", topic: "white first", picture: { kind: "Remove" } } as const;
  // An undefined read is passed on as it is, and then every part of the change counts as unsaved.
  // With "chess" read back and an empty topic, the name is settled while topic and picture remain.
  expect(unsavedPartsOf(change, fresh && { ...saved, ...fresh })).toEqual(parts);
});
