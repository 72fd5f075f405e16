import type { RoomFile } from "../../shared/core-port/reading.ts";
import type { EventStore } from "../storage/event-store.ts";
import { isRedacted } from "./event-kinds.ts";
import { mediaOf } from "./media-info.ts";
import { messageLineOf } from "./message-content.ts";
import type { RoomView } from "./room-view.ts";

/** The file that one of the room's events shares, if any. */
export function fileIn(eventId: string, view: RoomView, events: EventStore): RoomFile | undefined {
  const stored = events.byId(eventId);
  if (stored?.room !== view.room || isRedacted(stored) || stored.locked || stored.relation?.type === "m.replace")
    return undefined;
  const media = mediaOf(stored.event.type, stored.event.content);
  return media && { eventId, message: messageLineOf(stored, view, events), media };
}
