import type { MatrixEvent } from "../matrix-core/matrix-event.ts";
import { changesOf, roomChange } from "../matrix-core/session/changes.ts";
import type { IncomingEvent } from "../matrix-core/storage/event-store.ts";
import { takeOwnStep } from "../matrix-core/sync/own-step.ts";
import { TestAccount } from "./homeserver.ts";
import { openMessages } from "./open-messages.ts";
import { answer } from "./plain-session.ts";

const READER = "@kim:test";
const ADA = "@ada:test";

/**
 * A joined room whose messages come from the test alone; no homeserver ever answers. In the folder of an earlier one it
 * goes on where that ended.
 */
export function offlineRoom(roomId = "!room:test", folder?: string) {
  const session = openMessages(
    new TestAccount("http://127.0.0.1:9", "", { user_id: READER, access_token: "none", device_id: "DEVICE" }),
    folder,
  );
  const { context } = session;
  answer(context, {});
  const room = context.rooms.ensure(roomId);
  context.database.run("UPDATE room SET membership = 'join' WHERE number = ?", room);
  const join = (place: number, user: string, displayname?: string): void => {
    const content = { membership: "join", ...(displayname === undefined ? {} : { displayname }) };
    const event = { type: "m.room.member", event_id: `$${user}`, sender: user, state_key: user, origin_server_ts: 0 };
    context.rooms.setState(place, { ...event, content });
  };
  for (const user of [READER, ADA]) join(room, user);
  const take = (incoming: readonly IncomingEvent[], gap: boolean, missed = false): void => {
    takeOwnStep(context, () => {
      context.events.appendLive(room, incoming, gap ? { before: "before", since: "since" } : undefined);
      const events = incoming.map(({ event }) => ({ event, live: true }));
      return { ...changesOf(roomChange({ room, roomId, events, gap })), missed };
    });
  };
  return {
    ...session,
    roomId,
    room,
    /** Gives the reader a conversation with somebody. */
    befriend(userId: string, name?: string): void {
      const conversation = context.rooms.ensure(`!${userId}`);
      context.database.run("UPDATE room SET membership = 'join' WHERE number = ?", conversation);
      join(conversation, userId, name);
      context.rooms.setAccountData(0, "m.direct", { [userId]: [`!${userId}`] });
    },
    /** The room as an open timeline. */
    open: (aroundEventId?: string) => session.follow(roomId, aroundEventId),
    /** New events, as a sync would bring them. */
    take: (...incoming: readonly IncomingEvent[]): void => take(incoming, false),
    /** New events, as a sync would bring them after a time in which the reader was away. */
    takeMissed: (...incoming: readonly IncomingEvent[]): void => take(incoming, false, true),
    /** New events after a gap: what was said before them is to be had from the homeserver, from "since" on. */
    takeBehindGap: (...incoming: readonly IncomingEvent[]): void => take(incoming, true, true),
  };
}

let messages = 0;

/** A message of Ada's. */
export function said(body: string, more: Partial<MatrixEvent> = {}): MatrixEvent {
  messages += 1;
  return {
    event_id: `$${messages}`,
    type: "m.room.message",
    sender: ADA,
    origin_server_ts: 1_700_000_000_000 + messages * 1000,
    ...more,
    content: { msgtype: "m.text", body, ...more.content },
  };
}
