/*
 * Checks which content and band title follow from the chosen place and from Explore, and when
 * Explore ends. The first test runs plain functions over a table, the second listens to a store
 * while choices are made.
 */
import { expect, test } from "vitest";
import { ExploreShown } from "../../common/core/places/explore-shown.ts";
import type { ChosenPlace } from "../../common/core/places/open-room.ts";
import { ValueStore } from "../../common/core/value-store.ts";
import { space } from "../../testing/records.ts";
import { contentOf } from "./content-kind.ts";
import { bandTitleOf } from "./place-band.tsx";

const garden = space("Garden", { spaceId: "!s" });
const inGarden: ChosenPlace = { place: { kind: "Space", spaceId: "!s" }, roomId: "!a" };

// The columns are Explore, the choice, the content and the title. Explore wins even with nothing
// chosen, and a space that the rail lacks gets an empty title, as its name is not known.
test.each<[string, boolean, ChosenPlace | undefined, string, string]>([
  ["nothing chosen yet", false, undefined, "None", ""],
  ["Explore, with nothing chosen yet", true, undefined, "Explore", "Explore"],
  ["Home", false, { place: { kind: "Home" } }, "Friends", "Friends"],
  ["a conversation", false, { place: { kind: "Home" }, roomId: "!d" }, "Room", "Direct Messages"],
  ["the Rooms place without a room", false, { place: { kind: "Rooms" } }, "EmptyPlace", "Rooms"],
  ["a space's room", false, inGarden, "Room", "Garden"],
  ["a space that the rail lacks", false, { place: { kind: "Space", spaceId: "!t" } }, "EmptyPlace", ""],
])("%s decides the content and the band's title", (_, explore, chosen, content, title) => {
  expect(contentOf(explore, chosen)).toBe(content);
  expect(bandTitleOf(explore, chosen, { spaces: [garden] })).toBe(title);
});

test("Explore ends with the next choice, also of the place that was chosen", () => {
  const chosen = new ValueStore<ChosenPlace | undefined>(undefined);
  const explore = new ExploreShown(chosen);
  const seen: boolean[] = [];
  explore.subscribe(() => seen.push(explore.snapshot()));
  expect(explore.snapshot()).toBe(false);
  explore.show();
  chosen.set(inGarden);
  explore.show();
  // A copy names the same place and room but is a new object, so choosing again where one already
  // is counts as a choice.
  chosen.set({ ...inGarden });
  // Two rounds of showing and choosing give two pairs; the first false was only read, never told.
  expect(seen).toEqual([true, false, true, false]);
});
