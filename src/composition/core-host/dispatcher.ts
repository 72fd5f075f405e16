import type { ChildPort } from "../../desktop-shell/child/child-port.ts";
import type { CoreApp } from "../../matrix-core/interface.ts";
import type { FromCoreHost, ToCoreHost } from "../../shared/core-host-messages.ts";
import type { ClosingKind } from "../../shared/core-port/account.ts";
import type { CoreHostMessage, PageMessage } from "../../shared/core-port/port-messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { SessionHolder } from "./account/session-holder.ts";
import { IdentityResetHolder } from "./encryption/identity-reset-holder.ts";
import { VerificationHolder } from "./encryption/verification-holder.ts";
import type { PendingWork } from "./pending-work.ts";
import { rejectionOf } from "./rejection.ts";
import { type AnswerRequest, requestAnswerer } from "./requests/answer-request.ts";
import type { Holders } from "./requests/own-answers.ts";
import { ListingHolder } from "./rooms/listing-holder.ts";
import { saveFileFrom } from "./rooms/save-file.ts";
import { PageSubscriptions } from "./streams/page-subscriptions.ts";
import { TimelineHolder } from "./timeline/timeline-holder.ts";

const logger = new Logger("composition/core-host/dispatcher");

/**
 * The stop's waits. The main process ends this one 10 s after it asked for the stop, and closing the session can take
 * 4 s of them; a homeserver that hangs must not cost the clean close.
 */
const FINISH_WRITES_LIMIT_MS = 2000;
const PENDING_WORK_LIMIT_MS = 3000;
const ENDED_CALLS_LIMIT_MS = 500;

/** The port of one page load and what that page follows. */
interface Attached {
  readonly port: ChildPort;
  readonly subscriptions: PageSubscriptions;
  /** The page has loaded: at a start the port is there before it. */
  isHeard: boolean;
}

/**
 * Serves the core port of the page that is loaded: its requests, its streams and, at the stop, its held writes. The core
 * host has one, and gives it the new port at each load of the page with `attach`.
 *
 * A request goes to `requests/answer-request.ts`, which finds what answers it; a subscription goes to
 * `streams/page-subscriptions.ts`. What a page opened in the core, such as a timeline, lies in a holder, and ends with the
 * page or the session, whichever ends first. A new request or stream needs no change here.
 */
export class PortDispatcher {
  readonly #account: SessionHolder;
  readonly #app: CoreApp;
  readonly #work: PendingWork;
  readonly #holders: Holders;
  readonly #answerRequest: AnswerRequest;
  #attached: Attached | undefined;
  readonly #heard = Promise.withResolvers<void>();
  /** Ends the stop's wait for the page's held writes. */
  #writesFinished: (() => void) | undefined;

  constructor(account: SessionHolder, app: CoreApp, work: PendingWork) {
    this.#account = account;
    this.#app = app;
    this.#work = work;
    this.#holders = {
      timelines: new TimelineHolder(work),
      listings: new ListingHolder(),
      verifications: new VerificationHolder(work),
      resets: new IdentityResetHolder(work),
    };
    this.#answerRequest = requestAnswerer(account, app, this.#holders);
    account.onSessionEnd(() => {
      this.#endHeld();
      this.#attached?.subscriptions.endSession();
    });
  }

  /** Completes once a page has loaded and asks for something. */
  get heard(): Promise<void> {
    return this.#heard.promise;
  }

  /** Serves the port from now on, in place of the one before. */
  attach(port: ChildPort): void {
    this.#detach();
    const post = (message: CoreHostMessage): void => this.#post(attached, message);
    const subscriptions = new PageSubscriptions(post, this.#account, this.#holders, this.#work);
    const attached: Attached = { port, subscriptions, isHeard: false };
    this.#attached = attached;
    port.listen(
      (message) => this.#receive(attached, message as PageMessage),
      () => {
        if (this.#attached === attached) this.#detach();
      },
    );
  }

  /** Takes the page's held writes, lets go of the page and waits for what is under way, within limits. */
  async stop(): Promise<void> {
    await this.#pageWritesFinished();
    this.#detach();
    this.#work.start("handing over what the reader said last", async () => this.#account.session()?.handOver());
    const settled = this.#work.settled();
    if (!(await within(PENDING_WORK_LIMIT_MS, settled))) {
      logger.warn("work is still under way at the stop, so its calls are ended", { limitMs: PENDING_WORK_LIMIT_MS });
    }
    this.#app.endCalls();
    if (!(await within(ENDED_CALLS_LIMIT_MS, settled))) {
      logger.warn("work is left unfinished at the stop", { limitMs: ENDED_CALLS_LIMIT_MS });
    }
  }

  /** Saves a file for the main process. The page's port reaches no save. */
  saveFile(
    { id, source, path }: Extract<ToCoreHost, { type: "saveFile" }>,
    reply: (message: FromCoreHost) => void,
  ): void {
    this.#work.start("the main process's file save", async () => {
      try {
        await saveFileFrom(this.#account.signedInSession(), this.#holders.timelines, source, path);
        reply({ type: "fileSaved", id });
      } catch (error) {
        reply({ type: "fileSaved", id, error: rejectionOf(error) });
      }
    });
  }

  tellClosing(kind: ClosingKind): void {
    this.#attached?.subscriptions.tellClosing(kind);
  }

  #receive(attached: Attached, message: PageMessage): void {
    if (this.#attached !== attached) return;
    attached.isHeard = true;
    this.#heard.resolve();
    switch (message.type) {
      case "request":
        this.#work.start(`the request ${message.method}`, () => this.#answer(attached, message));
        break;
      case "subscribe":
        attached.subscriptions.subscribe(message);
        break;
      case "cancel":
        attached.subscriptions.cancel(message.id);
        break;
      case "writesFinished":
        this.#writesFinished?.();
        break;
    }
  }

  async #answer(attached: Attached, { id, method, args }: Extract<PageMessage, { type: "request" }>): Promise<void> {
    let value: unknown;
    try {
      value = forPort(await this.#answerRequest(method, args));
    } catch (error) {
      return this.#post(attached, { type: "answer", id, error: rejectionOf(error) });
    }
    this.#post(attached, present({ type: "answer" as const, id, value }));
  }

  #post(attached: Attached, message: CoreHostMessage): void {
    if (this.#attached === attached) attached.port.post(message);
    else logger.debug("a message for a replaced port is dropped", { type: message.type });
  }

  /** Ends what the page holds within its session but follows by no stream. */
  #endHeld(): void {
    this.#holders.resets.end();
    this.#holders.listings.end();
  }

  #detach(): void {
    const attached = this.#attached;
    if (attached === undefined) return;
    this.#attached = undefined;
    this.#endHeld();
    attached.subscriptions.cancelAll();
    attached.port.close();
    this.#writesFinished?.();
  }

  async #pageWritesFinished(): Promise<void> {
    const attached = this.#attached;
    if (!attached?.isHeard) return;
    const finished = new Promise<void>((resolve) => {
      this.#writesFinished = resolve;
    });
    this.#post(attached, { type: "finishWrites" });
    if (!(await within(FINISH_WRITES_LIMIT_MS, finished))) {
      logger.warn("the page did not hand in its held writes in time", { limitMs: FINISH_WRITES_LIMIT_MS });
    }
    this.#writesFinished = undefined;
  }
}

/** The core's answer as it crosses the port: bytes that are a piece of a larger buffer don't take the whole buffer with them. */
function forPort(value: unknown): unknown {
  const isPiece = value instanceof Uint8Array && value.byteLength < value.buffer.byteLength;
  return isPiece ? new Uint8Array(value) : value;
}
