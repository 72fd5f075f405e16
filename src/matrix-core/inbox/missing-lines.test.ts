/*
 * Checks how an inbox row gets its last message when the stored history has none. `quietRoom` sets
 * up a room with only a reaction behind a gap and records in `asked` the token of each request.
 * The tests then compare `asked` with what `line` shows, to see both that a message is found and
 * that the homeserver isn't asked more often than needed.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { latestLines } from "../rooms/latest-line.ts";
import type { HistoryPage } from "../session/answers.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
import { EventSource } from "../timeline/event-source.ts";
import { findMissingLines } from "./missing-lines.ts";

const reaction = (): MatrixEvent => said("", { type: "m.reaction" });

/** A room whose stored history holds no message, shown in the inbox. The homeserver answers as the test says. */
function quietRoom(answer: (from: string | undefined) => Promise<HistoryPage>) {
  const room = offlineRoom();
  onTestFinished(room.close);
  const { context, roomId } = room;
  const asked: (string | undefined)[] = [];
  const messages = async (_: string, { from }: { readonly from?: string }) => {
    asked.push(from);
    return answer(from);
  };
  Object.assign(context.homeserver.background, { messages });
  const latest = latestLines(context);
  const { look, close } = findMissingLines(context, new EventSource(context), latest, () => [roomId]);
  onTestFinished(close);
  // Comes after `findMissingLines`, which follows the changes: this step already sets off a first
  // search, without a call of `look`.
  room.takeBehindGap({ event: reaction() });
  return { ...room, asked, look, line: () => latest(roomId)?.preview };
}

test("a room in which nobody said anything is asked for a few pages, and never again", async () => {
  // Each answer offers a further page, so only MOST_PAGES ends the search, after three requests.
  // The empty result is kept as well, which is why later rounds add no fourth token.
  const { asked, look, take } = quietRoom(async (from) => ({ chunk: [], state: [], end: `${from}+` }));
  for (let time = 0; time < 3; time += 1) {
    look();
    await vi.waitFor(() => expect(asked).toEqual(["before", "before+", "before++"]));
    take({ event: reaction() });
  }
});

test("what could not be asked for without a network is there once that is back", async () => {
  let isOut = true;
  // It is asked for as soon as the room is there.
  const { asked, line, takeMissed } = quietRoom(async () => {
    if (isOut) throw new HomeserverError({ kind: "Network", message: "no network" });
    return { chunk: [said("hello")], state: [] };
  });
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  // The first request has already failed here, as its token is recorded and the error thrown in
  // one go. Nothing was kept for the room, so the next search asks again.
  isOut = false;
  takeMissed({ event: reaction() });
  await vi.waitFor(() => expect([line(), asked.length]).toEqual(["hello", 2]));
});

test("where the last words are deleted or their writer ignored, those before them stand there", async () => {
  // Newest first, as the homeserver gives them when read backwards. One page holds all three, and
  // their ids are kept together.
  const chunk = [said("newest"), said("older", { sender: "@ben:test" }), said("oldest")];
  const { asked, context, room, look, line, take } = quietRoom(async () => ({ chunk, state: [] }));
  look();
  await vi.waitFor(() => expect(line()).toBe("newest"));
  const deletion = said("", { type: "m.room.redaction", redacts: chunk[0]?.event_id ?? "" });
  context.database.transaction(() => context.events.redact(room, deletion));
  take({ event: deletion });
  expect(line()).toBe("older");
  takeOwnAccountData(context, "m.ignored_user_list", { ignored_users: { "@ben:test": {} } });
  // No waiting here: the next line comes from the ids kept earlier, and the count of requests
  // stays at 1.
  expect([line(), asked.length]).toEqual(["oldest", 1]);
});
