import type { VerificationRequest } from "matrix-js-sdk/lib/crypto-api/index.js";
import { CoreError } from "../../shared/core-error.ts";
import type { IncomingRequest } from "../../shared/core-port/encryption.ts";
import { present } from "../../shared/core-port/present.ts";
import { Listeners } from "../../shared/listeners.ts";
import { nameAmongOthers } from "../events/face.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import type { CoreVerification, Follower } from "../interface.ts";
import { relationOf } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import type { KnownNames } from "../rooms/known-names.ts";
import type { SessionContext } from "../session/session-context.ts";
import { givenName } from "../text/given-name.ts";
import { told } from "../told.ts";
import type { CryptoLink } from "./crypto-link.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { type RunningVerification, runVerification } from "./verification.ts";

/** Trust shows only after the next answers about everybody's keys. */
const TRUST_WAIT_MS = 5000;
const TRUST_LOOK_MS = 250;

/** What runs and waits among the verifications, for the notice. */
interface VerifyingState {
  /** A verification of this device runs. */
  readonly isOwnRunning: boolean;
  /**
   * The oldest request that nobody has answered, one of the reader's own devices before others; none while the emoji of this
   * device are compared.
   */
  readonly request: IncomingRequest | undefined;
}

interface Running {
  readonly isOwn: boolean;
  isCompared: boolean;
  /** Held here, as the library goes on with no verification that nobody holds. */
  verification?: RunningVerification;
  person?: string;
  /** Takes that person's own request, where both ask at the same time. */
  goOnWith?: ((accepted: Promise<VerificationRequest>) => void) | undefined;
}

/**
 * Verifying this device and people, one at a time, and the requests that others send. `conversationWith` gives the room
 * of the reader's direct message with a person, where the request is sent.
 */
