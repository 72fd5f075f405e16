import { openPeopleOfRooms } from "../src/matrix-core/rooms/people-of-rooms.ts";
import { quickSwitcherOperations } from "../src/matrix-core/rooms/quick-switcher.ts";
import { offlineRoom, said } from "../src/testing/offline-room.ts";
import { conversation, person, room } from "../src/testing/records.ts";
import { type Figure, inTime, median } from "./figure.ts";

const ROOMS = 1000;
const PEOPLE = 5000;
/** Each person is in this many rooms. */
const SHARED = 3;
const TYPED = ["a", "an", "ann", "anna", "berg", "@lund", "#chan", "nobody", "anna berg 12"];

/** How long the core takes to answer each letter that the reader types into the quick switcher. */
export async function run(): Promise<Figure[]> {
  const { context, close } = offlineRoom();
  const names = Array.from(
    { length: PEOPLE },
    (_, at) => `${at % 3 ? "Anna" : "Ünal"} ${at % 2 ? "Berg" : "Lund"} ${at}`,
  );
  const summaries = Array.from({ length: ROOMS }, (_, at) =>
    at % 3 === 0 ? conversation(person(names[at] ?? "")) : room(`channel ${at}`),
  );
  const entries = new Map();
  context.database.transaction(() => {
    for (const [lastActivity, summary] of summaries.entries()) {
      const number = context.rooms.ensure(summary.roomId);
      entries.set(summary.roomId, { membership: "join", number, summary, lastActivity });
    }
    context.database.run("UPDATE room SET membership = 'join'");
    for (const [at, displayname] of names.entries()) {
      const { userId } = person(displayname);
      for (let of = 0; of < SHARED; of += 1) {
        const content = { membership: "join", displayname, avatar_url: "mxc://bench/picture" };
        context.rooms.setState(
          1 + ((at * 7 + of) % ROOMS),
          said("", { type: "m.room.member", state_key: userId, content }),
        );
      }
    }
  });
  const book = { entries, spaces: [], placeOf: () => undefined };
  const { previousChannels, switchResults } = quickSwitcherOperations(
    context,
    book as unknown as Parameters<typeof quickSwitcherOperations>[1],
    openPeopleOfRooms(context),
    () => [],
  );
  // It reads who there is while it opens.
  await previousChannels();
  await new Promise((resolve) => setTimeout(resolve, 500));
  const times: number[] = [];
  for (const typed of TYPED) {
    const started = performance.now();
    await switchResults(typed);
    times.push(performance.now() - started);
  }
  await close();
  return [inTime(`the switcher's answer among ${ROOMS} rooms and ${PEOPLE} people`, median(times), 30)];
}
