/*
 * Keeps what a page follows, by the id that the page gave, and passes items and ends to its port.
 * Streams of the port are served from here and the account; the others need a signed-in session
 * and open as background work. Since an opening takes time, a subscription is entered before it
 * and shares a closed flag with it, which silences whatever comes late.
 */
import type { CoreSession, Follower } from "../../../matrix-core/interface.ts";
import type { Rejection } from "../../../shared/core-error.ts";
import type { ClosingKind } from "../../../shared/core-port/account.ts";
import type { CoreHostMessage, PageMessage } from "../../../shared/core-port/port-messages.ts";
import { present } from "../../../shared/core-port/present.ts";
import { STREAMS } from "../../../shared/core-port/streams.ts";
import type { SessionHolder } from "../account/session-holder.ts";
import type { PendingWork } from "../pending-work.ts";
import { rejectionOf } from "../rejection.ts";
import { isSessionStream, openSessionStream, type StreamHolders, type StreamSink } from "./session-streams.ts";

type Subscribe = Extract<PageMessage, { type: "subscribe" }>;

interface Subscription {
  /**
   * Kept so that endSession and tellClosing can choose subscriptions by their stream.
   */
  readonly stream: string;
  close(): void;
}

const NOT_SIGNED_IN: Rejection = { kind: "Failed", message: "no session is signed in" };
/**
 * The wider type allows a lookup with any string; an unknown name gives undefined and so isn't of
 * the port.
 */
const isOfPort = (stream: string): boolean => (STREAMS as Readonly<Record<string, string>>)[stream] === "port";

/** What one page follows. A subscription ends once: by the page's cancel, by an "end" to the page, or with its port. */
export class PageSubscriptions {
  readonly #post: (message: CoreHostMessage) => void;
  readonly #account: SessionHolder;
  readonly #holders: StreamHolders;
  readonly #work: PendingWork;
  readonly #open = new Map<number, Subscription>();

  constructor(
    post: (message: CoreHostMessage) => void,
    account: SessionHolder,
    holders: StreamHolders,
    work: PendingWork,
  ) {
    this.#post = post;
    this.#account = account;
    this.#holders = holders;
    this.#work = work;
  }

  subscribe(message: Subscribe): void {
    const { id, stream } = message;
    if (stream === "closing") {
      // Nothing in the core is followed for this one. The entry only lets tellClosing find it.
      this.#open.set(id, { stream, close() {} });
    } else if (stream === "account") {
      const close = this.#account.followAccount((item) => this.#post({ type: "item", id, item }));
      this.#open.set(id, { stream, close });
    } else {
      const session = this.#account.session();
      if (session) this.#subscribeInSession(message, session);
      else this.#post({ type: "end", id, error: NOT_SIGNED_IN });
    }
  }

  /** Ends what follows the subscription; no message tells the page. */
  cancel(id: number): void {
    const subscription = this.#open.get(id);
    // Taken out before it is closed, so that a close which leads back here finds nothing and
    // doesn't run twice.
    this.#open.delete(id);
    subscription?.close();
  }

  cancelAll(): void {
    // Copied first, since cancel deletes from the map during the loop.
    for (const id of [...this.#open.keys()]) this.cancel(id);
  }

  /** Ends every stream that lives within the session. */
  endSession(): void {
    for (const [id, { stream }] of [...this.#open]) {
      // Ending one can end another, as a room's timeline does its thread's.
      if (this.#open.has(id) && !isOfPort(stream)) this.#end(id);
    }
  }

  tellClosing(item: ClosingKind): void {
    for (const [id, { stream }] of this.#open) {
      if (stream === "closing") this.#post({ type: "item", id, item });
    }
  }

  /** The page may cancel, go, or see its session end while the stream still opens. */
  #subscribeInSession({ id, stream, args }: Subscribe, session: CoreSession): void {
    let closed = false;
    let follower: Follower | undefined;
    // Before the follower is there, this can only set the flag; the opening below then closes what
    // it gets.
    const close = (): void => {
      closed = true;
      follower?.close();
    };
    this.#open.set(id, { stream, close });
    if (!isSessionStream(stream)) return;

    const end = (error?: Rejection): void => {
      // After a cancel the page must hear nothing more, so a late end or a failed opening is
      // dropped here.
      if (!closed) this.#end(id, error);
    };
    const sink: StreamSink = {
      item: (item) => {
        if (!closed) this.#post({ type: "item", id, item });
      },
      end: () => end(),
      isClosed: () => closed,
    };
    // Runs as pending work, so subscribe returns before the stream is open.
    this.#work.start(`opening the stream ${stream}`, async () => {
      try {
        follower = await openSessionStream(session, stream, args, sink, this.#holders);
      } catch (error) {
        return end(rejectionOf(error));
      }
      // close ran while follower was still undefined and couldn't close it. Without this line the
      // core would go on feeding a stream that nobody reads.
      if (closed) follower.close();
    });
  }

  #end(id: number, error?: Rejection): void {
    // Cancelling first sets the closed flag, so no item can follow the "end". If closing ends
    // another subscription too, that one's "end" is posted first: the thread's 2 before the room's
    // 1.
    this.cancel(id);
    this.#post(present({ type: "end" as const, id, error }));
  }
}
