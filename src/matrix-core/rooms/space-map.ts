import type { RoomPlace } from "../../shared/core-port/rooms.ts";
import { compareTexts } from "../text/name-order.ts";
import type { RoomEntry, SpaceChild } from "./room-entry.ts";

/** A space as the arrangement of rooms knows it; the reader need not be in it when a joined space lists it. */
export interface SpaceNode {
  readonly spaceId: string;
  readonly displayName: string;
  readonly children: readonly SpaceChild[];
}

/** A space on the rail with the spaces inside it, which are its categories. */
export interface MappedSpace extends SpaceNode {
  /** In the order of the space; the spaces within a category follow it. */
  readonly categories: readonly SpaceNode[];
}

/** The ids of a space and of its categories, each of which can list channels. */
export const listsOf = ({ spaceId, categories }: MappedSpace): readonly string[] => [
  spaceId,
  ...categories.map((category) => category.spaceId),
];

/** Which space lists what, worked out from all spaces at once. */
export interface SpaceMap {
  /** The spaces of the rail, in its order. */
  readonly spaces: readonly MappedSpace[];
  /** Where the lists show a room: the first space that lists it. */
  readonly places: ReadonlyMap<string, RoomPlace>;
}

export const nodeOf = ({ summary, children }: RoomEntry): SpaceNode => ({
  spaceId: summary.roomId,
  displayName: summary.displayName,
  children: children ?? [],
});

/**
 * Maps the joined spaces. A space that another joined space lists is a category there, not a server of its own; of
 * spaces that list one another in a ring, one is the outermost. `others` are known spaces that the reader is not in.
 */
export function mapSpaces(joined: readonly RoomEntry[], others: readonly SpaceNode[]): SpaceMap {
  const ordered = [...joined].sort(inRailOrder);
  const nodes = new Map<string, SpaceNode>();
  for (const node of [...others, ...ordered.map(nodeOf)]) nodes.set(node.spaceId, node);
  const inner = new Set<string>();
  const findInner = (children: readonly SpaceChild[] = []): void => {
    for (const { roomId } of children) {
      if (inner.has(roomId)) continue;
      inner.add(roomId);
      findInner(nodes.get(roomId)?.children);
    }
  };
  for (const entry of ordered) findInner(entry.children);
  const seen = new Set<string>();
  const mapped = new Map<RoomEntry, MappedSpace>();

  const add = (entry: RoomEntry): void => {
    const categories: SpaceNode[] = [];
    // One that several spaces list is a category of each.
    const within = new Set([entry.summary.roomId]);
    const open = ({ children }: SpaceNode): void => {
      for (const { roomId } of children) {
        const category = nodes.get(roomId);
        if (!category || within.has(roomId)) continue;
        within.add(roomId);
        seen.add(roomId);
        categories.push(category);
        open(category);
      }
    };
    const node = nodeOf(entry);
    seen.add(node.spaceId);
    open(node);
    mapped.set(entry, { ...node, categories });
  };
  for (const entry of ordered) if (!inner.has(entry.summary.roomId)) add(entry);
  for (const entry of ordered) if (!seen.has(entry.summary.roomId)) add(entry);
  const spaces = ordered.flatMap((entry) => mapped.get(entry) ?? []);

  const places = new Map<string, RoomPlace>();
  for (const { spaceId, displayName: spaceName, children, categories } of spaces) {
    const place = { spaceId, spaceName };
    const list = (listed: readonly SpaceChild[], where: RoomPlace): void => {
      for (const { roomId } of listed) if (!nodes.has(roomId) && !places.has(roomId)) places.set(roomId, where);
    };
    list(children, place);
    for (const category of categories) list(category.children, { ...place, categoryName: category.displayName });
  }
  return { spaces, places };
}

/** As the reader ordered them on any device, then as they were joined. */
const inRailOrder = (a: RoomEntry, b: RoomEntry): number =>
  Number(a.order === undefined) - Number(b.order === undefined) ||
  compareTexts(a.order ?? "", b.order ?? "") ||
  a.since - b.since ||
  compareTexts(a.summary.roomId, b.summary.roomId);
