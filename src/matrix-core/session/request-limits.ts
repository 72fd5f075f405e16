import type { Fields } from "../../shared/is-record.ts";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";
import { besideItself } from "./beside-itself.ts";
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
/** A request that takes longer is made once more where the homeserver has answered another one, asked so long after it. */
const AGAIN_MS = 2 * LATE_MS;
const OVERTAKEN_MS = LATE_MS / 2;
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
    const attempt: Attempt = isRepeatable(path, nature) ? (signal) => unlessOvertaken(once, network, signal) : once;
    const began = performance.now();
    const note = (outcome: Fields): void =>
      log.debug("a request", {
        method: init?.method,
        path,
        ms: Math.round(performance.now() - began),
        ...outcome,
      });
    for (;;) {
      try {
        const answer = await whileAnswerable(nature, network, end, attempt);
        note({ status: answer.status });
        return answer;
      } catch (error) {
        note({ error });
        if (nature !== "Encryption") throw error;
        await network.wait(RETRY_MS, end);
        // The one failure after which the layer does not wait on.
        if (end.aborted) throw new DOMException("the network did not come back in time", "AbortError");
      }
    }
  };
}

type Attempt = (end: AbortSignal) => Promise<Response>;

/**
 * Makes a request once more beside itself where others have overtaken it. One that is only slow, as all are, is not: twice the
 * work would make it slower.
 */
function unlessOvertaken(attempt: Attempt, network: Network, end: AbortSignal): Promise<Response> {
  const began = performance.now();
  const [first, second] = [new AbortController(), new AbortController()];
  const ending = (other: AbortController, own: AbortController) => async (): Promise<Response> => {
    const answer = await attempt(AbortSignal.any([end, own.signal]));
    // Both may be answered at once.
    own.signal.throwIfAborted();
    other.abort();
    return answer;
  };
  const overtaken = async (settled: AbortSignal): Promise<void> => {
    await pause(AGAIN_MS, settled);
    while (!settled.aborted && network.caughtUpTo < began + OVERTAKEN_MS) await pause(LOOK_MS, settled);
  };
  return besideItself(ending(second, first), overtaken, ending(first, second));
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
  const { silence } = network;
  if (nature === "Question") silence.addEventListener("abort", giveUp);
  try {
    return await attempt(AbortSignal.any([end, network.cut, unanswered.signal]));
  } finally {
    clearTimeout(late);
    silence.removeEventListener("abort", giveUp);
  }
}
