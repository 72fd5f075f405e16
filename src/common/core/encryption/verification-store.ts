import type { CoreError } from "../../../shared/core-error.ts";
import { FINAL_STAGES, type VerificationStage, type VerificationStart } from "../../../shared/core-port/encryption.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { Cancel, Core, StageFollower } from "../core.ts";
import { CountStore } from "../count-store.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followUser } from "../signed-in-user.ts";
import { Subscribers } from "../subscribers.ts";

const logger = new Logger("common/core/encryption/verification-store");

export interface VerifiedPerson {
  readonly userId: UserId;
  readonly displayName?: string;
}

/** Whom a verification concerns. */
export type VerificationSubject =
  { readonly kind: "ThisDevice" } | { readonly kind: "Person"; readonly person: VerifiedPerson };

export const THIS_DEVICE: VerificationSubject = { kind: "ThisDevice" };

export type FinalStage = Extract<
  VerificationStage,
  { readonly kind: "Done" | "DoneThisDeviceUnverified" | "DoneTheirDeviceUnverified" | "Cancelled" | "Failed" }
>;
export type RunningStage = Exclude<VerificationStage, FinalStage>;

export type VerificationState =
  | { readonly kind: "Idle" }
  /** Asked of the core, which has told no stage yet. */
  | { readonly kind: "Starting"; readonly start: VerificationStart; readonly subject: VerificationSubject }
  | { readonly kind: "Running"; readonly stage: RunningStage; readonly subject: VerificationSubject }
  | { readonly kind: "Ended"; readonly stage: FinalStage; readonly subject: VerificationSubject }
  | { readonly kind: "Refused"; readonly error: CoreError; readonly subject: VerificationSubject };

const IDLE: VerificationState = { kind: "Idle" };

function isFinalStage(stage: VerificationStage): stage is FinalStage {
  return FINAL_STAGES.has(stage.kind);
}

/** Opens a verification's stream for a follower. */
type Opener = (follower: StageFollower) => Cancel;

/** One verification's stream. What it tells counts only while it is the store's current one. */
interface Following {
  cancel: Cancel | undefined;
  isOver: boolean;
}

/** The page's one record of the verification under way, of this device or of a person. */
export class VerificationStore implements ReadableStore<VerificationState> {
  readonly #core: Core;
  readonly #subscribers = new Subscribers();
  /** How often it may have changed here whom the reader has verified. */
  readonly trustChanges = new CountStore();
  readonly #unfollow: () => void;
  #state = IDLE;
  /** The verification on show. */
  #current: Following | undefined;
  /** A person's verification that was asked while another is under way; the core has not answered yet. */
  #asking: Following | undefined;
  readonly subscribe = this.#subscribers.add;

  constructor(core: Core) {
    this.#core = core;
    this.#unfollow = followUser(core.account, () => this.#forget());
  }

  readonly snapshot = (): VerificationState => this.#state;

  /** Starts a verification in place of the one under way. */
  start(start: VerificationStart, subject: VerificationSubject = THIS_DEVICE): void {
    this.#follow(start, subject, (follower) => this.#core.followVerification(start, follower));
  }

  /**
   * Starts a person's verification. While another one is under way, that one stays until the core answers: it may
   * refuse a second one as busy. `busy` is called then, and everything stays as it was.
   */
  verifyPerson(person: VerifiedPerson, busy: () => void): void {
    const subject: VerificationSubject = { kind: "Person", person };
    const open: Opener = (follower) => this.#core.verifyPerson(person.userId, follower);
    if (this.#isUnderWay()) this.#askBeside(subject, open, busy);
    else this.#follow({ kind: "Request" }, subject, open, busy);
  }

  /** Takes a person's new identity for theirs, as one that is not verified. */
  async withdraw(userId: UserId): Promise<void> {
    await this.#core.withdrawVerification(userId);
    this.trustChanges.increase();
  }

  /** Calls the verification under way off. */
  cancel(): void {
    if (this.#isUnderWay()) this.#forget();
  }

  /** The compared emoji match. */
  confirm(): Promise<void> {
    return this.#core.confirmVerification();
  }

  /** The compared emoji differ. */
  decline(): Promise<void> {
    return this.#core.declineVerification();
  }

  /** Takes an ended or refused verification out of view. */
  dismiss(): void {
    if (this.#state.kind === "Ended" || this.#state.kind === "Refused") this.#set(IDLE);
  }

  close(): void {
    this.#unfollow();
    this.#forget();
  }

  #isUnderWay(): boolean {
    return this.#state.kind === "Starting" || this.#state.kind === "Running";
  }

  #forget(): void {
    this.#stop();
    if (this.#state.kind !== "Idle") this.#set(IDLE);
  }

  #follow(start: VerificationStart, subject: VerificationSubject, open: Opener, busy?: () => void): void {
    this.#stop();
    const before = this.#state;
    const following: Following = { cancel: undefined, isOver: false };
    this.#current = following;
    this.#set({ kind: "Starting", start, subject });
    this.#open(following, open, {
      stage: (stage) => this.#staged(stage, subject),
      ended: (error) => {
        if (busy && error?.kind === "Busy") {
          this.#set(before);
          busy();
        } else this.#ended(error, subject);
      },
    });
  }

  /** The first answer but a refusal as busy makes the ask the verification on show. */
  #askBeside(subject: VerificationSubject, open: Opener, busy: () => void): void {
    this.#drop(this.#asking);
    const asking: Following = { cancel: undefined, isOver: false };
    this.#asking = asking;
    const takeOver = (): void => {
      if (this.#asking !== asking) return;
      this.#asking = undefined;
      this.#drop(this.#current);
      this.#current = asking;
    };
    this.#open(asking, open, {
      stage: (stage) => {
        takeOver();
        this.#staged(stage, subject);
      },
      ended: (error) => {
        if (this.#asking === asking && error?.kind === "Busy") {
          this.#asking = undefined;
          busy();
          return;
        }
        takeOver();
        this.#ended(error, subject);
      },
    });
  }

  /** Opens a stream and hands on what it tells, until it ends or is dropped. */
  #open(following: Following, open: Opener, follower: Required<StageFollower>): void {
    const cancel = open({
      stage: (stage) => {
        if (!following.isOver) follower.stage(stage);
      },
      ended: (error) => {
        if (following.isOver) return;
        following.isOver = true;
        follower.ended(error);
      },
    });
    if (following.isOver) cancel();
    else following.cancel = cancel;
  }

  #staged(stage: VerificationStage, subject: VerificationSubject): void {
    this.#set(isFinalStage(stage) ? { kind: "Ended", stage, subject } : { kind: "Running", stage, subject });
  }

  #ended(error: CoreError | undefined, subject: VerificationSubject): void {
    if (error) {
      logger.warn("the verification could not be followed", { error });
      this.#set({ kind: "Refused", error, subject });
    } else if (this.#state.kind !== "Ended") this.#set(IDLE);
  }

  #stop(): void {
    const dropped = [this.#asking, this.#current];
    this.#asking = undefined;
    this.#current = undefined;
    for (const following of dropped) this.#drop(following);
  }

  #drop(following: Following | undefined): void {
    if (!following || following.isOver) return;
    following.isOver = true;
    following.cancel?.();
  }

  #set(state: VerificationState): void {
    if (state.kind === "Ended") this.trustChanges.increase();
    this.#state = state;
    this.#subscribers.notify();
  }
}
