/*
 * Checks that a followed room list passes an entry's change on only when the row made from it
 * differs, with hand-made steps sent through a bare set of listeners.
 */
import { expect, test } from "vitest";
import type { ListedRoom } from "../../shared/core-port/listed-room.ts";
import type { Batch } from "../../shared/list-diff.ts";
import { Listeners } from "../../shared/listeners.ts";
import { room } from "../../testing/records.ts";
import type { RoomEntry } from "./room-entry.ts";
import { followRoomList } from "./room-lists.ts";
import type { EntryChange } from "./sorted-list.ts";

test("a list tells of a room again only once what it shows of it has changed", () => {
  const before = { membership: "join", summary: room("Garden"), lastActivity: 1 } as RoomEntry;
  const steps = new Listeners<[readonly EntryChange<RoomEntry>[], boolean]>();
  const told: Batch<ListedRoom>[] = [];
  const entries = new Map([[before.summary.roomId, before]]);
  followRoomList({ entries, follow: (listener) => steps.add(listener) }, "roomsByActivity", (changes) =>
    told.push(changes),
  );

  // The copy keeps the same summary object, so `rowOf` gives the very same row, and the only room
  // can't change its place: `told` still has just the first fill.
  const written = { ...before, lastActivity: 2 };
  steps.tell([{ before, after: written }], false);
  expect(told).toHaveLength(1);
  const renamed = { ...written, summary: room("Orchard") };
  steps.tell([{ before: written, after: renamed }], false);
  expect(told[1]).toMatchObject([{ kind: "Set", index: 0, value: { displayName: "Orchard" } }]);
});
