/*
 * Checks where a channel is found in a space, which places it may move to, and how a reload treats
 * a recent move. The first two run on the shared garden tree, and the last builds its loaded
 * settings by hand.
 */
import { expect, test } from "vitest";
import { gardenTree, rooms, spaces } from "../../testing/stories.ts";
import { withReload } from "./loaded-settings.ts";
import { offeredPlacesOf, placementOf, subjectOf } from "./placement.ts";
import { NO_RIGHTS } from "./settings-draft.ts";

const { spaceId } = spaces.garden;
/**
 * The cast tells the compiler that both categories exist; the tests rely on the tree listing
 * Growing before Together.
 */
const [growing, together] = gardenTree.categories.map((category) => category.spaceId) as [string, string];

test.each([
  ["in the space itself", rooms.welcome, spaceId, "#\u00a0WELCOME"],
  ["in a category", rooms.harvest, together, "#\u00a0HARVEST-PARTY TOGETHER"],
  ["in no space", rooms.choir, undefined, "#\u00a0TOWN CHOIR"],
])("a channel %s", (_, room, parentId, subject) => {
  const placement = placementOf(gardenTree, room.roomId);
  expect(placement?.parentId).toBe(parentId);
  expect(subjectOf({ displayName: room.displayName, isSpace: false }, placement)).toBe(subject);
});

// The channel stands in Growing. In the last row Growing is missing from the places that may be
// changed, so only the present place is left and mayMove is false.
test.each([
  ["to every place that may take it", [spaceId, growing, together], ["No category", "Growing", "Together"]],
  ["not where the reader may add none", [growing, together], ["Growing", "Together"]],
  ["nowhere, if they may not take it out of its place", [spaceId, together], ["Growing"]],
])("a channel may move %s", (_, mayTake, titles) => {
  const offered = offeredPlacesOf(placementOf(gardenTree, rooms.seedlings.roomId), new Set(mayTake));
  expect(offered.places.map(({ title }) => title)).toEqual(titles);
  expect(offered.mayMove).toBe(titles.length > 1);
});

test("a moved channel keeps its new category until the space's tree has it there", () => {
  // Builds settings that differ only in the parent, as two loads before and after a move would.
  const loadedAt = (parentId: string) => {
    const placement = { spaceId, parentId, categories: gardenTree.categories };
    const settings = { displayName: "", name: "", topic: "", isSpace: false, avatarIndex: 0, initials: "" };
    return { settings, rights: NO_RIGHTS, mayDelete: false, placement, offered: { places: [], mayMove: true } };
  };
  const moved = { ...loadedAt(together), movedTo: together };
  // The load still says Growing, but movedTo says Together, so the parent stays Together.
  const behind = withReload(moved, loadedAt(growing));
  expect(behind.placement?.parentId).toBe(together);
  const there = withReload(behind, loadedAt(together));
  // The load before this one confirmed Together, which ends the waiting. Growing is therefore
  // taken as a real move back.
  expect(withReload(there, loadedAt(growing)).placement?.parentId).toBe(growing);
});
