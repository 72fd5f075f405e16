import { useState } from "react";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { EMPTY_FIELD, type SearchFieldValue } from "./field-value.ts";

/** The search field's value for all who change it. Only who reads it is drawn anew with each letter. */
export class SearchFieldState implements ReadableStore<SearchFieldValue> {
  readonly #value = new ValueStore(EMPTY_FIELD);
  #changes = 0;
  readonly subscribe = this.#value.subscribe;
  readonly snapshot = this.#value.snapshot;

  readonly set = (next: SearchFieldValue): void => {
    this.#changes += 1;
    this.#value.set(next);
  };

  readonly empty = (): void => this.set(EMPTY_FIELD);

  /** The count of changes so far, also of those that changed nothing. */
  revision(): number {
    return this.#changes;
  }

  /** Sets the value unless the field changed after that revision; gives whether it did. */
  settle(revision: number, next: SearchFieldValue): boolean {
    if (revision !== this.#changes) return false;
    this.set(next);
    return true;
  }
}

/** Holds what stands in the header's search field. */
export const useSearchFieldState = (): SearchFieldState => useState(() => new SearchFieldState())[0];
