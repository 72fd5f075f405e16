import { readCapabilities } from "../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettings, SpaceCategory, SpaceTree } from "../../shared/core-port/rooms.ts";

/** Where a channel stands in its space. */
export interface ChannelPlacement {
  readonly spaceId: SpaceId;
  /** Its category, or the space itself. */
  readonly parentId: SpaceId;
  readonly categories: readonly Pick<SpaceCategory, "spaceId" | "displayName">[];
}

interface OfferedPlace {
  readonly parentId: SpaceId;
  readonly title: string;
}

/** Where a channel may stand; its present place is among them. */
export interface OfferedPlaces {
  readonly places: readonly OfferedPlace[];
  readonly mayMove: boolean;
}

const NO_CATEGORY = "No category";

/** The channel's place in the space; nothing where the space doesn't hold it, or isn't known. */
export function placementOf(tree: OnPage<SpaceTree> | undefined, roomId: RoomId): ChannelPlacement | undefined {
  if (!tree) return undefined;
  const holdsRoom = ({ rooms }: Pick<OnPage<SpaceTree>, "rooms">): boolean =>
    rooms.some((room) => room.roomId === roomId);
  const { spaceId } = tree.space;
  const parentId = holdsRoom(tree) ? spaceId : tree.categories.find(holdsRoom)?.spaceId;
  if (parentId === undefined) return undefined;
  const categories = tree.categories.map((category) => ({
    spaceId: category.spaceId,
    displayName: category.displayName,
  }));
  return { spaceId, parentId, categories };
}

/** The space and those of its categories to which the reader may add a channel. */
export async function placesToAddTo(
  core: Pick<Core, "roomCapabilities">,
  placement: ChannelPlacement | undefined,
): Promise<ReadonlySet<SpaceId>> {
  if (!placement) return new Set();
  const places = [placement.spaceId, ...placement.categories.map(({ spaceId }) => spaceId)];
  const rights = await Promise.all(places.map((place) => readCapabilities(core, place)));
  return new Set(places.filter((_, index) => rights[index]?.canAddChildren));
}

export function offeredPlacesOf(placement: ChannelPlacement | undefined, mayTake: ReadonlySet<SpaceId>): OfferedPlaces {
  if (!placement) return { places: [], mayMove: false };
  const { spaceId, parentId, categories } = placement;
  const all: readonly OfferedPlace[] = [
    { parentId: spaceId, title: NO_CATEGORY },
    ...categories.map((category) => ({ parentId: category.spaceId, title: category.displayName })),
  ];
  // A channel that can't be taken out of its place can't go anywhere.
  const places = all.filter(
    (place) => place.parentId === parentId || (mayTake.has(parentId) && mayTake.has(place.parentId)),
  );
  return { places, mayMove: places.length > 1 };
}

/** The line over the settings' navigation. */
export function subjectOf(
  { displayName, isSpace }: Pick<RoomSettings, "displayName" | "isSpace">,
  placement: ChannelPlacement | undefined,
): string {
  if (isSpace) return displayName.toUpperCase();
  const category = placement?.categories.find(({ spaceId }) => spaceId === placement.parentId);
  // The sign stays on the line of the name, however long that is.
  return `#\u00a0${displayName}${category ? ` ${category.displayName}` : ""}`.toUpperCase();
}
