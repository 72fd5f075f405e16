import { openErrands } from "../rooms/errands.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";

/** Deletes an event for everybody. Where the homeserver asks to wait, or the app ends meanwhile, it is deleted then. */
export type DeleteEvent = (roomId: string, eventId: string) => Promise<void>;

interface Deletion {
  readonly roomId: string;
  readonly eventId: string;
}

export function openDeleting(context: SessionContext): DeleteEvent {
  const { rooms, events, userId } = context;
  const errands = openErrands(context, "redactions", async ({ roomId, eventId }: Deletion, errand) => {
    // Whoever was told of a failure decides.
    if (errand.isLeft) return;
    const { event_id } = await errand.homeserver.redact(roomId, eventId, errand.id);
    takeOwnStep(context, () => {
      const room = rooms.ensure(roomId);
      const redaction = {
        event_id,
        type: "m.room.redaction",
        sender: userId,
        origin_server_ts: Date.now(),
        content: {},
      };
      events.redact(room, { ...redaction, redacts: eventId });
      return changesOf(roomChange({ room, roomId, changedEvents: [eventId] }));
    });
  });
  return (roomId, eventId) => errands.run({ roomId, eventId });
}
