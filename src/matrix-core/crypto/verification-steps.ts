import type { VerificationRequest } from "matrix-js-sdk/lib/crypto-api/index.js";
import { Logger } from "../../shared/log.ts";
import type { atOnce } from "../at-once.ts";
import { type MatrixEvent, relationOf, text, VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { Turns } from "../session/turns.ts";

const log = new Logger("matrix-core/crypto/verification-steps");

export const VERIFYING = "m.key.verification.";
/** So long a request can be accepted. */
const LASTS_MS = 600_000;

interface VerificationStepsOptions {
  readonly userId: string;
  readonly crypto: () => Promise<SdkCrypto>;
  /** Asks for a person's identity and devices. */
  readonly learnKeys: (userId: string) => Promise<void>;
  /** What the encryption layer hears is told one at a time. */
  readonly inTurn: ReturnType<typeof atOnce>;
}

/** Hears of somebody who has asked as well: the reader's own request gives way to theirs, which comes next. */
type YieldFollower = (person: string) => void;

export interface VerificationSteps {
  /** Hands on an event of a room if it belongs to a verification of the reader's. */
  take(roomId: string, event: MatrixEvent): void;
  /** Asks a person, whose answer can come before the homeserver's and waits for it. */
  ask<Result>(person: string, question: () => Promise<Result>): Promise<Result>;
  /** For the family that asks, while it starts. */
  whenYielding(follower: YieldFollower): void;
  /** Begins to compare emoji, unless the other side has begun. */
  begin(request: VerificationRequest): Promise<void>;
}

/**
 * Sends the encryption layer's own steps at once, and then what else it has to send. Among that they would wait for questions
 * that a slow homeserver takes a minute to answer.
 */
export function answerSteps({ olmMachine, outgoingRequestProcessor, outgoingRequestsManager }: SdkCrypto): void {
  const answer = async (): Promise<void> => {
    const { RoomMessageRequest, ToDeviceRequest } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    for (const request of await olmMachine.outgoingRequests()) {
      const isStep = request instanceof RoomMessageRequest || request instanceof ToDeviceRequest;
      if (isStep && request.event_type.startsWith(VERIFYING))
        await outgoingRequestProcessor.makeOutgoingRequest(request);
    }
    await outgoingRequestsManager.doProcessOutgoingRequests();
  };
  answer().catch((error: unknown) => log.warn("a step of a verification could not be answered", { error }));
}

/**
 * The steps of verifications on their way to the encryption layer. It drops a step that comes before its time, and takes two
 * beginnings for an attack. So each person's steps in rooms go in their order, and wait where it has to learn a device first.
 */
export function openVerificationSteps(options: VerificationStepsOptions): VerificationSteps {
  const { userId, crypto, learnKeys, inTurn } = options;
  const turns = new Turns();
  /** Of several requests that wait for their sender's devices only the last one counts. */
  const newest = new Map<string, string>();
  let yielding: YieldFollower = () => undefined;

  /**
   * Ends what runs with a person who asks, as the encryption layer would call off their request too: a restart of their app may
   * have left it. Gives whether the request has to give way itself. Of two that cross each other both sides go on with that of
   * the person whose id comes first; one of the reader's in another room may not be seen at all.
   */
  const isOutdone = async (opened: SdkCrypto, roomId: string, person: string): Promise<boolean> => {
    const { UserId, VerificationRequestPhase } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    for (const other of opened.olmMachine.getVerificationRequests(new UserId(person))) {
      // It would be called off once more.
      if (other.isCancelled() || other.isDone()) continue;
      if (other.phase() === VerificationRequestPhase.Created) {
        if (other.roomId?.toString() === roomId && userId < person) return true;
        yielding(person);
      }
      const end = other.cancel();
      if (end) opened.outgoingRequestProcessor.makeOutgoingRequest(end).catch(() => undefined);
    }
    return false;
  };

  const hand = async (roomId: string, event: MatrixEvent, isRequest: boolean): Promise<void> => {
    const { event_id, type, sender, content, origin_server_ts } = event;
    const opened = await crypto();
    const { DeviceId, RoomId, UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    const { olmMachine } = opened;
    const flowId = isRequest ? event_id : (relationOf(content)?.target ?? "");
    const runs = olmMachine.getVerificationRequest(new UserId(sender), flowId) !== undefined;
    // What belongs to none is nobody's business, and a request that came again would end itself.
    if (isRequest === runs) return;
    const device = text(content.from_device);
    const isKnown = async (id: string) =>
      (await olmMachine.getDevice(new UserId(sender), new DeviceId(id))) !== undefined;
    // Without the identity only the device would be verified.
    if (isRequest || (device !== undefined && !(await isKnown(device)))) await learnKeys(sender);
    // The encryption layer hears nothing of a device that nobody knows, and what runs is not to give way to that.
    if (isRequest && (device === undefined || !(await isKnown(device)) || (await isOutdone(opened, roomId, sender))))
      return;
    const step = JSON.stringify({ event_id, type, sender, content, origin_server_ts });
    await inTurn(() => olmMachine.receiveVerificationEvent(step, new RoomId(roomId)));
    if (isRequest) opened.onIncomingKeyVerificationRequest(sender, event_id);
    answerSteps(opened);
  };

  return {
    take(roomId, event) {
      const { type, sender, content } = event;
      const isRequest = type === "m.room.message" && content.msgtype === VERIFICATION_REQUEST;
      if (!isRequest && !type.startsWith(VERIFYING)) return;
      if (sender === userId || event.state_key !== undefined) return;
      if (isRequest && (content.to !== userId || Date.now() - event.origin_server_ts > LASTS_MS)) return;
      if (isRequest) newest.set(sender, event.event_id);
      const isNewest = () => newest.get(sender) === event.event_id;
      turns
        .run(sender, async () => {
          if (isRequest && !isNewest()) return;
          await hand(roomId, event, isRequest);
        })
        .finally(() => isNewest() && newest.delete(sender))
        .catch((error: unknown) => log.warn("a step of a verification could not be taken", { error }));
    },

    ask: (person, question) => turns.run(person, question),

    whenYielding(follower) {
      yielding = follower;
    },

    async begin({ otherUserId, transactionId = "" }) {
      const { olmMachine, outgoingRequestProcessor } = await crypto();
      const { UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
      const begun = await inTurn(async () => {
        const request = olmMachine.getVerificationRequest(new UserId(otherUserId), transactionId);
        return request?.isReady() ? request.startSas() : undefined;
      });
      if (begun) await outgoingRequestProcessor.makeOutgoingRequest(begun[1]);
    },
  };
}
