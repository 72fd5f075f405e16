import type { Database } from "./database.ts";

interface Row {
  readonly position: number;
  readonly time: number;
}

/**
 * Puts events that were asked for by themselves between those of the room's history, by their times; gives those that
 * found a place. What lies beyond the end of a run is left alone: loading on from there brings it. It expects to run in a
 * transaction of the caller's.
 */
export function placeByTime(database: Database, room: number, eventIds: readonly string[]): readonly string[] {
  const late = database.all<{ event_id: string; time: number }>(
    `SELECT event_id, time FROM event WHERE segment = 0 AND room = ? AND event_id IN (SELECT value FROM json_each(?))
     ORDER BY time, number`,
    room,
    JSON.stringify(eventIds),
  );
  const [first] = late;
  if (!first) return [];
  const runs = database.all<{ segment: number; after: string | null }>(
    "SELECT segment, after FROM segment WHERE room = ? ORDER BY segment DESC",
    room,
  );
  const placed: string[] = [];
  for (const { segment, after } of runs) {
    const rows = database.all<Row>(
      "SELECT position, time FROM event WHERE room = ? AND segment = ? ORDER BY position",
      room,
      segment,
    );
    /** Where each event goes: behind the last row that is no newer. */
    const places = late.flatMap(({ event_id: id, time }) => {
      const index = placed.includes(id) ? -1 : rows.findLastIndex((row) => row.time <= time);
      const isBeyond = index === -1 || (index === rows.length - 1 && after !== null);
      return isBeyond ? [] : [{ id, behind: rows[index]?.position ?? 0 }];
    });
    // From the newest on, so that each row moves once, by as many places as come before it.
    let end = Number.MAX_SAFE_INTEGER;
    for (const [index, { id, behind }] of [...places.entries()].reverse()) {
      database.run(
        "UPDATE event SET position = position + ? WHERE room = ? AND segment = ? AND position > ? AND position <= ?",
        index + 1,
        room,
        segment,
        behind,
        end,
      );
      end = behind;
      database.run("UPDATE event SET segment = ?, position = ? WHERE event_id = ?", segment, behind + index + 1, id);
      placed.push(id);
    }
  }
  return placed;
}
