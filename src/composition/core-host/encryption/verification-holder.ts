import type { CoreSession, CoreVerification, Follower } from "../../../matrix-core/interface.ts";
import { FINAL_STAGES, type VerificationStage, type VerificationStart } from "../../../shared/core-port/encryption.ts";
import { Logger } from "../../../shared/log.ts";
import type { PendingWork } from "../pending-work.ts";
import { refusal } from "../rejection.ts";

const logger = new Logger("composition/core-host/encryption/verification-holder");

interface StageSink {
  stage(stage: VerificationStage): void;
  end(): void;
  isClosed(): boolean;
}

/** A verification that the core has not begun yet. */
interface Starting {
  readonly sink: StageSink;
  /** Completes once it has begun or failed to. */
  readonly over: Promise<void>;
}

interface HeldVerification {
  readonly verification: CoreVerification;
  stages?: Follower;
  /** The core has ended it: by a final stage, or because a newer one runs. */
  ended: boolean;
  /** No stage of it reaches the page any more. */
  stopped: boolean;
}

/** Keeps the one verification that runs, from its start by the page's subscription to its last stage. */
export class VerificationHolder {
  readonly #work: PendingWork;
  #held: HeldVerification | undefined;
  #starting: Starting | undefined;

  constructor(work: PendingWork) {
    this.#work = work;
  }

  /** Starts a verification and follows its stages; closing the follower cancels it unless it has ended. */
  async follow(session: CoreSession, start: VerificationStart, sink: StageSink): Promise<Follower> {
    // The core takes one at a time, and can't let go of one that it still asks a slow homeserver for.
    while (this.#starting?.sink.isClosed()) await this.#starting.over;
    const { promise: over, resolve } = Promise.withResolvers<void>();
    const starting = { sink, over };
    this.#starting = starting;
    try {
      return await this.#begin(session, start, sink);
    } finally {
      if (this.#starting === starting) this.#starting = undefined;
      resolve();
    }
  }

  async #begin(session: CoreSession, start: VerificationStart, sink: StageSink): Promise<Follower> {
    const verification = await begin(session, start);
    const older = this.#held;
    const held: HeldVerification = { verification, ended: false, stopped: false };
    this.#held = held;
    if (older) {
      older.ended = true;
      this.#stop(older);
    }
    try {
      held.stages = verification.followStages((stage) => this.#take(held, stage, sink));
    } catch (error) {
      this.#stop(held);
      throw error;
    }
    if (sink.isClosed()) this.#stop(held);
    return { close: () => this.#stop(held) };
  }

  async confirm(): Promise<void> {
    await this.#running().confirm();
  }

  async decline(): Promise<void> {
    await this.#running().decline();
  }

  #running(): CoreVerification {
    if (this.#held === undefined) throw refusal("no verification runs");
    return this.#held.verification;
  }

  #take(held: HeldVerification, stage: VerificationStage, sink: StageSink): void {
    if (held.stopped) return;
    const isFinal = FINAL_STAGES.has(stage.kind);
    if (isFinal) held.ended = true;
    sink.stage(stage);
    if (isFinal) sink.end();
  }

  #stop(held: HeldVerification): void {
    if (held.stopped) return;
    held.stopped = true;
    if (this.#held === held) this.#held = undefined;
    this.#work.start("stopping the verification", async () => {
      try {
        // Once its stages are not followed any more, the core holds no verification that could be cancelled.
        if (!held.ended) await held.verification.cancel();
      } catch (error) {
        logger.warn("the verification could not be cancelled", { error });
      } finally {
        held.stages?.close();
        held.verification.close();
      }
    });
  }
}

function begin(session: CoreSession, start: VerificationStart): Promise<CoreVerification> {
  switch (start.kind) {
    case "Request":
      return session.requestVerification();
    case "Accept":
      return session.acceptRequest(start.flowId);
    case "Person":
      return session.verifyPerson(start.userId);
  }
}
