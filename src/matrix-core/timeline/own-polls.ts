import { Logger } from "../../shared/log.ts";
import { atTime } from "../at-time.ts";
import { isRedacted, POLL_END } from "../events/event-kinds.ts";
import { endsAtOf } from "../events/poll-content.ts";
import type { Outbox } from "../sending/outbox.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const log = new Logger("matrix-core/timeline/own-polls");

const RUNNING = "timeline/own-polls";
const AGAIN_MS = 60_000;

interface RunningPoll {
  readonly roomId: string;
  readonly transactionId: string;
  /** Where it goes out at once; else its time is longer. */
  readonly endsAt: number;
}

/**
 * Matrix polls run until their maker ends them. So whoever starts a poll with a time has to end it then, or as soon as
 * they are back.
 */
export function keepOwnPolls(
  { own, rooms, events, synced, closing, userId }: SessionContext,
  outbox: Outbox,
  end: (roomId: string, poll: StoredEvent) => Promise<void>,
) {
  /** What ends the wait for each poll. */
  const waits = new Map<string, () => void>();
  const running = (): readonly RunningPoll[] => keptValue(own, RUNNING) ?? [];

  const forget = (transactionId: string): void => {
    waits.delete(transactionId);
    keepValue(
      own,
      RUNNING,
      running().filter((poll) => poll.transactionId !== transactionId),
    );
  };

  const pollOf = ({ roomId, transactionId }: RunningPoll): StoredEvent | undefined => {
    const eventId = events.sentAs(rooms.numberOf(roomId) ?? 0, transactionId);
    return eventId === undefined ? undefined : events.byId(eventId);
  };

  const finish = async (poll: RunningPoll): Promise<void> => {
    await synced;
    if (closing.aborted) return;
    const stored = pollOf(poll);
    const endsAt = stored && endsAtOf(stored.event, stored.event.content);
    if (endsAt !== undefined && endsAt > Date.now()) return plan(poll, endsAt);
    try {
      if (stored) {
        const hasEnded = events
          .related(stored.event.event_id, "m.reference")
          .some(({ event }) => POLL_END.includes(event.type) && event.sender === userId);
        if (!hasEnded && !isRedacted(stored)) await end(poll.roomId, stored);
      } else if (outbox.get(poll.transactionId)) return plan(poll, Date.now() + AGAIN_MS);
      forget(poll.transactionId);
    } catch (error) {
      log.debug("a poll could not be ended", { roomId: poll.roomId, error });
      if (closing.aborted) return;
      // Whoever has left the room since would be refused every minute from then on.
      if (error instanceof HomeserverError && error.kind === "Forbidden") forget(poll.transactionId);
      else plan(poll, Date.now() + AGAIN_MS);
    }
  };

  const plan = (poll: RunningPoll, time = poll.endsAt): void => {
    waits.set(
      poll.transactionId,
      atTime(time, () => void finish(poll)),
    );
  };
  for (const poll of running()) plan(poll);

  return {
    /** Ends the poll for everybody when its time is over. */
    started(roomId: string, transactionId: string, endsAt: number): void {
      const poll = { roomId, transactionId, endsAt };
      keepValue(own, RUNNING, [...running(), poll]);
      plan(poll);
    },
    close(): void {
      for (const endWait of waits.values()) endWait();
    },
  };
}

export type OwnPolls = ReturnType<typeof keepOwnPolls>;
