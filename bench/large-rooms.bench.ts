/*
 * Measures the processor time of two actions on a room that is very large in members or in unread
 * messages. One offline room serves both: it is first filled with members and its member list
 * opened again, then it gets the unread messages and one more on top. Each part does its
 * preparation and a first pass unmeasured, so that the figure holds what the repeated action costs
 * and not the setting up.
 */
import { NODE_BASE64 } from "../src/desktop-shell/child/node-base64.ts";
import { portWriter } from "../src/desktop-shell/child/port-codec.ts";
import { watchAttention } from "../src/matrix-core/attention/room-attention.ts";
import type { PersonTrust } from "../src/matrix-core/crypto/person-trust.ts";
import { keepMembers } from "../src/matrix-core/people/members.ts";
import type { RoomBook } from "../src/matrix-core/rooms/room-book.ts";
import type { StoredRoom } from "../src/matrix-core/storage/room-store.ts";
import { offlineRoom, said } from "../src/testing/offline-room.ts";
import { type Figure, inTime } from "./figure.ts";

const MEMBERS = 30_000;
const UNREAD = 500_000;

type Room = ReturnType<typeof offlineRoom>;

/** The milliseconds for which this process worked at something. */
async function worked(work: () => unknown): Promise<number> {
  // Given the earlier reading, the second call returns the difference in microseconds, so 30,000
  // of user and 5,000 of system time make 35 ms. Time spent merely waiting does not count.
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

async function openAgain({ context, room, roomId }: Room): Promise<number> {
  const { database, rooms } = context;
  database.transaction(() => {
    for (let person = 0; person < MEMBERS; person += 1) {
      const userId = `@person${person}:talvero.test`;
      // 7919 shares no factor with 30,000, so each member gets a name of their own, out of order:
      // persons 1 to 4 get the numbers 7919, 15838, 23757 and 1676.
      const content = { membership: "join", displayname: `Person ${(person * 7919) % MEMBERS}` };
      const event = { type: "m.room.member", event_id: `$${userId}`, sender: userId, state_key: userId, content };
      rooms.setState(room, { ...event, origin_server_ts: 0 });
    }
    database.run("UPDATE room SET whole_members = 1 WHERE number = ?", room);
  });
  const trust: PersonTrust = {
    verificationOf: async () => "NotVerified",
    learn: async () => undefined,
    follow: () => () => undefined,
  };
  // The book has nothing but an empty map of entries. The casts hide that from the compiler, so
  // anything else read from it is undefined.
  const members = keepMembers(context, { entries: new Map() } as Partial<RoomBook> as RoomBook, trust);
  const write = portWriter(NODE_BASE64, 500_000);
  const open = async (): Promise<void> => {
    const follower = members.follow(roomId, (item) => void write({ type: "item", id: 1, item }));
    // Closing at once would cut off what the follower still has queued. A turn of the event loop
    // lets resolved promises run first.
    await new Promise(setImmediate);
    follower.close();
  };
  // Three openings go unmeasured, so the fourth finds caches filled and code warmed up.
  for (let opening = 0; opening < 3; opening += 1) await open();
  return worked(open);
}

async function oneMore({ context, room, roomId, take }: Room): Promise<number> {
  const { database, rooms } = context;
  const attention = watchAttention(context);
  take({ event: said("the first") });
  // The one stored message is joined with the numbers 1 to 500,000, and each copy lies that far
  // behind it in position and time. The first placeholder takes the count, the second the room.
  database.run(
    `INSERT INTO event (room, segment, position, event_id, sender, time, type, event)
     WITH RECURSIVE count(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM count WHERE n < ?)
     SELECT room, segment, position + n, '$unread' || n, sender, time + n, type, event FROM event, count WHERE room = ?`,
    UNREAD,
    room,
  );
  const count = (): number => attention.unreadOf(rooms.room(roomId) as StoredRoom).messages;
  // Counts the whole backlog before the clock starts, so that the measured count is a repeated
  // one.
  count();
  const took = await worked(() => {
    take({ event: said("one more") });
    // The first message, its 500,000 copies and the one just taken make 500,002. A quick but wrong
    // count must not pass as a good figure.
    if (count() !== UNREAD + 2) throw new Error("not all unread messages were counted");
  });
  attention.close();
  return took;
}

/** What rooms with a city's people cost that are looked at again, or never read. */
export async function run(): Promise<Figure[]> {
  const room = offlineRoom();
  const figures = [
    inTime(`the list of ${MEMBERS} members, opened again`, await openAgain(room), 50),
    inTime(`a message behind ${UNREAD} unread ones`, await oneMore(room), 10),
  ];
  await room.close();
  return figures;
}
