import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { ItemIds } from "../timeline/item-ids.ts";
import { Outbox } from "./outbox.ts";

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom();
  // No wait ends by itself.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(async () => {
  vi.useRealTimers();
  await room.close();
});

/** Lets everything run that waits for no timer. */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 20; turn += 1) await new Promise(setImmediate);
}

test("messages written without a network go out, in their order, as soon as it is back", async () => {
  const tried: unknown[] = [];
  let isOnline = false;
  const send = async (_room: string, _type: string, _transaction: string, { body }: { readonly body?: unknown }) => {
    tried.push(body);
    if (!isOnline) throw new HomeserverError({ kind: "Network", message: "no answer" });
    return { event_id: `$sent ${body}` };
  };
  const { context, roomId } = room;
  const homeserver = { ...context.homeserver, send } as typeof context.homeserver;
  const outbox = new Outbox({ ...context, homeserver, synced: Promise.resolve() }, new ItemIds());
  for (const body of ["one", "two"]) outbox.add({ roomId, type: "m.room.message", content: { body } });
  await settle();
  expect(tried).toEqual(["one"]);

  isOnline = true;
  context.network.back();
  await settle();
  expect(tried).toEqual(["one", "one", "two"]);
  expect(outbox.of(roomId).map(({ state }) => state)).toEqual(["Sent", "Sent"]);
  outbox.close();
});
