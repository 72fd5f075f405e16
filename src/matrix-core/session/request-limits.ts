import type { Fields } from "../../shared/is-record.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import type { Network } from "./network.ts";
import { isRepeatable, type Nature, natureOf, pathOf } from "./request-nature.ts";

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
/** After this a late request is made once more beside itself, and after twice as long again. */
const AGAIN_MS = 2 * LATE_MS;
const LOOK_MS = 1000;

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
    const once: Attempt = (signal) => send(resource, { ...init, signal });
    const attempt: Attempt = isRepeatable(path, nature) ? (signal) => untilAnswered(once, network, signal) : once;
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
        const answer = await whileAnswerable(nature, network, end, attempt);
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

type Attempt = (end: AbortSignal) => Promise<Response>;

/**
 * Makes a request once more beside itself where it is late, though the homeserver answers others: the first one, or its
 * answer, may be lost on the way. Or the homeserver takes long: it would begin anew with one that took the other's place.
 */
async function untilAnswered(
  attempt: Attempt,
  network: Network,
  end: AbortSignal,
  afterMs = AGAIN_MS,
): Promise<Response> {
  const [settled, first, again] = [new AbortController(), new AbortController(), new AbortController()];
  const began = performance.now();
  const call = attempt(AbortSignal.any([end, first.signal]));
  const settle = (): void => settled.abort();
  call.then(settle, settle);
  await pause(afterMs, settled.signal);
  while (!settled.signal.aborted && network.heardAt < began + LATE_MS) await pause(LOOK_MS, settled.signal);
  if (settled.signal.aborted) return call;
  const next = untilAnswered(attempt, network, AbortSignal.any([end, again.signal]), 2 * afterMs);
  const endOther = (other: AbortController) => (answer: Response) => {
    other.abort();
    return answer;
  };
  return Promise.any([call.then(endOther(again)), next.then(endOther(first))]).catch(({ errors: [error] }) =>
    Promise.reject(error),
  );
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
  attempt: Attempt,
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
