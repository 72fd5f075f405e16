import { setTimeout as sleep } from "node:timers/promises";
import type { MatrixEvent } from "../src/matrix-core/matrix-event.ts";
import { changesOf, roomChange } from "../src/matrix-core/sync/changes.ts";
import { takeOwnStep } from "../src/matrix-core/sync/own-step.ts";
import { TestAccount } from "../src/testing/homeserver.ts";
import { openMessages } from "../src/testing/open-messages.ts";
import { atMost, type Figure, inTime } from "./figure.ts";

const ROOM = "!room:bench";
const ADA = "@ada:bench";

/** Opening a room from the store, and what one event costs in an open timeline. */
export async function run(): Promise<Figure[]> {
  const account = { user_id: "@kim:bench", access_token: "none", device_id: "DEVICE" };
  const { context, follow } = openMessages(new TestAccount("http://127.0.0.1:9", "", account));
  const { database, rooms, events } = context;
  const room = rooms.ensure(ROOM);
  const take = (...incoming: readonly MatrixEvent[]): void =>
    takeOwnStep(context, () => {
      // As in an encrypted room: what was said lies sealed in the store.
      const clear = incoming.map((event) => {
        const isMessage = event.type === "m.room.message";
        return isMessage ? { event: { ...event, type: "m.room.encrypted", content: {} }, clear: event } : { event };
      });
      events.appendLive(room, clear, undefined);
      const arrived = incoming.map((event) => ({ event, live: true }));
      return changesOf(roomChange({ room, roomId: ROOM, events: arrived }));
    });
  database.run("UPDATE room SET membership = 'join' WHERE number = ?", room);
  take(
    ...Array.from({ length: 50 }, (_, index) => message(`$${index}`, `**message** ${index} of https://example.org`)),
  );

  // Nobody opens a room before there is a window.
  await sleep(100);
  const started = performance.now();
  const timeline = await follow(ROOM);
  const opened = performance.now() - started;
  if (timeline.texts().length !== 50) throw new Error("the timeline did not open with its messages");

  // Each row that is built asks for its message's edits once.
  let built = 0;
  const related = events.related.bind(events);
  events.related = (eventId, type) => {
    if (type === "m.replace") built += 1;
    return related(eventId, type);
  };
  const builtFor = (event: MatrixEvent): number => {
    built = 0;
    take(event);
    return built;
  };
  const relation = { rel_type: "m.annotation", event_id: "$7", key: "👍" };
  return [
    inTime("a room with 50 kept messages opens from the store", opened, 20),
    atMost("rows built for a new message", builtFor(message("$new", "news")), 1, "rows"),
    atMost(
      "rows built for a reaction",
      builtFor({ ...message("$like", ""), type: "m.reaction", content: { "m.relates_to": relation } }),
      1,
      "rows",
    ),
  ];
}

function message(event_id: string, body: string): MatrixEvent {
  const content = { msgtype: "m.text", body, format: "org.matrix.custom.html", formatted_body: body };
  return { event_id, type: "m.room.message", sender: ADA, origin_server_ts: Date.now(), content };
}
