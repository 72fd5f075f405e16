import { useCallback, useSyncExternalStore } from "react";
import type { Listener, Remover } from "../../../common/core/readable-store.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";

/** What one row at a time has. */
interface RowMarks {
  /** The pointer rests on it. */
  readonly pointed: boolean;
  /** The keyboard holds it. */
  readonly focused: boolean;
  /** Its menu or reaction picker is open. */
  readonly cardOpen: boolean;
}

const NO_MARKS: RowMarks = { pointed: false, focused: false, cardOpen: false };

/** The marks of a list's rows. A row hears only of its own, however many others there are. */
export class RowMarkStore {
  readonly #marked = new Map<keyof RowMarks, ItemId>();
  readonly #marks = new Map<ItemId, RowMarks>();
  readonly #listeners = new Map<ItemId, Listener>();

  /** Each row has one listener. */
  subscribe(itemId: ItemId, listener: Listener): Remover {
    this.#listeners.set(itemId, listener);
    return () => {
      if (this.#listeners.get(itemId) === listener) this.#listeners.delete(itemId);
    };
  }

  marksOf(itemId: ItemId): RowMarks {
    return this.#marks.get(itemId) ?? NO_MARKS;
  }

  /** The row that has a mark. */
  rowWith(mark: keyof RowMarks): ItemId | undefined {
    return this.#marked.get(mark);
  }

  /** Takes a mark from the row that has it, and gives it to another one or to none. */
  move(mark: keyof RowMarks, itemId: ItemId | undefined): void {
    const before = this.#marked.get(mark);
    if (before === itemId) return;
    if (before !== undefined) {
      this.#marked.delete(mark);
      this.#change(before, { [mark]: false });
    }
    if (itemId !== undefined) {
      this.#marked.set(mark, itemId);
      this.#change(itemId, { [mark]: true });
    }
  }

  #change(itemId: ItemId, change: Partial<RowMarks>): void {
    const marks = { ...this.marksOf(itemId), ...change };
    if (Object.values(marks).some(Boolean)) this.#marks.set(itemId, marks);
    else this.#marks.delete(itemId);
    this.#listeners.get(itemId)?.();
  }
}

export function useRowMarks(store: RowMarkStore, itemId: ItemId): RowMarks {
  const subscribe = useCallback((listener: Listener) => store.subscribe(itemId, listener), [store, itemId]);
  return useSyncExternalStore(subscribe, () => store.marksOf(itemId));
}
