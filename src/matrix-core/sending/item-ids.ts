import type { EventId, ItemId } from "../../shared/core-port/identifiers.ts";
import type { StoredEvent } from "../storage/event-store.ts";

const SENT_HERE = "sent ";

/**
 * The ids of the rows. A message that this device sends is named by its transaction, which it has before the homeserver
 * gives it an event id, and keeps that name. So the row stays the same one, and an id that the page took up earlier still
 * leads to its message when the row has long left the open timeline.
 */
export class ItemIds {
  readonly #transactions = new Map<EventId, string>();
  readonly #events = new Map<string, EventId>();

  /** The row of a message on its way out. */
  ofTransaction(transactionId: string): ItemId {
    return SENT_HERE + transactionId;
  }

  transactionOf(itemId: ItemId): string | undefined {
    return itemId.startsWith(SENT_HERE) ? itemId.slice(SENT_HERE.length) : undefined;
  }

  /** The homeserver took a message in. */
  sent(transactionId: string, eventId: EventId): void {
    this.#transactions.set(eventId, transactionId);
    this.#events.set(transactionId, eventId);
  }

  of({ event, transactionId }: Pick<StoredEvent, "event" | "transactionId">): ItemId {
    const known = this.#transactions.get(event.event_id);
    if (known !== undefined) return this.ofTransaction(known);
    if (transactionId === undefined) return event.event_id;
    if (event.event_id === "") return this.ofTransaction(transactionId);
    this.sent(transactionId, event.event_id);
    return this.ofTransaction(transactionId);
  }

  /** The event of a row; none while it has not been sent. */
  eventOf(itemId: ItemId): EventId | undefined {
    const transaction = this.transactionOf(itemId);
    if (transaction !== undefined) return this.#events.get(transaction);
    const text: string = itemId;
    return text.startsWith("$") ? text : undefined;
  }
}
