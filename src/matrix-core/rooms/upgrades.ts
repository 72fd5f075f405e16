import type { RoomEntry, SpaceChild } from "./room-entry.ts";

type Entries = ReadonlyMap<string, RoomEntry>;

/** The room in which another one goes on, as both say: anybody can name a room of others, and hide theirs by that. */
function nextOf(entries: Entries, roomId: string): string | undefined {
  const next = entries.get(roomId)?.successor;
  return next !== undefined && entries.get(next)?.predecessor === roomId ? next : undefined;
}

/**
 * Whether a room goes on in another one that the reader is in. Rooms that name one another in a ring go on nowhere: none
 * of them may vanish.
 */
export function goesOnElsewhere(entries: Entries, roomId: string): boolean {
  const next = nextOf(entries, roomId);
  if (next === undefined || entries.get(next)?.membership !== "join") return false;
  const passed = new Set<string>();
  let last: string | undefined = next;
  while (last !== undefined && last !== roomId && !passed.has(last)) {
    passed.add(last);
    last = nextOf(entries, last);
  }
  return last !== roomId;
}

/** Rooms with those that went on in them, as far as the reader is in these. */
export function withEarlierRooms(entries: Entries, roomIds: Iterable<string>): readonly RoomEntry[] {
  const upgraded = [...entries.values()].flatMap(({ membership, summary: { roomId } }) => {
    const next = membership === "join" ? nextOf(entries, roomId) : undefined;
    return next === undefined ? [] : [{ roomId, next }];
  });
  const found = new Set(roomIds);
  // What is added on the way is looked at, too.
  for (const later of found) {
    for (const { roomId, next } of upgraded) if (next === later) found.add(roomId);
  }
  return [...found].flatMap((roomId) => entries.get(roomId) ?? []);
}

/**
 * The spaces with the rooms in which theirs go on. Whoever upgrades a channel lists the new one a moment later, or never:
 * until then it stands where the old one is listed.
 */
export function withLaterRooms<Space extends { readonly children?: readonly SpaceChild[] }>(
  entries: Entries,
  spaces: readonly Space[],
): readonly Space[] {
  const listed = new Set(spaces.flatMap(({ children = [] }) => children.map(({ roomId }) => roomId)));
  const laterThan = (roomId: string): readonly string[] => {
    const next = goesOnElsewhere(entries, roomId) ? entries.get(roomId)?.successor : undefined;
    return next === undefined || listed.has(next) ? [] : [next, ...laterThan(next)];
  };
  return spaces.map((space) => ({
    ...space,
    children: space.children?.flatMap((child) => [
      child,
      ...laterThan(child.roomId).map((roomId) => ({ ...child, roomId })),
    ]),
  }));
}
