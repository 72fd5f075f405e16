/*
 * Takes the first condition that holds: explore wins over an open room, and a place without a room
 * shows friends or an empty place.
 */
import type { ChosenPlace } from "../../common/core/places/open-room.ts";

type ContentKind = "Explore" | "None" | "Room" | "Friends" | "EmptyPlace";

/** What the workspace's content area shows. */
export function contentOf(exploreShown: boolean, chosen: ChosenPlace | undefined): ContentKind {
  if (exploreShown) return "Explore";
  if (!chosen) return "None";
  if (chosen.roomId !== undefined) return "Room";
  return chosen.place.kind === "Home" ? "Friends" : "EmptyPlace";
}
