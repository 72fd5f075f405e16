import { ValueStore } from "./value-store.ts";

/** Counts what has happened on this page, such as saves of one kind: views that show what it may change read it again. */
export class CountStore extends ValueStore<number> {
  constructor() {
    super(0);
  }

  readonly increase = (): void => this.set(this.snapshot() + 1);
}
