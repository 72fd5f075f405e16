/*
 * Looks an event up by its id and gives its media with the message line, or undefined where the
 * event shares no file that can be shown.
 */
import type { RoomFile } from "../../shared/core-port/reading.ts";
import { isRedacted } from "../events/event-kinds.ts";
import { mediaOf } from "../events/media-info.ts";
import { messageLineOf } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import type { EventStore } from "../storage/event-store.ts";

/** The file that one of the room's events shares, if any. */
export function fileIn(eventId: string, view: RoomView, events: EventStore): RoomFile | undefined {
  const stored = events.byId(eventId);
  // An unknown event has no room, so it fails the first comparison and the later checks can rely
  // on `stored`.
  if (stored?.room !== view.room || isRedacted(stored) || stored.locked || stored.relation?.type === "m.replace")
    return undefined;
  const media = mediaOf(stored.event.type, stored.event.content);
  return media && { eventId, message: messageLineOf(stored, view, events), media };
}
