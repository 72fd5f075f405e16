import { afterEach, beforeEach, expect, test } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { followRows } from "../../testing/open-messages.ts";
import type { Lock } from "../session/session-context.ts";

let room: ReturnType<typeof offlineRoom>;
beforeEach(() => {
  room = offlineRoom();
});
afterEach(() => room.close());

test("a jump to a reply in a thread shows it in its room, with the message that the thread hangs on", async () => {
  const root = said("root");
  const inThread = (body: string) =>
    said(body, {
      content: {
        "m.relates_to": {
          rel_type: "m.thread",
          event_id: root.event_id,
          is_falling_back: true,
          "m.in_reply_to": { event_id: root.event_id },
        },
      },
    });
  const [first, second] = [inThread("first reply"), inThread("second reply")];
  room.take(...[root, first, said("aside"), second].map((event) => ({ event })));
  const live = await room.open();
  await live.reach((rows) => rows.length > 0);
  expect(live.texts()).toEqual(["root", "aside"]);

  const jumped = await room.open(second.event_id);
  await jumped.reach((rows) => rows.length > 0);
  expect(jumped.texts()).toEqual(["root", "aside", "second reply"]);
  expect(jumped.find("second reply")).toMatchObject({
    eventId: second.event_id,
    threadRootId: root.event_id,
    replyEventId: root.event_id,
    reply: { kind: "Ready", firstLine: [{ text: "root" }] },
  });

  // What answers it here lies in the thread, as an answer given there does.
  const { itemId } = jumped.find("second reply");
  await jumped.timeline.composer().send("an answer", { itemId, mentionsAuthor: false });
  const thread = followRows(await room.openThread(room.roomId, root.event_id));
  await thread.reach((rows) => rows.at(-1)?.body === "an answer");
  expect(thread.rows().at(-1)).toMatchObject({ threadRootId: root.event_id, replyEventId: second.event_id });
  expect([...live.texts(), ...jumped.texts()]).not.toContain("an answer");
});

const AFTER_SIGN_IN = Date.now() + 3_600_000;

test.each<readonly [string, Lock, string | undefined, number]>([
  ["WaitingForKey", "keys", "join", AFTER_SIGN_IN],
  ["HistoryNeedsVerification", "keys", "join", 1],
  ["HistoryNeedsVerification", "keys", undefined, 1],
  ["SentBeforeJoining", "keys", "leave", 1],
  ["WithheldForUnverified", "unverified", "join", AFTER_SIGN_IN],
  ["WithheldBySender", "withheld", "join", AFTER_SIGN_IN],
  ["InsecureDevice", "forged", "join", AFTER_SIGN_IN],
  ["SenderIdentityReset", "identity", "join", AFTER_SIGN_IN],
])("a message that can't be read says why: %s", async (reason, locked, membership, time) => {
  const unsigned = membership === undefined ? {} : { membership };
  const event = said("", { type: "m.room.encrypted", origin_server_ts: time, unsigned });
  room.take({ event, clear: { locked } });
  const rows = await (await room.open()).reach((found) => found.length > 0);
  expect(rows.at(-1)).toMatchObject({ kind: "UnableToDecrypt", undecryptable: reason });
});

test("an answer to an alert is taken without a network too", async () => {
  const asked = said("coming?");
  room.take({ event: asked });
  await room.replyToAlert(room.roomId, asked.event_id, "on my way");
  const rows = await (await room.open()).reach((found) => found.length > 0);
  expect(rows.at(-1)).toMatchObject({ body: "on my way", replyEventId: asked.event_id, sendState: "Sending" });
});
