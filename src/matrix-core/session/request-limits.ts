import type { Fields } from "../../shared/is-record.ts";
import { Logger } from "../../shared/log.ts";
import type { Network } from "./network.ts";
import { type Nature, natureOf, pathOf } from "./request-nature.ts";

const log = new Logger("matrix-core/session/request-limits");

const LIMIT_MS = 60_000;
/**
 * A question to a homeserver that is out of reach has only so long: it may be back, but the reader hardly waits for
 * that.
 */
const OUT_LIMIT_MS = 5000;
/** After this most requests have been answered. */
const LATE_MS = 3000;
const RETRY_MS = 2000;

/**
 * Requests by `send`, each of which ends in time where no answer comes. Those of the encryption layer wait here for the
 * network and are sent again. `endOf` gives what ends those to a path at any time.
 */
export function withinLimits(send: typeof fetch, network: Network, endOf: (path: string) => AbortSignal): typeof fetch {
  return async (resource, init) => {
    const path = pathOf(resource);
    const nature = natureOf(path, init?.method);
    const ends = [endOf(path), ...limitOf(nature, network), ...(init?.signal ? [init.signal] : [])];
    const end = AbortSignal.any(ends);
    const began = performance.now();
    const note = (outcome: Fields): void =>
      log.debug("a request", {
        method: init?.method,
        path,
        ms: Math.round(performance.now() - began),
        ...outcome,
      });
    for (;;) {
      const { outage } = network;
      try {
        const answer = await whileAnswerable(nature, network, end, (signal) => send(resource, { ...init, signal }));
        note({ status: answer.status });
        return answer;
      } catch (error) {
        note({ error });
        if (nature !== "Encryption") throw error;
        if (!outage.aborted) await network.wait(RETRY_MS, end);
        // The one failure after which the layer does not wait on.
        if (end.aborted) throw new DOMException("the network did not come back in time", "AbortError");
      }
    }
  };
}

function limitOf(nature: Nature, network: Network): readonly AbortSignal[] {
  if (nature === "Long") return [];
  return [AbortSignal.timeout(nature === "Question" && network.isOut ? OUT_LIMIT_MS : LIMIT_MS)];
}

/** Makes one try, which ends as soon as no answer can come to it. */
async function whileAnswerable(
  nature: Nature,
  network: Network,
  end: AbortSignal,
  attempt: (signal: AbortSignal) => Promise<Response>,
): Promise<Response> {
  const late = nature === "Long" ? undefined : setTimeout(() => network.late(), LATE_MS);
  // What was only asked for can be asked for again. An answer that has begun is read to its end all the same.
  const unanswered = new AbortController();
  const giveUp = (): void => unanswered.abort();
  const { silence, outage } = network;
  if (nature === "Question") silence.addEventListener("abort", giveUp);
  let soon: NodeJS.Immediate | undefined;
  const giveUpSoon = (): void => {
    // The answer that ends an outage may be this one's own.
    soon = setImmediate(giveUp);
  };
  if (nature === "Encryption") outage.addEventListener("abort", giveUpSoon);
  try {
    return await attempt(AbortSignal.any([end, network.cut, unanswered.signal]));
  } finally {
    clearTimeout(late);
    silence.removeEventListener("abort", giveUp);
    outage.removeEventListener("abort", giveUpSoon);
    clearImmediate(soon);
  }
}
