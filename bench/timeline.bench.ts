import { setTimeout as sleep } from "node:timers/promises";
import type { MatrixEvent } from "../src/matrix-core/matrix-event.ts";
import { offlineRoom, said } from "../src/testing/offline-room.ts";
import { atMost, type Figure, inTime } from "./figure.ts";

/** Opening a room from the store, and what one event costs in an open timeline. */
export async function run(): Promise<Figure[]> {
  const { context, open, take } = offlineRoom();
  const { events } = context;
  const messages = Array.from({ length: 50 }, (_, index) => {
    const body = `**message** ${index} of https://example.org`;
    return said(body, { content: { format: "org.matrix.custom.html", formatted_body: body } });
  });
  // As in an encrypted room: what was said lies sealed in the store.
  take(...messages.map((clear) => ({ event: { ...clear, type: "m.room.encrypted", content: {} }, clear })));

  // Nobody opens a room before there is a window.
  await sleep(500);
  const started = performance.now();
  const timeline = await open();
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
    take({ event });
    return built;
  };
  const relation = { rel_type: "m.annotation", event_id: messages[7]?.event_id, key: "👍" };
  return [
    inTime("a room with 50 kept messages opens from the store", opened, 20),
    atMost("rows built for a new message", builtFor(said("news")), 1, "rows"),
    atMost(
      "rows built for a reaction",
      builtFor(said("", { type: "m.reaction", content: { "m.relates_to": relation } })),
      1,
      "rows",
    ),
  ];
}
