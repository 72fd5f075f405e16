import { isDeepStrictEqual } from "node:util";
import type { ShowSasCallbacks, VerificationRequest, Verifier } from "matrix-js-sdk/lib/crypto-api/index.js";
import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { FINAL_STAGES, type VerificationStage } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import type { CoreVerification } from "../interface.ts";
import type { SdkVerifier } from "../session/sdk-crypto.ts";
import { told } from "../told.ts";

const log = new Logger("matrix-core/crypto/verification");

/** Whoever asked for the verification begins to compare; the other side steps in when that doesn't happen. */
const STEP_IN_MS = 3000;
const LOOK_MS = 1000;

type FinalKind = "Done" | "DoneThisDeviceUnverified" | "DoneTheirDeviceUnverified";

interface VerificationOptions {
  /** Begins to compare emoji, unless the other side has begun. */
  readonly begin: (request: VerificationRequest) => Promise<void>;
  /** Tells what the verification was good for, once both sides are done. */
  readonly outcomeOf: () => Promise<FinalKind>;
  /** Runs once, at the end or at a cancel, whichever comes first. */
  readonly onEnd: () => void;
}

export interface RunningVerification extends CoreVerification {
  /** Lets go of its request, and goes on with another one once that is accepted. */
  goOnWith(other: Promise<VerificationRequest>): void;
}

/** One verification from its request to its end, by comparing emoji. */
export async function runVerification(
  asked: VerificationRequest,
  { begin, outcomeOf, onEnd }: VerificationOptions,
): Promise<RunningVerification> {
  const { VerificationPhase, VerificationRequestEvent, VerifierEvent } = await import(
    "matrix-js-sdk/lib/crypto-api/index.js"
  );
  let request = asked;
  const stage = told<VerificationStage>({ kind: "Requested" });
  let verifier: Verifier | undefined;
  let comparison: ShowSasCallbacks | undefined;
  let stepIn: NodeJS.Timeout | undefined;
  let timeLook: NodeJS.Timeout | undefined;
  let isOver = false;

  const end = (): void => {
    if (isOver) return;
    isOver = true;
    clearTimeout(stepIn);
    clearInterval(timeLook);
    request.off(VerificationRequestEvent.Change, look);
    onEnd();
  };
  const tell = (next: VerificationStage): void => {
    if (isOver) return;
    if (FINAL_STAGES.has(next.kind)) end();
    stage.tell(next);
  };
  const fail = (error: unknown): void => {
    if (isOver) return;
    log.warn("a verification failed", { error });
    tell({ kind: "Failed", message: reasonOf(error) });
    // The other side would wait for what never comes.
    request.cancel().catch(() => undefined);
  };

  const compare = (callbacks: ShowSasCallbacks): void => {
    if (comparison || isOver) return;
    const emojis = callbacks.sas.emoji ?? [];
    if (emojis.length === 0) {
      // The other side has numbers only. "They match" would then be said of nothing.
      fail(new Error("the other device shows no emoji to compare"));
      return;
    }
    comparison = callbacks;
    // The library takes no answer that comes over a minute after the step before it, and tells nobody until then.
    timeLook = setInterval(() => {
      const isOut = request.phase === VerificationPhase.Started && (verifier as SdkVerifier).inner.timedOut();
      if (isOut) fail(new Error("the emoji were not compared in time"));
    }, LOOK_MS);
    tell({ kind: "Comparing", emojis: emojis.map(([symbol, description]) => ({ symbol, description })) });
  };

  const follow = (started: Verifier): void => {
    if (verifier === started) return;
    verifier = started;
    started.on(VerifierEvent.ShowSas, compare);
    const ready = started.getShowSasCallbacks();
    if (ready) compare(ready);
    // Its end is read off the request, which also knows who cancelled.
    started.verify().catch((error: unknown) => {
      if (request.phase !== VerificationPhase.Cancelled) fail(error);
    });
  };

  // It may have gone on already, or be called off, while the reader accepted it.
  let phase = VerificationPhase.Requested;
  const look = (): void => {
    if (request.verifier) follow(request.verifier);
    if (request.phase === phase) return;
    phase = request.phase;
    if (phase === VerificationPhase.Ready) {
      tell({ kind: "Ready" });
      stepIn = setTimeout(() => begin(request).catch(fail), request.initiatedByMe ? 0 : STEP_IN_MS);
    } else if (phase === VerificationPhase.Cancelled) {
      tell({ kind: "Cancelled", reason: request.cancellationCode ?? "m.user" });
    } else if (phase === VerificationPhase.Done) {
      outcomeOf().then((kind) => tell({ kind }), fail);
    }
  };
  request.on(VerificationRequestEvent.Change, look);
  look();

  const compared = (): ShowSasCallbacks => {
    if (!comparison) throw new CoreError({ kind: "Failed", message: "there are no emoji to compare yet" });
    return comparison;
  };
  return {
    followStages: stage.follow,
    async confirm() {
      const { confirm, sas } = compared();
      // Who begins anew in the other side's name, as a homeserver could, would have that confirmed by the emoji from before.
      const emojis = (verifier as SdkVerifier).inner.emoji()?.map(({ symbol, description }) => [symbol, description]);
      if (!isDeepStrictEqual(emojis, sas.emoji))
        return fail(new Error("the emoji are no longer those that were shown"));
      tell({ kind: "Confirmed" });
      // The answer is made once only.
      await confirm().catch(fail);
    },
    async decline() {
      compared().mismatch();
    },
    async cancel() {
      if (isOver) return;
      end();
      await request.cancel();
    },
    close: end,
    goOnWith(other) {
      request.off(VerificationRequestEvent.Change, look);
      other
        .then((next) => {
          if (isOver) return next.cancel();
          request = next;
          request.on(VerificationRequestEvent.Change, look);
          look();
        })
        .catch(fail);
    },
  };
}
