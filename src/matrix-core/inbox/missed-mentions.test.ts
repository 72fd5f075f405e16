/*
 * Checks which rooms are noted as having a gap after a sync, and that such a gap is read back to
 * its end. Each test prepares an encrypted room with a read receipt, replaces the homeserver's
 * `messages` with a stub, starts `findMissedMentions`, and only then takes an event behind a gap.
 * The kept "inbox/missed" record shows the progress: a room's entry appears with the sync and goes
 * once its gap is read.
 */
import { expect, onTestFinished, test } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { until } from "../../testing/plain-session.ts";
import type { Content } from "../matrix-event.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
import { EventSource } from "../timeline/event-source.ts";
import { findMissedMentions } from "./missed-mentions.ts";

const ROOM = "!room:test";
const [SILENT, LOUD] = [{ actions: [] }, { actions: ["notify"] }];
const ofType = (pattern: string) => ({ conditions: [{ kind: "event_match", key: "type", pattern }] });
const ALL = { underride: [{ ...LOUD, ...ofType("m.room.encrypted") }] };

// A count above 0 settles it. At 0 the rules decide: under ALL an encrypted message would have
// been counted, so nothing waits. With a silent room rule or no rule at all, 0 tells nothing, and
// the room is read unless it is muted.
test.each<[what: string, counted: number, rules: Content, isRead: boolean]>([
  ["the homeserver counts messages in", 3, ALL, true],
  ["the homeserver counts none in", 0, ALL, false],
  ["the reader wants to hear of mentions alone in", 0, { ...ALL, room: [{ rule_id: ROOM, ...SILENT }] }, true],
  ["the reader has muted", 0, { ...ALL, override: [{ rule_id: ROOM, ...SILENT, conditions: [] }] }, false],
  ["the reader hears of, as of all, when they are mentioned", 0, { underride: [] }, true],
])("after signing in, an encrypted room that %s is read for mentions: %s unread", async (_, counted, rules, isRead) => {
  const { context, room, roomId, takeBehindGap, close } = offlineRoom(ROOM);
  onTestFinished(close);
  takeOwnAccountData(context, "m.push_rules", { global: rules });
  const encryption = { type: "m.room.encryption", state_key: "", content: { algorithm: "m.megolm.v1.aes-sha2" } };
  context.rooms.setState(room, said("", encryption));
  context.database.run("UPDATE room SET notification_count = ? WHERE number = ?", counted, room);
  // With no event stored from before the gap, this receipt's time is what the gap is measured
  // from.
  context.rooms.setReceipt(room, context.userId, { type: "m.read", thread: "main", eventId: "$read", time: 1 });
  const asked: string[] = [];
  const messages = async (id: string) => {
    asked.push(id);
    return { chunk: [], state: [] };
  };
  Object.assign(context.homeserver.background, { messages });
  onTestFinished(findMissedMentions(context, new EventSource(context)));
  takeBehindGap({ event: said("the last") });
  const noted = () => context.rooms.kept<object>("inbox/missed") ?? {};
  // Checked without waiting, since the gap is noted in the same step as the sync, before any
  // answer can have removed it.
  expect(Object.keys(noted())).toEqual(isRead ? [roomId] : []);
  await until(noted, (left) => Object.keys(left).length === 0);
  expect(asked).toEqual(isRead ? [roomId] : []);
});

test("a mention is found however many messages came after it in a gap", async () => {
  const { context, room, roomId, takeBehindGap, close } = offlineRoom(ROOM);
  onTestFinished(close);
  const encryption = { type: "m.room.encryption", state_key: "", content: { algorithm: "m.megolm.v1.aes-sha2" } };
  context.rooms.setState(room, said("", encryption));
  context.database.run("UPDATE room SET notification_count = 1200 WHERE number = ?", room);
  context.rooms.setReceipt(room, context.userId, { type: "m.read", thread: "main", eventId: "$read", time: 1 });
  const changed: string[] = [];
  context.changes.follow(({ rooms }) => void changed.push(...(rooms.get(roomId)?.changedEvents ?? [])));
  // More than MOST_PARTS, so if each page were a part of its own, reading would stop after the
  // tenth and never reach `$page12`.
  const pages = 12;
  const messages = async (_: string, { from }: { readonly from?: string }) => {
    // The gap's own token is no number and so stands for page 1. Its answer ends with "2", and so
    // on up to "12", which gives no `end`.
    const page = Number(from) || 1;
    const chunk = [said("", { event_id: `$page${page}` })];
    return { chunk, state: [], ...(page < pages ? { end: `${page + 1}` } : {}) };
  };
  Object.assign(context.homeserver.background, { messages });
  onTestFinished(findMissedMentions(context, new EventSource(context)));
  takeBehindGap({ event: said("the last") });
  await until(
    () => changed,
    (ids) => ids.includes(`$page${pages}`),
  );
  // The changed events are told before the gap's entry is dropped, so the last page alone doesn't
  // show that the work is done.
  await until(
    () => context.rooms.kept<object>("inbox/missed") ?? {},
    (left) => Object.keys(left).length === 0,
  );
});
