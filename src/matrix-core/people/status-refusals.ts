import type { StatusRefusal } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import type { Follower } from "../interface.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const REFUSAL = "people/status-refusal";

/** What the homeserver refused of the reader's status. It waits on the disk until somebody hears of it, once. */
export function keepStatusRefusals(own: Database) {
  const listeners = new Listeners<[StatusRefusal]>();
  const tell = (): void => {
    const refusal = keptValue<StatusRefusal>(own, REFUSAL);
    if (!refusal || listeners.isEmpty) return;
    keepValue(own, REFUSAL, undefined);
    listeners.tell(refusal);
  };
  return {
    add(refusal: StatusRefusal): void {
      keepValue(own, REFUSAL, refusal);
      tell();
    },
    follow(onRefusal: (refusal: StatusRefusal) => void): Follower {
      const close = listeners.add(onRefusal);
      tell();
      return { close };
    },
  };
}
