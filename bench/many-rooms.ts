/*
 * Makes up the joined rooms of a sync answer, each worked out from its index alone, so that the
 * same count and reader give the same rooms again. Each room carries seven state events and three
 * messages, with the reader and one other person as its listed members.
 */
import type { MatrixEvent } from "../src/matrix-core/matrix-event.ts";
import type { JoinedRoomSync } from "../src/matrix-core/session/answers.ts";

/** Joined rooms as a homeserver tells of them in a sync answer, by their IDs. */
export const manyRooms = (count: number, reader: string): Record<string, JoinedRoomSync> =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`!${index}:talvero.test`, roomOf(index, reader)]));

function roomOf(index: number, reader: string): JoinedRoomSync {
  // Spreads the rooms over about 100,000 seconds out of the order of their indexes: room 12 lies
  // 95,028 seconds after the start, room 13 only 2,944. Times repeat only from 100,003 rooms on.
  const time = 1_700_000_000_000 + ((index * 7919) % 100_003) * 1000;
  const sender = `@person${index % 50}:talvero.test`;
  let number = 0;
  // An empty state key still makes a state event, so the key is left out only when it is
  // undefined, as for messages.
  const event = (type: string, content: object, key?: string, by = sender): MatrixEvent => {
    // Counts on through state and timeline, which keeps IDs apart within a room: in room 4 the
    // state takes $4-1 to $4-7 and the messages $4-8 to $4-10.
    number += 1;
    const id = `$${index}-${number}`;
    return {
      event_id: id,
      type,
      sender: by,
      origin_server_ts: time,
      content,
      ...(key === undefined ? {} : { state_key: key }),
    } as MatrixEvent;
  };
  // The member count runs from 2 to 91 whatever the state lists, and fifty senders recur across
  // all rooms.
  return {
    summary: { "m.heroes": [sender], "m.joined_member_count": 2 + (index % 90) },
    state: {
      events: [
        event("m.room.create", { room_version: "11" }, ""),
        event("m.room.name", { name: `Room of ${index % 50} and ${index}` }, ""),
        event("m.room.topic", { topic: "What the room is for, in a few words" }, ""),
        event("m.room.join_rules", { join_rule: index % 3 === 0 ? "public" : "invite" }, ""),
        event("m.room.power_levels", { users: { [sender]: 100 } }, ""),
        event("m.room.member", { membership: "join", displayname: `Person ${index % 50}` }, sender),
        event("m.room.member", { membership: "join", displayname: "Reader" }, reader, reader),
      ],
    },
    timeline: {
      limited: true,
      prev_batch: "before",
      events: Array.from({ length: 3 }, (_, at) =>
        event("m.room.message", { msgtype: "m.text", body: `Message ${at}` }),
      ),
    },
    unread_notifications: { notification_count: index % 5, highlight_count: 0 },
  };
}
