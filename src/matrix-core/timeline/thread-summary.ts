import type { ThreadSummary } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { isReplyUnread } from "../attention/unread.ts";
import { isMessage, isRedacted } from "../events/event-kinds.ts";
import { messageLineOf } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { number } from "../matrix-event.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import type { ItemContext } from "./relation-lookup.ts";

/**
 * The thread that hangs on a message, if any does. The homeserver counts the replies when it gives the message; those
 * that came since are in the store, as are all of them once the thread was open.
 */
export function threadOf(
  root: StoredEvent,
  context: ItemContext,
  view: RoomView,
  isIgnored: (userId: string) => boolean,
): ThreadSummary | undefined {
  const { event } = root;
  const known = context.events
    .related(event.event_id, "m.thread")
    .filter((reply) => isMessage(reply) && !isRedacted(reply));
  const shown = known.filter((reply) => !isIgnored(reply.event.sender));
  const counted = event.unsigned?.["m.relations"]?.["m.thread"];
  const since = counted?.latest_event?.origin_server_ts;
  const newer =
    since === undefined ? known.length : known.filter((reply) => reply.event.origin_server_ts > since).length;
  const count = Math.max(known.length, (number(counted?.count) ?? 0) + newer);
  const replyCount = count === known.length ? shown.length : count;
  if (replyCount === 0) return undefined;
  const latest = shown.at(-1);
  return present({
    replyCount,
    hasUnread:
      latest !== undefined &&
      latest.event.sender !== view.userId &&
      isReplyUnread(context, root.room, latest.event.event_id),
    latest: latest && messageLineOf(latest, view, context.events),
  });
}
