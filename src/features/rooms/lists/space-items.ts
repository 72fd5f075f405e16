import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceCategory, SpaceTree } from "../../../shared/core-port/rooms.ts";

type Listed = Pick<SpaceCategory, "rooms" | "joinable">;

/** What the keys of a category's rooms begin with: a room may stand in several categories. */
export const keyStart = (categoryId: SpaceId | undefined): string => (categoryId === undefined ? "" : `${categoryId} `);

const roomKeys = (
  { rooms, joinable }: { readonly [List in keyof Listed]: readonly { readonly roomId: string }[] },
  categoryId?: SpaceId,
) => [...rooms, ...joinable].map(({ roomId }) => keyStart(categoryId) + roomId);

/** The key of a category's heading among the items of its space's list. */
export const headingKey = (categoryId: SpaceId): string => `category ${categoryId}`;

/** The keys of everything in a space's list that takes the focus, from top to bottom. */
export function itemKeys(
  tree: Pick<SpaceTree, "rooms" | "joinable" | "categories"> | undefined,
  collapsed: ReadonlySet<SpaceId>,
): readonly string[] {
  if (!tree) return [];
  const categories = tree.categories.flatMap((category) => [
    headingKey(category.spaceId),
    ...(collapsed.has(category.spaceId) ? [] : roomKeys(category, category.spaceId)),
  ]);
  return [...roomKeys(tree), ...categories];
}
