import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { RowMarkStore } from "../row/row-marks.ts";

/** This long after its last scroll event the list counts as at rest. */
const REST_MS = 100;

/**
 * Marks the row that the pointer rests on. Rows that pass under it while the list scrolls are none: their toolbars
 * would flicker, and cost the frames that the scrolling needs.
 */
export class PointedRow {
  readonly #marks: RowMarkStore;
  #under: ItemId | undefined;
  #rest: ReturnType<typeof setTimeout> | undefined;
  #frame = 0;

  constructor(marks: RowMarkStore) {
    this.#marks = marks;
  }

  readonly entered = (itemId: ItemId): void => {
    this.#under = itemId;
    if (this.#rest === undefined) this.#marks.move("pointed", itemId);
  };

  readonly left = (itemId: ItemId): void => {
    if (this.#under !== itemId) return;
    this.#under = undefined;
    if (this.#rest === undefined) this.#marks.move("pointed", undefined);
  };

  readonly scrolled = (): void => {
    clearTimeout(this.#rest);
    cancelAnimationFrame(this.#frame);
    this.#rest = setTimeout(() => {
      // Where frames are late, the next one may bring another scroll event.
      this.#frame = requestAnimationFrame(() => {
        this.#rest = undefined;
        this.#marks.move("pointed", this.#under);
      });
    }, REST_MS);
  };
}
