/**
 * Keeps handlers and listeners for named events and calls them synchronously. `fire` builds one
 * event, gives it first to the "on" property of that name and then to the added listeners in the
 * order they came, and returns whether one of them prevented the default, so the caller decides
 * what follows. There is no parent to bubble to, so stopping propagation does nothing.
 */
interface Happening {
  readonly type: string;
  readonly target: EventSource;
  readonly currentTarget: EventSource;
  readonly defaultPrevented: boolean;
  preventDefault(): void;
  stopPropagation(): void;
  readonly oldVersion?: number;
  readonly newVersion?: number | null;
}

type Listener = ((event: Happening) => void) | { handleEvent(event: Happening): void };

/** What the standard calls an event target, with the handler properties ("onsuccess") that its classes declare. */
export class EventSource {
  #listeners: { readonly type: string; readonly listener: Listener; readonly once: boolean }[] = [];

  addEventListener(type: string, listener: Listener, options?: { once?: boolean }): void {
    this.#listeners.push({ type, listener, once: options?.once === true });
  }

  removeEventListener(type: string, listener: Listener): void {
    this.#listeners = this.#listeners.filter((entry) => entry.type !== type || entry.listener !== listener);
  }

  /** Calls the handler and the listeners; gives whether one of them prevented the default. */
  fire(type: string, details: Partial<Happening> = {}): boolean {
    let prevented = false;
    const event: Happening = {
      type,
      target: this,
      currentTarget: this,
      // A getter over the shared variable, so that a later listener sees what an earlier one
      // prevented; a plain property would stay false.
      get defaultPrevented() {
        return prevented;
      },
      preventDefault() {
        prevented = true;
      },
      stopPropagation() {},
      ...details,
    };
    const handler: unknown = Reflect.get(this, `on${type}`);
    if (typeof handler === "function") handler.call(this, event);
    // The filtered copy lets listeners add or remove entries during the loop: one added now waits
    // for the next event, one removed now is still called.
    for (const entry of this.#listeners.filter((entry) => entry.type === type)) {
      if (entry.once) this.removeEventListener(type, entry.listener);
      if (typeof entry.listener === "function") entry.listener.call(this, event);
      else entry.listener.handleEvent(event);
    }
    return prevented;
  }
}

export type Handler = ((event: Happening) => void) | null;
