import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { ValueStore } from "./value-store.ts";

/** What is under way with rooms, by its words; also what was begun in a view that is gone by now. */
export class RoomWork extends ValueStore<ReadonlyMap<RoomId, string>> {
  constructor() {
    super(new Map());
  }

  async during(roomId: RoomId, words: string, work: () => Promise<void>): Promise<void> {
    this.set(new Map(this.snapshot()).set(roomId, words));
    try {
      await work();
    } finally {
      const others = new Map(this.snapshot());
      others.delete(roomId);
      this.set(others);
    }
  }
}
