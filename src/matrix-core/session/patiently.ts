import { setTimeout as sleep } from "node:timers/promises";
import { HomeserverError } from "./homeserver-error.ts";

const MOST_TRIES = 4;

/** Waits as long as the homeserver asks before it is asked again, a few times. */
export async function patiently<Answer>(request: () => Promise<Answer>): Promise<Answer> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await request();
    } catch (error) {
      const wait = error instanceof HomeserverError && error.kind === "RateLimited" ? (error.retryAfterMs ?? 1000) : 0;
      if (wait === 0 || wait > 10_000 || attempt === MOST_TRIES) throw error;
      await sleep(wait);
    }
  }
}
