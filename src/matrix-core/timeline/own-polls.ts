import { Logger } from "../../shared/log.ts";
import type { Outbox } from "../composer/outbox.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { isRedacted, POLL_END } from "./event-kinds.ts";

const log = new Logger("matrix-core/timeline/own-polls");

const RUNNING = "timeline/own-polls";
/** Timers can't run longer than some 24 days; polls run a week at most. */
const LONGEST_MS = 2 ** 31 - 1;
const AGAIN_MS = 60_000;

interface RunningPoll {
  readonly roomId: string;
  readonly transactionId: string;
  readonly endsAt: number;
}

export interface OwnPolls {
  /** Ends the poll for everybody when its time is over. */
  started(roomId: string, transactionId: string, endsAt: number): void;
  close(): void;
}

/**
 * Matrix polls run until their maker ends them. So whoever starts a poll with a time has to end it then, or as soon as
 * they are back.
 */
export function keepOwnPolls(
  { own, rooms, events, synced, closing, userId }: SessionContext,
  outbox: Outbox,
  end: (roomId: string, poll: StoredEvent) => Promise<void>,
): OwnPolls {
  const timers = new Map<string, NodeJS.Timeout>();
  const running = (): readonly RunningPoll[] => keptValue(own, RUNNING) ?? [];

  const forget = (transactionId: string): void => {
    timers.delete(transactionId);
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
    try {
      if (stored) {
        const hasEnded = events
          .related(stored.event.event_id, "m.reference")
          .some(({ event }) => POLL_END.includes(event.type) && event.sender === userId);
        if (!hasEnded && !isRedacted(stored)) await end(poll.roomId, stored);
      } else if (outbox.get(poll.transactionId)) return plan(poll, AGAIN_MS);
      forget(poll.transactionId);
    } catch (error) {
      log.debug("a poll could not be ended", { roomId: poll.roomId, error });
      if (closing.aborted) return;
      // Whoever has left the room since would be refused every minute from then on.
      if (error instanceof HomeserverError && error.kind === "Forbidden") forget(poll.transactionId);
      else plan(poll, AGAIN_MS);
    }
  };

  const plan = (poll: RunningPoll, wait = poll.endsAt - Date.now()): void => {
    const timer = setTimeout(() => void finish(poll), Math.min(Math.max(0, wait), LONGEST_MS));
    timers.set(poll.transactionId, timer.unref());
  };
  for (const poll of running()) plan(poll);

  return {
    started(roomId, transactionId, endsAt) {
      const poll = { roomId, transactionId, endsAt };
      keepValue(own, RUNNING, [...running(), poll]);
      plan(poll);
    },
    close() {
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };
}
