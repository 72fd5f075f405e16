import { isJoinedSpace, type RoomEntry } from "./room-entry.ts";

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

/** The room or space in which one has gone on by now, as far as the reader is in it. */
export function newestOf(entries: Entries, roomId: string): string {
  const next = goesOnElsewhere(entries, roomId) ? entries.get(roomId)?.successor : undefined;
  return next === undefined ? roomId : newestOf(entries, next);
}

/** The reader's spaces without those that went on in another one, which has their place on the rail. */
export function newestSpaces(entries: Entries): readonly RoomEntry[] {
  const spaces = [...entries.values()].filter(isJoinedSpace);
  return spaces.flatMap((space) => {
    const { roomId } = space.summary;
    if (goesOnElsewhere(entries, roomId)) return [];
    const earlier = spaces.filter((other) => other !== space && newestOf(entries, other.summary.roomId) === roomId);
    const order = [space, ...earlier].find((each) => each.order !== undefined)?.order;
    const since = Math.min(...[space, ...earlier].map((each) => each.since));
    return { ...space, since, ...(order !== undefined && { order }) };
  });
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
 * The spaces with both rooms of each channel that was upgraded, of which the lists show the one that the reader is in. Whoever
 * upgrades a channel lists the new room a moment later, or never, and the old one no more; and the reader comes to the new one
 * later still, or needs an invitation. Meanwhile the channel is to stay where it is.
 */
export function withUpgradedRooms<Space extends Pick<RoomEntry, "children" | "formerChildren">>(
  entries: Entries,
  spaces: readonly Space[],
): readonly Space[] {
  const listed = new Set(spaces.flatMap(({ children = [] }) => children.map(({ roomId }) => roomId)));
  const laterThan = (roomId: string): readonly string[] => {
    const next = goesOnElsewhere(entries, roomId) ? entries.get(roomId)?.successor : undefined;
    return next === undefined || listed.has(next) ? [] : [next, ...laterThan(next)];
  };
  return spaces.map((space) => {
    const earlier = Map.groupBy(
      (space.formerChildren ?? []).filter((roomId) => !listed.has(roomId)),
      (roomId) => entries.get(roomId)?.successor,
    );
    const children = space.children?.flatMap((child) => {
      const roomIds = [...(earlier.get(child.roomId) ?? []), child.roomId, ...laterThan(child.roomId)];
      return roomIds.map((roomId) => ({ ...child, roomId }));
    });
    return { ...space, children };
  });
}
