import { pause } from "../pause.ts";
import type { Questions } from "../session/homeserver.ts";
import type { Network } from "../session/network.ts";
import type { Terms } from "./sync-pace.ts";

/** How late an answer may be before the homeserver is asked whether it is there. */
const LATE_MS = 500;

/**
 * Watches the homeserver's heartbeat until `end`: tells by its signal when nothing at all is heard any more, though it
 * should have answered a call after `pollMs`, or some other one at once, and whether it is there after `patienceMs`.
 */
export function silenceOf(
  { versions }: Pick<Questions, "versions">,
  network: Network,
  { pollMs, patienceMs }: Pick<Terms, "pollMs" | "patienceMs">,
  end: AbortSignal,
): AbortSignal {
  const silence = new AbortController();
  const began = performance.now();
  const quietFor = (): number => performance.now() - Math.max(began, network.heardAt);
  const watch = async (): Promise<void> => {
    while (!end.aborted) {
      const { doubt } = network;
      await pause(pollMs + LATE_MS - quietFor(), AbortSignal.any([end, doubt]));
      if (end.aborted || (quietFor() < pollMs && !doubt.aborted)) continue;
      // It may have much to look up. What needs no thought it answers all the same.
      const asked = performance.now();
      versions().catch(() => undefined);
      await pause(patienceMs, end);
      // Who was busy themselves may have an answer that they have not looked at yet.
      const wasBusy = performance.now() - asked > patienceMs + LATE_MS;
      if (end.aborted || wasBusy || network.heardAt >= asked) continue;
      network.silent();
      return silence.abort();
    }
  };
  void watch();
  return silence.signal;
}
