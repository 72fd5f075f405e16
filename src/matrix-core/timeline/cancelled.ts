import { pause } from "../pause.ts";
import type { Outbox } from "../sending/outbox.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Changing } from "./changing.ts";

/** How long the homeserver may yet be taking what it was sent last. */
const LATE_LIMIT_MS = 30_000;

interface Cancelled {
  readonly roomId: string;
  readonly transactionId: string;
}

/**
 * Gives what cancels a message that waits. The homeserver may have taken it, and only its answer was lost: then everybody
 * reads it, so it is deleted as soon as that is known.
 */
export function cancelling(
  context: SessionContext,
  outbox: Outbox,
  changing: Pick<Changing, "delete">,
): (message: Cancelled) => void {
  const { rooms, events, changes } = context;
  const work = async (message: Cancelled, errand: Errand): Promise<void> => {
    const { roomId, transactionId } = message;
    const known = (): string | undefined => events.sentAs(rooms.numberOf(roomId) ?? 0, transactionId);
    const told = async (): Promise<string | undefined> => {
      const come = new AbortController();
      const unfollow = changes.follow(() => {
        if (known() !== undefined) come.abort();
      });
      await pause(LATE_LIMIT_MS, AbortSignal.any([errand.end, come.signal]));
      unfollow();
      return known();
    };
    const eventId = known() ?? (await outbox.arrivedAs(message)) ?? (await told());
    if (eventId !== undefined) await changing.delete({ roomId, eventId });
  };
  const errands = openErrands(context, "cancelled", { work });
  return (message) => {
    if (outbox.cancel(message.transactionId)) void errands.runInBackground(message);
  };
}