export function startVerifying(
  context: SessionContext,
  link: CryptoLink,
  watch: IdentityWatch,
  conversationWith: (userId: string) => Promise<string>,
  names: Pick<KnownNames, "distinct">,
) {
  const { userId: ownId, rooms, closing } = context;
  const incoming = new Map<string, { request: VerificationRequest; told: IncomingRequest }>();
  /** What the reader has referred to in rooms. Their other devices answer the requests of people so. */
  const answered = new Set<string>();
  const arrivals = new Listeners<[IncomingRequest]>();
  const state = told<VerifyingState>({ isOwnRunning: false, request: undefined });
  let running: Running | undefined;

  /** The homeserver hands on the requests of ignored people too. */
  const isHeard = ({ userId, isOwnDevice }: IncomingRequest): boolean =>
    isOwnDevice || !ignoredPeople(rooms).has(userId);
  const tellState = (): void => {
    const heard = [...incoming.values()].filter((entry) => isHeard(entry.told));
    // Anybody can ask at any time, and would keep the reader from their own devices.
    const first = heard.find((entry) => entry.told.isOwnDevice) ?? heard[0];
    const isOwnRunning = running?.isOwn === true;
    // Anybody's request would take the place of the emoji, and whoever accepted it would call them off.
    state.tell({ isOwnRunning, request: isOwnRunning && running?.isCompared ? undefined : first?.told });
  };

  const nameOf = (person: string): string | undefined => {
    for (const room of rooms.roomsOf(person)) {
      const name = givenName(rooms.member(room, person)?.event.content.displayname);
      if (name) return names.distinct(nameAmongOthers({ displayName: name }), person);
    }
    return undefined;
  };

  const take = async (request: VerificationRequest): Promise<void> => {
    const { VerificationPhase, VerificationRequestEvent } = await import("matrix-js-sdk/lib/crypto-api/index.js");
    const flowId = request.transactionId;
    if (flowId === undefined || request.initiatedByMe || request.phase !== VerificationPhase.Requested) return;
    if (answered.has(flowId)) return;
    const { otherUserId: userId, isSelfVerification: isOwnDevice } = request;
    if (running?.goOnWith && running.person === userId) {
      running.goOnWith(accept(request));
      running.goOnWith = undefined;
      return;
    }
    const announced = present({ flowId, userId, displayName: isOwnDevice ? undefined : nameOf(userId), isOwnDevice });
    incoming.set(flowId, { request, told: announced });
    // Answered here, cancelled or too old: then it is no request any more.
    request.on(VerificationRequestEvent.Change, () => {
      if (request.phase !== VerificationPhase.Requested && incoming.delete(flowId)) tellState();
    });
    if (isHeard(announced)) arrivals.tell(announced);
    tellState();
  };
  context.changes.follow((step) => {
    if (step.accountData.includes(IGNORED)) tellState();
    for (const { event } of [...step.rooms.values()].flatMap(({ events }) => events)) {
      const relation = event.sender === ownId ? relationOf(event.content) : undefined;
      if (relation?.type !== "m.reference") continue;
      answered.add(relation.target);
      if (incoming.delete(relation.target)) tellState();
    }
  });
  link.whenOpen((crypto, { VerificationRequestReceived }) => {
    crypto.on(VerificationRequestReceived, (request) => void take(request));
  });

  link.verificationSteps.whenYielding((person) => {
    if (!running?.verification || running.person !== person) return;
    const { promise, resolve } = Promise.withResolvers<VerificationRequest>();
    running.verification.goOnWith(promise);
    running.goOnWith = resolve;
  });

  /** Runs the one verification that there may be at a time. */
  const run = async (isOwn: boolean, open: () => Promise<VerificationRequest>): Promise<CoreVerification> => {
    if (running) throw new CoreError({ kind: "Busy", message: "another verification runs" });
    const place: Running = { isOwn, isCompared: false };
    const leave = (): void => {
      if (running !== place) return;
      running = undefined;
      tellState();
    };
    running = place;
    tellState();
    try {
      const request = await open();
      const outcomeOf = isOwn ? outcomeOfOwn : () => outcomeFor(request.otherUserId);
      const { begin } = link.verificationSteps;
      const verification = await runVerification(request, { begin, outcomeOf, onEnd: leave });
      place.person = request.otherUserId;
      place.verification = verification;
      verification.followStages(({ kind }) => {
        place.isCompared = kind === "Comparing" || kind === "Confirmed";
        tellState();
      });
      return verification;
    } catch (error) {
      leave();
      throw error;
    }
  };

  const shows = async (isTrusted: () => Promise<boolean>): Promise<boolean> => {
    const until = performance.now() + TRUST_WAIT_MS;
    while (!(await isTrusted())) {
      if (performance.now() > until || closing.aborted) return false;
      await pause(TRUST_LOOK_MS, closing);
    }
    return true;
  };

  const outcomeOfOwn = async () => {
    await shows(async () => (await watch.check()).isVerified).catch(() => undefined);
    return "Done" as const;
  };

  const outcomeFor = async (person: string) => {
    const crypto = await link.crypto();
    const isVerified = async () => (await crypto.getUserVerificationStatus(person)).isCrossSigningVerified();
    if (await shows(isVerified)) return "Done";
    const own = await crypto.olmMachine.crossSigningStatus();
    if (!own.hasUserSigning) return "DoneThisDeviceUnverified";
    // A slow homeserver may have yet to take the signature, or to tell of it.
    await crypto.outgoingRequestsManager.doProcessOutgoingRequests();
    await link.learnKeys(person);
    return (await isVerified()) ? "Done" : "DoneTheirDeviceUnverified";
  };

  const accept = async (request: VerificationRequest): Promise<VerificationRequest> => {
    try {
      await request.accept();
      return request;
    } catch (error) {
      // The other side may have heard of it, and would wait.
      request.cancel().catch(() => undefined);
      throw error;
    }
  };
  /** Whoever asks somebody who has asked them accepts that. */
  const askedBy = (person: string): VerificationRequest | undefined =>
    [...incoming.values()].find((entry) => entry.told.userId === person)?.request;

  const taken = (flowId: string): VerificationRequest => {
    const entry = incoming.get(flowId);
    if (!entry) throw new CoreError({ kind: "NotFound", message: "the verification request is gone" });
    return entry.request;
  };

  return {
    state,
    operations: {
      followIncoming(onRequest: (request: IncomingRequest) => void): Follower {
        const close = arrivals.add(onRequest);
        for (const { told } of incoming.values()) if (isHeard(told)) onRequest(told);
        return { close };
      },

      requestVerification: (): Promise<CoreVerification> =>
        run(true, async () => (await link.crypto()).requestOwnUserVerification()),

      async acceptRequest(flowId: string): Promise<CoreVerification> {
        const request = taken(flowId);
        return run(request.isSelfVerification, () => accept(request));
      },

      async declineRequest(flowId: string): Promise<void> {
        await taken(flowId).cancel();
      },

      verifyPerson: (person: string): Promise<CoreVerification> => {
        const ask = async (): Promise<VerificationRequest> => {
          const crypto = await link.crypto();
          const own = await crypto.olmMachine.crossSigningStatus();
          if (!own.hasUserSigning) {
            throw new CoreError({ kind: "DeviceUnverified", message: "this device can't sign other people" });
          }
          await link.learnKeys(person);
          const asked = askedBy(person);
          if (asked) return accept(asked);
          if (!(await crypto.userHasCrossSigningKeys(person))) {
            throw new CoreError({ kind: "NoIdentity", message: "the person has no identity to verify" });
          }
          return crypto.requestVerificationDM(person, await conversationWith(person));
        };
        return run(person === ownId, () => link.verificationSteps.ask(person, ask));
      },

      async withdrawVerification(person: string): Promise<void> {
        await (await link.crypto()).withdrawVerificationRequirement(person);
      },
    },
  };
}
