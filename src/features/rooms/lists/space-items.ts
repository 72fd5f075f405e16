import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceCategory, SpaceTree } from "../../../shared/core-port/rooms.ts";

type Listed = Pick<SpaceCategory, "rooms" | "joinable">;

const roomKeys = ({ rooms, joinable }: { readonly [List in keyof Listed]: readonly { readonly roomId: string }[] }) =>
  [...rooms, ...joinable].map(({ roomId }) => roomId);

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
    ...(collapsed.has(category.spaceId) ? [] : roomKeys(category)),
  ]);
  return [...roomKeys(tree), ...categories];
}
