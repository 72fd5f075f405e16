import type { Alert } from "../../shared/core-host-messages.ts";
import { present } from "../../shared/core-port/present.ts";
import type { NotedEvent } from "../attention/noting.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { hasReceipt } from "../attention/unread.ts";
import { messageLineOf } from "../events/message-content.ts";
import { viewRoom } from "../events/room-view.ts";
import { number, text } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { SessionContext } from "../session/session-context.ts";

/** After a long sleep old news are no reason to disturb anybody. */
const NEWS_MS = 15 * 60_000;
const BODY_LENGTH = 300;

export interface AlertRules {
  readonly isIgnored: (userId: string) => boolean;
  /** The reader asked not to be disturbed. */
  readonly isQuiet: () => boolean;
}

/** Tells what the reader's push rules want to be told, of each room the newest mention of a step, or else its newest message. */
export function followAlerts(
  context: SessionContext,
  book: RoomBook,
  attention: RoomAttention,
  { isIgnored, isQuiet }: AlertRules,
  onAlert: (alert: Alert) => void,
): () => void {
  const { database, userId } = context;
  const isMention = ({ messageId }: NotedEvent): boolean =>
    database.get("SELECT 1 FROM mention WHERE event_id = ?", messageId) !== undefined;
  const unfollow = attention.follow((noted) => {
    if (isQuiet()) return;
    const news = new Map<string, NotedEvent>();
    for (const one of noted) {
      const { event, roomId } = one;
      // The homeserver tells the age of what it sends. This machine's clock may be wrong by hours.
      const ageMs = number(event.unsigned?.age) ?? Date.now() - event.origin_server_ts;
      if (ageMs >= NEWS_MS || isIgnored(event.sender) || event.state_key !== undefined) continue;
      // Read on another device while this one slept.
      if (hasReceipt(database, userId, event.event_id)) continue;
      const earlier = news.get(roomId);
      // What others say right after it must not hide that somebody calls the reader.
      if (!earlier || isMention(one) || !isMention(earlier)) news.set(roomId, one);
    }
    for (const one of news.values()) {
      const alert = alertOf(context, book, one);
      if (alert) onAlert(isMention(one) ? { ...alert, isMention: true } : alert);
    }
  });
  // What an account that is filled for the first time brings is no news, and not every homeserver tells of what time it is.
  let isFirstFill = false;
  const underive = context.changes.derive(({ initial }) => {
    isFirstFill = initial;
  });
  const unfollowRooms = book.follow((changes) => {
    if (isFirstFill || isQuiet()) return;
    for (const { before, after } of changes) {
      if (after?.membership !== "invite" || before || Date.now() - after.since > NEWS_MS) continue;
      const { roomId, inviter, displayName, isDm, isGroupDm } = after.summary;
      if (inviter === undefined) continue;
      const body = isGroupDm
        ? "Wants to talk with you and others"
        : isDm
          ? "Wants to talk with you"
          : // A room without a name goes by that of the person who invites to it.
            `Invited you to ${displayName === inviter ? "a room" : displayName}`;
      onAlert({ senderName: inviter, body, roomId });
    }
  });
  return () => {
    unfollow();
    underive();
    unfollowRooms();
  };
}

function alertOf(context: SessionContext, book: RoomBook, { roomId, messageId }: NotedEvent): Alert | undefined {
  const { events, rooms } = context;
  const stored = events.byId(messageId);
  const room = rooms.room(roomId);
  // What was said before the reader was put out of a room leads nowhere.
  if (!stored || room?.membership !== "join") return undefined;
  const view = viewRoom(context, room.number, roomId);
  const { senderName, preview, media, threadRootId } = messageLineOf(stored, view, events);
  const body = preview === "" ? (media?.filename ?? text(stored.event.content.body) ?? "") : preview;
  return present({
    senderName,
    body: stored.locked ? "Sent an encrypted message" : body.slice(0, BODY_LENGTH),
    roomId,
    eventId: messageId,
    threadRootId,
    spaceId: book.placeOf(roomId)?.spaceId,
  });
}
