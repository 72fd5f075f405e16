import type { Database } from "../storage/database.ts";
import type { RoomStore } from "../storage/room-store.ts";
import { type ChangeFeed, changesOf, roomChange } from "./changes.ts";
import type { Questions } from "./homeserver.ts";

const MEMBER = "m.room.member";

interface MemberListsOptions {
  readonly database: Database;
  readonly rooms: RoomStore;
  readonly homeserver: Questions;
  readonly changes: ChangeFeed;
}

/**
 * Members are lazy-loaded: a sync tells only of those who said something. This loads a room's whole list when somebody
 * needs it: for the member list, and before a message is encrypted for everybody. It is asked for again after a gap in
 * the sync.
 */
export function openMemberLists({ database, rooms, homeserver, changes }: MemberListsOptions) {
  const loading = new Map<string, Promise<void>>();

  /** Gives whether the list is whole; a gap in the sync meanwhile may hide who came and went. */
  const load = async (roomId: string): Promise<boolean> => {
    // What the sync tells meanwhile is newer than the answer.
    const newer = new Set<string>();
    let hasGap = false;
    const unfollow = changes.follow((step) => {
      const change = step.rooms.get(roomId);
      hasGap ||= change?.gap === true;
      for (const { type, state_key } of change?.state ?? []) if (type === MEMBER) newer.add(state_key);
    });
    try {
      const members = await homeserver.members(roomId);
      const room = rooms.numberOf(roomId);
      if (room === undefined) return true;
      if (hasGap) return false;
      const changed = members.filter((event) => event.state_key !== undefined && !newer.has(event.state_key));
      changes.step(database, () => {
        for (const event of changed) rooms.setState(room, event);
        database.run("UPDATE room SET whole_members = 1 WHERE number = ?", room);
        const state = changed.map((event) => ({ type: MEMBER, state_key: event.state_key ?? "" }));
        return changesOf(roomChange({ room, roomId, state }));
      });
      return true;
    } finally {
      unfollow();
    }
  };

  const loadWhole = async (roomId: string): Promise<void> => {
    while (!(await load(roomId)));
  };

  return (roomId: string): Promise<void> => {
    if (rooms.room(roomId)?.wholeMembers) return Promise.resolve();
    let running = loading.get(roomId);
    if (!running) {
      running = loadWhole(roomId).finally(() => loading.delete(roomId));
      loading.set(roomId, running);
    }
    return running;
  };
}
