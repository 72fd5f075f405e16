import { pause } from "../pause.ts";
import { LONGEST_ASKED_MS } from "./allowance.ts";
import { HomeserverError, type Refusal } from "./homeserver-error.ts";

const SHORTEST_MS = 500;

/**
 * An exponential backoff: how long to wait before the next try. It is longer after each failure, with some jitter, so
 * that not everybody asks at once, and at least as long as the homeserver asks.
 */
export function waitAfter(error: unknown, failures: number, longestMs = 30_000): number {
  const wait = Math.min(longestMs, SHORTEST_MS * 2 ** (failures - 1)) * (0.75 + Math.random() / 2);
  const asked = error instanceof HomeserverError ? (error.retryAfterMs ?? 0) : 0;
  return Math.max(wait, Math.min(asked, LONGEST_ASKED_MS));
}

interface AskAgainOptions {
  readonly tries: number;
  readonly closing?: AbortSignal | undefined;
  /** After which failures it is asked again. */
  readonly after?: readonly Refusal["kind"][];
}

/** Asks again where the homeserver fails, or what stands before it: mostly that has passed a moment later. */
export async function askAgain<Answer>(
  ask: () => Promise<Answer>,
  { tries, closing = new AbortController().signal, after = ["Server"] }: AskAgainOptions,
): Promise<Answer> {
  for (let failures = 1; ; failures += 1) {
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof HomeserverError) || !after.includes(error.kind) || failures === tries) throw error;
      await pause(waitAfter(error, failures), closing);
    }
  }
}
