import { CoreError } from "../../shared/core-error.ts";
import { waitText } from "../../shared/wait-text.ts";
import type { Content } from "../matrix-event.ts";

/** How a request failed. The kind is what the page branches on; the rest is for whoever made the request. */
export interface Refusal {
  readonly kind:
    | "Network"
    | "RateLimited"
    | "Server"
    /** It needs another homeserver, which doesn't answer. */
    | "OtherServer"
    | "Forbidden"
    | "NotFound"
    | "NotOffered"
    /** For a reason of its own, which is the message. */
    | "Refused"
    | "Failed";
  readonly message: string;
  /** The homeserver's code, such as "M_FORBIDDEN". */
  readonly code?: string;
  /** The HTTP status; none when no answer came. */
  readonly status?: number;
  /** How long the homeserver asks to wait. */
  readonly retryAfterMs?: number;
  /** The answer's whole body, as the steps of an approval need it. Never log it. */
  readonly body?: Content;
}

/** A request that the homeserver refused or never answered. Of the kind "NotOffered", it knows no such request at all. */
export class HomeserverError extends CoreError {
  declare readonly kind: Refusal["kind"];
  readonly code: string | undefined;
  readonly status: number | undefined;
  readonly retryAfterMs: number | undefined;
  readonly #body: Content | undefined;

  constructor(refusal: Refusal) {
    super(refusal);
    this.code = refusal.code;
    this.status = refusal.status;
    this.retryAfterMs = refusal.retryAfterMs;
    this.#body = refusal.body;
  }

  get body(): Content | undefined {
    return this.#body;
  }

  /** Whether the session has ended, or waits for its reader to sign in again: nothing can be said of the request itself. */
  get isSignedOut(): boolean {
    return this.code === "M_UNKNOWN_TOKEN";
  }

  /** Whether the same request may succeed later: no answer, a busy or a failing homeserver, or after the next sign-in. */
  get mayPass(): boolean {
    return this.isSignedOut || ["Network", "RateLimited", "Server", "OtherServer"].includes(this.kind);
  }

  /** Whether the homeserver may have done it all the same, and only its answer was lost. */
  get mayBeDone(): boolean {
    return this.kind === "Network" || this.kind === "Server";
  }
}

/** A homeserver that names a longer wait is hardly to be taken at its word. */
const LONGEST_TOLD_MS = 86_400_000;

/** What is said where a homeserver takes no more for now. */
export const waitLine = (retryAfterMs = 0): string =>
  retryAfterMs > 0 && retryAfterMs <= LONGEST_TOLD_MS
    ? `the homeserver asks to wait for ${waitText(retryAfterMs)}`
    : "the homeserver asks to wait";

/** For a `catch`: goes on with something else where the homeserver refused for one of these reasons. */
export function whereRefused<Result>(
  kinds: readonly Refusal["kind"][],
  instead: () => Result,
): (error: unknown) => Result {
  return (error) => {
    if (error instanceof HomeserverError && kinds.includes(error.kind)) return instead();
    throw error;
  };
}

/**
 * For a `catch`: goes on with something else where the homeserver doesn't offer what was asked for. Older ones don't offer
 * all, and none has to.
 */
export const whereNotOffered = <Result>(instead: () => Result): ((error: unknown) => Result) =>
  whereRefused(["NotOffered"], instead);

/** For a `catch`: a request that has failed may be done all the same, where only the answer was lost. */
export const unlessDone =
  (isDone: () => Promise<boolean>) =>
  async (error: unknown): Promise<void> => {
    const mayBeDone = error instanceof HomeserverError && error.mayBeDone;
    if (!mayBeDone || !(await isDone().catch(() => false))) throw error;
  };

/** For a `catch`: goes on with something else where asking the homeserver again would bring nothing else. */
export const whereRefusedForGood =
  <Result>(instead: (refusal: HomeserverError) => Result) =>
  (error: unknown): Result => {
    if (error instanceof HomeserverError && !error.mayPass) return instead(error);
    throw error;
  };
