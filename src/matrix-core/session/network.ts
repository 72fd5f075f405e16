import { networkInterfaces, uptime } from "node:os";
import { Logger } from "../../shared/log.ts";
import { pause } from "../pause.ts";

const log = new Logger("matrix-core/session/network");

/** What a session's requests know of the way to the homeserver: whether they are offline, and when to reconnect. */
export class Network {
  #cut = new AbortController();
  readonly #waits = new Set<AbortController>();
  #doubt = new AbortController();
  #silence = new AbortController();
  #isOut = false;
  #isTrusted = true;
  #outages = 0;
  #heardAt = 0;
  #caughtUpTo = 0;

  /** When the homeserver was last heard of, by `performance.now()`. */
  get heardAt(): number {
    return this.#heardAt;
  }

  /** Aborted when no answer can come any more to what was asked so far. */
  get cut(): AbortSignal {
    return this.#cut.signal;
  }

  /** Aborted when the homeserver is late with an answer. */
  get doubt(): AbortSignal {
    return this.#doubt.signal;
  }

  /** The homeserver should have answered by now. */
  late(): void {
    this.#doubt.abort();
    this.#doubt = new AbortController();
  }

  /** Aborted when the homeserver has gone silent: nobody need wait for what it was asked before. */
  get silence(): AbortSignal {
    return this.#silence.signal;
  }

  /** The homeserver takes calls and answers none. */
  silent(): void {
    this.#silence.abort();
    this.#silence = new AbortController();
  }

  /** Whether the homeserver could not be reached when it was last tried. */
  get isOut(): boolean {
    return this.#isOut;
  }

  /** How many outages are over: only a sync answer after the last one tells what others did until then. */
  get outages(): number {
    return this.#outages;
  }

  /** Of all that the homeserver has answered, when the latest was asked, by `performance.now()`. */
  get caughtUpTo(): number {
    return this.#caughtUpTo;
  }

  /** Whether the homeserver's certificate was good when it was last asked. */
  get isTrusted(): boolean {
    return this.#isTrusted;
  }

  distrusted(): void {
    this.#isTrusted = false;
  }

  /** Everything under way is lost. */
  lost(): void {
    this.#outages += 1;
    this.#cut.abort();
    this.#cut = new AbortController();
  }

  /** The homeserver could not be reached. */
  missed(): void {
    this.#isOut = true;
  }

  /** Something goes through to the homeserver. */
  heard(): void {
    this.#heardAt = performance.now();
  }

  /** Something answered: the homeserver, whatever it said, or only what stands before it. */
  answered(isWorking = true, askedAt = performance.now()): void {
    this.heard();
    this.#isTrusted = true;
    if (!isWorking) return;
    this.#caughtUpTo = Math.max(this.#caughtUpTo, askedAt);
    if (this.#isOut) this.back();
  }

  /** The homeserver may be within reach again: whoever waits for that tries now. */
  back(): void {
    if (this.#isOut) this.#outages += 1;
    this.#isOut = false;
    for (const end of this.#waits) end.abort();
  }

  /** Waits before another try of what found no network; ends early when that may be back, and when `signal` is aborted. */
  async wait(ms: number, signal: AbortSignal): Promise<void> {
    const end = new AbortController();
    this.#waits.add(end);
    await pause(ms, AbortSignal.any([signal, end.signal]));
    this.#waits.delete(end);
  }
}

const LOOK_MS = 2000;
/** A look that comes later than this found the machine asleep. Connections outlive a shorter sleep. */
const SLEPT_MS = 15_000;

interface NetworkLook {
  /** How long the machine has been up, its sleep included. No change of the clock touches it. */
  readonly upMs: number;
  readonly addresses: ReadonlySet<string>;
}

function lookAtNetwork(): NetworkLook {
  return { upMs: uptime() * 1000, addresses: ownAddresses() };
}

function ownAddresses(): ReadonlySet<string> {
  try {
    const all = Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []);
    // An address with a scope is good for one link alone. Containers make and drop them all the time.
    return new Set(all.filter(({ internal, scopeid }) => !internal && !scopeid).map(({ address }) => address));
  } catch {
    // A confined program may not ask.
    return new Set();
  }
}

/** Notices when the machine wakes up and when its own network changes; gives what ends that. */
export function watchNetwork(network: Pick<Network, "lost" | "back">, look = lookAtNetwork): () => void {
  let before = look();
  const timer = setInterval(() => {
    const now = look();
    const slept = now.upMs - before.upMs > SLEPT_MS;
    const gone = before.addresses.difference(now.addresses).size > 0;
    const come = now.addresses.difference(before.addresses).size > 0;
    before = now;
    if (!slept && !gone && !come) return;
    log.info("the machine slept, or its network changed", { slept, gone, come });
    if (slept || gone) network.lost();
    if (slept || come) network.back();
  }, LOOK_MS);
  timer.unref();
  return () => clearInterval(timer);
}
