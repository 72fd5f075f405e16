import { Listeners } from "../../shared/listeners.ts";
import type { Content } from "../matrix-event.ts";
import type { StoredEvent } from "../storage/event-store.ts";

/**
 * Something that the reader does to a message, and the homeserver has not taken yet. Reactions go by the id of the message's
 * row, as there may be no event yet.
 */
export type Doing =
  | { readonly kind: "Edit"; readonly content: Content }
  /** Whether the reader's reaction is to be there then. */
  | { readonly kind: "Reaction"; readonly key: string; readonly isAdded: boolean }
  | { readonly kind: "Deletion" }
  /** A vote in a poll, or its end. */
  | { readonly kind: "Response"; readonly response: StoredEvent };

export type DoingOf<Kind extends Doing["kind"]> = Extract<Doing, { readonly kind: Kind }>;

/**
 * Optimistic updates: what the reader does to messages, by their ids. It shows at once, in every timeline that
 * has them, also in one that is opened meanwhile. When the homeserver refuses it, it is gone again.
 */
export class UnderWay {
  readonly #doings = new Map<string, readonly Doing[]>();
  readonly #listeners = new Listeners<[string]>();

  /** What of a kind is being done, in the order in which it was begun. */
  of<Kind extends Doing["kind"]>(id: string, kind: Kind): readonly DoingOf<Kind>[] {
    const isOfKind = (doing: Doing): doing is DoingOf<Kind> => doing.kind === kind;
    return this.#doings.get(id)?.filter(isOfKind) ?? [];
  }

  /** Shows something until the function is called that this gives, which hears whether the homeserver has taken it. */
  show(id: string, doing: Doing): (isDone: boolean) => void {
    this.#change(id, (doings) => [...doings, doing]);
    return (isDone) => {
      // A message that was just sent may be brought by the sync only after its deletion, which nobody takes back.
      if (isDone && doing.kind === "Deletion") return;
      this.#change(id, (doings) => doings.filter((other) => other !== doing));
    };
  }

  /** Hears of every message to which something is being done, or no longer. */
  follow(listener: (id: string) => void): () => void {
    return this.#listeners.add(listener);
  }

  #change(id: string, change: (doings: readonly Doing[]) => readonly Doing[]): void {
    const doings = change(this.#doings.get(id) ?? []);
    if (doings.length === 0) this.#doings.delete(id);
    else this.#doings.set(id, doings);
    this.#listeners.tell(id);
  }
}
