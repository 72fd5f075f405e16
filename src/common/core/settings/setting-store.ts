import { Logger } from "../../../shared/log.ts";
import type { ReadableStore } from "../readable-store.ts";
import { ValueStore } from "../value-store.ts";

const logger = new Logger("common/core/settings/setting-store");

/** A choice of the reader's that the core has not answered yet. */
interface Choice<Value> {
  /** What to write: the choice, on top of what the core holds by then. */
  valueToWrite(): Value;
  /** What the core held before, where the page knows it. */
  valueBefore(): { readonly value: Value } | undefined;
  /** The core holds the value now. */
  taken(value: Value): void;
  /** The core has refused the choice or gone back behind it. */
  dropped(): void;
}

/** Puts a choice onto the value that lies under it; `shown` is what the reader saw when choosing. */
export type Merge<Value> = (chosen: Value, shown: Value | undefined, under: Value | undefined) => Value;

/**
 * One setting of the reader's. It is optimistic: it shows the latest choice at once, over the value that the core is
 * known to hold, so that a refused choice goes back to that value and never touches a newer choice. The value is read
 * from the core when somebody first wants it.
 */
export class SettingStore<Value> implements ReadableStore<Value | undefined> {
  readonly #name: string;
  readonly #read: () => Promise<Value>;
  readonly #merge: Merge<Value>;
  readonly #store: ValueStore<Value | undefined>;
  #held: { readonly value: Value } | undefined;
  #choices: readonly { readonly over: (under: Value | undefined) => Value }[] = [];
  #isReading = false;
  #hasReaders = false;
  readonly subscribe: ReadableStore<Value | undefined>["subscribe"];
  readonly snapshot: ReadableStore<Value | undefined>["snapshot"];

  /** `name` is the setting's name in the log. Without `merge` a choice replaces the whole value. */
  constructor(name: string, read: () => Promise<Value>, merge: Merge<Value> = (chosen) => chosen) {
    this.#name = name;
    this.#read = read;
    this.#merge = merge;
    this.#store = new ValueStore<Value | undefined>(undefined, () => {
      this.#hasReaders = true;
      this.#show();
      return () => {
        this.#hasReaders = false;
      };
    });
    this.subscribe = this.#store.subscribe;
    this.snapshot = this.#store.snapshot;
  }

  /** Shows the reader's choice at once. The caller writes it, and tells how that went. */
  choose(value: Value): Choice<Value> {
    const shown = this.snapshot();
    // Remembered, so that the same value stays the same object for its readers.
    let merged: { readonly under: Value | undefined; readonly value: Value } | undefined;
    const choice = {
      over: (under: Value | undefined): Value => {
        if (!merged || merged.under !== under) merged = { under, value: this.#merge(value, shown, under) };
        return merged.value;
      },
    };
    this.#choices = [...this.#choices, choice];
    this.#store.set(value);
    const settle = (): void => {
      this.#choices = this.#choices.filter((other) => other !== choice);
      this.#show();
    };
    return {
      valueToWrite: () => choice.over(this.#held?.value),
      valueBefore: () => this.#held,
      taken: (taken) => {
        this.#held = { value: taken };
        settle();
      },
      dropped: settle,
    };
  }

  /** Takes a value that the core is known to hold. */
  hold(value: Value): void {
    this.#held = { value };
    this.#show();
  }

  #show(): void {
    if (this.#choices.length === 0 && !this.#held) {
      this.#store.set(undefined);
      if (this.#hasReaders) void this.#readOnce();
      return;
    }
    this.#store.set(this.#choices.reduce<Value | undefined>((under, { over }) => over(under), this.#held?.value));
  }

  async #readOnce(): Promise<void> {
    if (this.#isReading) return;
    this.#isReading = true;
    try {
      const value = await this.#read();
      // What the core has taken meanwhile is newer than this answer.
      if (!this.#held) this.hold(value);
    } catch (error) {
      logger.warn("a setting could not be read", { setting: this.#name, error });
    } finally {
      this.#isReading = false;
    }
  }
}
