/*
 * Carries out the replies and read marks that the main process passes on. Both methods return at
 * once and run their work in PendingWork, whose `settled` lets a stop wait for it. The outcome
 * goes back under the request's id, as a result or with a rejection, so the main process can match
 * it to what it asked.
 */
import type { FromCoreHost, ToCoreHost } from "../../../shared/core-host-messages.ts";
import { Logger } from "../../../shared/log.ts";
import type { SessionHolder } from "../account/session-holder.ts";
import type { PendingWork } from "../pending-work.ts";
import { rejectionOf } from "../rejection.ts";

const logger = new Logger("composition/core-host/rooms/alert-actions");

/** What the reader does on a desktop notification. */
export class AlertActions {
  readonly #account: SessionHolder;
  readonly #work: PendingWork;
  readonly #toMain: (message: FromCoreHost) => void;

  constructor(account: SessionHolder, work: PendingWork, toMain: (message: FromCoreHost) => void) {
    this.#account = account;
    this.#work = work;
    this.#toMain = toMain;
  }

  reply({ id, roomId, eventId, markdown }: Extract<ToCoreHost, { type: "alertReply" }>): void {
    this.#work.start("the main process's alert reply", async () => {
      try {
        // Inside the try, so that a missing session also ends in an answer to the main process and
        // not just in a log line.
        await this.#account.signedInSession().replyToAlert(roomId, eventId, markdown);
        this.#toMain({ type: "alertReplied", id });
      } catch (error) {
        logger.warn("an alert reply was not queued", { id, roomId, eventId, error });
        this.#toMain({ type: "alertReplied", id, error: rejectionOf(error) });
      }
    });
  }

  markRead({ id, roomId }: Extract<ToCoreHost, { type: "alertRead" }>): void {
    this.#work.start("the main process's alert read", async () => {
      try {
        // The core's own answer is passed on as it is, so false can also arrive without an error.
        const marked = await this.#account.signedInSession().markAlertRead(roomId);
        this.#toMain({ type: "alertMarkedRead", id, marked });
      } catch (error) {
        logger.warn("an alert's room was not marked read", { id, roomId, error });
        this.#toMain({ type: "alertMarkedRead", id, marked: false, error: rejectionOf(error) });
      }
    });
  }
}
