import type { StatusRefusal } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import type { Follower } from "../interface.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const REFUSAL = "people/status-refusal";

/** What the homeserver refused of the reader's status. It waits on the disk until somebody hears of it, once. */
export class StatusRefusals {
  readonly #own: Database;
  readonly #listeners = new Listeners<[StatusRefusal]>();

  constructor(own: Database) {
    this.#own = own;
  }

  add(refusal: StatusRefusal): void {
    keepValue(this.#own, REFUSAL, refusal);
    this.#tell();
  }

  follow(onRefusal: (refusal: StatusRefusal) => void): Follower {
    const close = this.#listeners.add(onRefusal);
    this.#tell();
    return { close };
  }

  #tell(): void {
    const refusal = keptValue<StatusRefusal>(this.#own, REFUSAL);
    if (!refusal || this.#listeners.isEmpty) return;
    keepValue(this.#own, REFUSAL, undefined);
    this.#listeners.tell(refusal);
  }
}
