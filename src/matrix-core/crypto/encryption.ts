/*
 * Joins what the identity watch finds with the verification under way and tells it as three
 * values: the status of recovery, the step the reader is at, and a notice. New facts go through
 * `tellRecovery`, which tells all three; a change in a verification tells the notice alone. The
 * operations handed back work on the same watch, so what they change there comes round to the
 * followers by the same path.
 */
import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import type {
  EncryptionNotice,
  RecoveryStatus,
  RecoveryStep,
  VerificationLine,
} from "../../shared/core-port/encryption.ts";
import { present } from "../../shared/core-port/present.ts";
import type { CoreVerification, Follower } from "../interface.ts";
import type { KnownNames } from "../rooms/known-names.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { type Told, told } from "../told.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { deviceOperations } from "./devices.ts";
import { recoveryKeyId } from "./identity-facts.ts";
import { watchIdentity } from "./identity-watch.ts";
import { keepDeviceKnown } from "./known-device.ts";
import { recoveryOperations } from "./recovery.ts";
import { type IdentityFacts, isAlone, recoveryNoticeOf, recoveryStatusOf, recoveryStepOf } from "./recovery-state.ts";
import { isKeyLost } from "./unsaved-key.ts";
import { startVerifying } from "./verifying.ts";

/** Kept once recovery was found settled, so that the next start need not ask before it shows the workspace. */
const PASSED = "crypto/recovery-passed";

export interface EncryptionOptions {
  readonly link: CryptoLink;
  /** How the reader signed in. */
  readonly way: ResumeWay;
  readonly typedPassword: () => string | undefined;
  readonly conversationWith: (userId: string) => Promise<string>;
  readonly names: Pick<KnownNames, "distinct">;
}

/** The reader's identity (cross-signing), its recovery, their devices and verifications. */
export function startEncryption(
  context: SessionContext,
  { link, way, typedPassword, conversationWith, names }: EncryptionOptions,
) {
  const { own, rooms } = context;
  const watch = watchIdentity(context, link);
  keepDeviceKnown(context, link);
  const verifying = startVerifying(context, link, watch, conversationWith, names);

  // Read anew at each call: a kept pass stops counting as soon as the recovery key in force is
  // held to be lost.
  const hasPassed = (): boolean => keptValue(own, PASSED) === true && !isKeyLost(own, recoveryKeyId(rooms));
  const status = told<RecoveryStatus>(recoveryStatusOf(undefined));
  const step = told<RecoveryStep>(recoveryStepOf(undefined, hasPassed()));
  /** The homeserver has refused something that recovery needs. It would do so each time, and keep the reader from their rooms. */
  let isRefused = false;
  const notice = told<EncryptionNotice>({});

  const tellNotice = (): void => {
    const { isOwnRunning, request } = verifying.state.value ?? {};
    const facts = watch.facts.value;
    const recovery = recoveryNoticeOf(facts);
    // Whoever has no other device would wait for it. Their recovery verifies this one.
    const isUnverified = facts?.hasIdentity === true && !facts.isVerified && !(recovery && isAlone(facts));
    // A verified device that verifies another one has nothing to say of itself.
    const ownLine = isUnverified ? ({ kind: isOwnRunning ? "Running" : "Unverified" } as const) : undefined;
    // A request goes before the device's own line: an unverified device with a request shows
    // `Request`, and `Unverified` or `Running` only once that is gone.
    const verification: VerificationLine | undefined = request ? { kind: "Request", request } : ownLine;
    tellNew(notice, present({ verification, recovery }));
  };
  const tellRecovery = (facts: IdentityFacts): void => {
    const next = recoveryStepOf(facts, hasPassed());
    // Goes by `next`, not by what is told below. A step passed only because of a refusal is
    // therefore never kept as settled, and `isRefused` itself lasts no longer than this run.
    if ((next.kind === "Passed") !== hasPassed()) keepValue(own, PASSED, next.kind === "Passed" ? true : undefined);
    const goesWithout = isRefused && next.kind !== "Passed";
    tellNew(status, goesWithout ? "NotOffered" : recoveryStatusOf(facts));
    tellNew(step, goesWithout ? { kind: "Passed" } : next);
    tellNotice();
  };
  watch.facts.follow(tellRecovery);
  watch.stalled.follow((how) => {
    // Stalling counts only until the first facts are there. The step then passes without being
    // kept, and later facts can still take it back through `tellRecovery`.
    if (watch.facts.value) return;
    tellNew(step, { kind: "Passed" });
    if (how === "Refused") tellNew(status, "NotOffered");
  });
  verifying.state.follow(tellNotice);

  const recovery = recoveryOperations(context, link, watch, typedPassword);
  const setUpRecovery = async (): Promise<string> => {
    try {
      return await recovery.setUpRecovery();
    } catch (error) {
      const failure = isRequestFailure(error) ? homeserverError(error) : error;
      // Judged afresh at each failure: one that may pass lifts an earlier refusal, while a success
      // leaves it as it was.
      isRefused = failure instanceof HomeserverError && !failure.mayPass;
      // A refusal changes no facts, so the watch has nothing to tell; without this call the reader
      // would stay at the old step.
      if (isRefused && watch.facts.value) tellRecovery(watch.facts.value);
      throw failure;
    }
  };

  // The order counts: `setUpRecovery` and `requestVerification` come after the spreads and so
  // replace the members of the same name there.
  return {
    operations: {
      ...recovery,
      setUpRecovery,
      ...deviceOperations(context, link, way),
      ...verifying.operations,
      // Asks the watch anew only where the facts at hand say that this device is alone. If that
      // check fails, those facts stand and the request is refused; with no facts at all it goes
      // ahead. The `isRefused` in here is separate from the outer one.
      async requestVerification(): Promise<CoreVerification> {
        const isOneAlone = (facts: IdentityFacts | undefined): boolean => facts !== undefined && isAlone(facts);
        // The other one may have been verified a moment ago.
        const isRefused =
          isOneAlone(watch.facts.value) && isOneAlone(await watch.check().catch(() => watch.facts.value));
        if (!isRefused) return verifying.operations.requestVerification();
        throw new CoreError({ kind: "NoOtherDevice", message: "no other device can verify this one" });
      },
      followRecovery: (onStatus: (status: RecoveryStatus) => void): Follower => status.follow(onStatus),
      followRecoveryStep: (onStep: (step: RecoveryStep) => void): Follower => step.follow(onStep),
      followNotice: (onNotice: (notice: EncryptionNotice) => void): Follower => notice.follow(onNotice),
    },
    close: watch.close,
  };
}

/**
 * Compares by JSON text, so an equal value in a new object isn't told again, but one with its keys
 * in another order is.
 */
function tellNew<Value>(told: Told<Value>, value: Value): void {
  if (JSON.stringify(value) !== JSON.stringify(told.value)) told.tell(value);
}
