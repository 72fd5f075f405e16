import type { CoreIdentityReset, CoreSession } from "../../../matrix-core/interface.ts";
import type { ResetConfirmation } from "../../../shared/core-port/encryption.ts";
import { Logger } from "../../../shared/log.ts";
import type { PendingWork } from "../pending-work.ts";
import { kindOf, refusal } from "../rejection.ts";

const logger = new Logger("composition/core-host/encryption/identity-reset-holder");

/** After these the reader can try again on the same reset. */
const RETRIED_KINDS: ReadonlySet<string | undefined> = new Set(["WrongPassword", "NotApproved"]);

interface HeldReset {
  readonly reset: Promise<CoreIdentityReset>;
}

/** Keeps the one identity reset between its start and its finish, while the reader confirms it. */
export class IdentityResetHolder {
  readonly #work: PendingWork;
  #held: HeldReset | undefined;

  constructor(work: PendingWork) {
    this.#work = work;
  }

  async start(session: CoreSession): Promise<ResetConfirmation> {
    if (this.#held) throw refusal("an identity reset runs already");
    const held: HeldReset = { reset: session.resetIdentity() };
    this.#held = held;
    let reset: CoreIdentityReset;
    try {
      reset = await held.reset;
    } catch (error) {
      if (this.#held === held) this.#held = undefined;
      throw error;
    }
    if (this.#held !== held) throw refusal("the identity reset ended");
    return reset.confirmation();
  }

  /** Gives the new recovery key. */
  async finish(password?: string): Promise<string> {
    const held = this.#held;
    if (held === undefined) throw refusal("no identity reset runs");
    try {
      const key = await (await held.reset).finish(password);
      this.#release(held);
      return key;
    } catch (error) {
      if (!RETRIED_KINDS.has(kindOf(error))) this.#release(held);
      throw error;
    }
  }

  async cancel(): Promise<void> {
    const held = this.#held;
    this.#held = undefined;
    const reset = await held?.reset.catch(() => undefined);
    if (reset === undefined) return;
    try {
      await reset.cancel();
    } catch (error) {
      logger.warn("the identity reset could not be cancelled", { error });
    } finally {
      reset.close();
    }
  }

  /** Cancels the held reset in the background: its session has ended, or its page is gone. */
  end(): void {
    if (this.#held) this.#work.start("ending the identity reset", () => this.cancel());
  }

  /** Lets go of a reset that is over. One that a cancel has taken away meanwhile is closed by the cancel. */
  #release(held: HeldReset): void {
    if (this.#held !== held) return;
    this.#held = undefined;
    this.#work.start("closing the identity reset", async () => {
      (await held.reset.catch(() => undefined))?.close();
    });
  }
}
