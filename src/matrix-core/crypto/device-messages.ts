import { Logger } from "../../shared/log.ts";
import type { atOnce } from "../at-once.ts";
import { type BareEvent, record, text, VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SyncAnswer } from "../session/answers.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { isUserId } from "../session/user-ids.ts";
import { answerSteps, VERIFYING } from "./verification-steps.ts";

const log = new Logger("matrix-core/crypto/device-messages");

/** All that somebody has to say to a device who shares no room with the reader: the keys of one that they invite to. */
const OF_STRANGERS = new Set(["m.room.encrypted", "m.room_key.withheld"]);
/** So long nobody's devices are asked for again because they ask for a verification, which they can do without an end. */
const LEARNT_MS = 60_000;

/** The encryption layer goes on with what it began at the answers that it gets, and sees there what has run out. */
const GOES_ON_MS = 60_000;

/**
 * Tells whether the encryption layer has use for an answer. At each one that it gets it writes the device's keys anew, and
 * while nothing happens one comes every few seconds: of those it gets one a minute.
 */
export function keyNews(): (answer: SyncAnswer) => boolean {
  let knownCounts = "";
  let newsAt = Number.NEGATIVE_INFINITY;
  let handedAt = Number.NEGATIVE_INFINITY;
  return (answer) => {
    const { to_device, device_lists, device_one_time_keys_count, device_unused_fallback_key_types } = answer;
    const counts = JSON.stringify([device_one_time_keys_count, device_unused_fallback_key_types]);
    const now = performance.now();
    const lists = [to_device?.events, device_lists?.changed, device_lists?.left];
    if (lists.some((list) => list?.length) || counts !== knownCounts) [knownCounts, newsAt] = [counts, now];
    const isNeeded = now - newsAt < GOES_ON_MS || now - handedAt >= GOES_ON_MS;
    if (isNeeded) handedAt = now;
    return isNeeded;
  };
}

interface DeviceMessagesOptions {
  readonly userId: string;
  /** Whether the reader shares a room with somebody. */
  readonly isMet: (userId: string) => boolean;
  /** Asks for a person's devices. */
  readonly learnKeys: (userId: string) => Promise<void>;
  /** What the encryption layer hears is told one at a time. */
  readonly inTurn: ReturnType<typeof atOnce>;
}

type TakeDeviceMessages = (crypto: SdkCrypto, answer: SyncAnswer) => Promise<readonly string[]>;

/**
 * Gives what hands the encryption layer what a sync answer brought for this device (to-device messages): keys, requests, and
 * whose devices changed. The keys are on the disk when it completes. It gives who sent what could not be opened.
 *
 * A request for a verification from a device that is not known would be dropped without a word. So its sender's devices are
 * asked for, and what belongs to their verifications waits. Nothing else does, as their homeserver may never answer.
 */
export function openDeviceMessages(options: DeviceMessagesOptions): TakeDeviceMessages {
  const { userId, isMet, learnKeys, inTurn } = options;
  const learning = new Map<string, Promise<void>>();

  const isHeard = ({ type, sender }: BareEvent): boolean =>
    sender === userId || OF_STRANGERS.has(type) || (sender !== undefined && isMet(sender));

  /** What the event has to wait for, if anything. */
  const senderLearnt = async (crypto: SdkCrypto, event: BareEvent): Promise<{ learnt?: Promise<void> | undefined }> => {
    const { type, sender = "", content } = event;
    const learnt = type.startsWith(VERIFYING) ? learning.get(sender) : undefined;
    const device = text(content.from_device);
    if (learnt || type !== VERIFICATION_REQUEST || device === undefined) return { learnt };
    const { DeviceId, UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    if (await crypto.olmMachine.getDevice(new UserId(sender), new DeviceId(device))) return {};
    const asking = orNothing(() => learnKeys(sender));
    learning.set(sender, asking);
    const forget = (): void => void learning.delete(sender);
    void asking.then(() => (sender === userId ? forget() : setTimeout(forget, LEARNT_MS).unref()));
    return { learnt: asking };
  };

  return async (crypto, answer) => {
    const events: BareEvent[] = [];
    for (const event of answer.to_device?.events ?? []) {
      if (!isHeard(event)) continue;
      await orNothing(async () => {
        const { learnt } = await senderLearnt(crypto, event);
        if (!learnt) events.push(event);
        void learnt?.then(() =>
          // Without the count the layer makes as many keys again, and soon forgets those that others still get.
          orNothing(() => inTurn(() => hand(crypto, [event], { ...answer, device_lists: {} }, isHeard))),
        );
      });
    }
    return inTurn(() => hand(crypto, events, answer, isHeard));
  };
}

async function hand(
  crypto: SdkCrypto,
  events: readonly BareEvent[],
  answer: Omit<SyncAnswer, "next_batch">,
  isHeard: (event: BareEvent) => boolean,
): Promise<readonly string[]> {
  const { DeviceLists, ProcessedToDeviceEventType, UserId } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const { changed = [], left = [] } = answer.device_lists ?? {};
  const unusedFallbackKeys = answer.device_unused_fallback_key_types;
  const taken = await crypto.olmMachine.receiveSyncChanges(
    JSON.stringify(events),
    new DeviceLists(
      changed.filter(isUserId).map((person) => new UserId(person)),
      left.filter(isUserId).map((person) => new UserId(person)),
    ),
    new Map(Object.entries(answer.device_one_time_keys_count ?? {})),
    unusedFallbackKeys && new Set(unusedFallbackKeys),
  );
  const unheard = new Set<string>();
  let hasSteps = false;
  for (const { rawEvent, type } of taken) {
    await orNothing(() => {
      const event: BareEvent = JSON.parse(rawEvent);
      const { sender } = event;
      if (sender === undefined) return;
      if (type === ProcessedToDeviceEventType.UnableToDecrypt) unheard.add(sender);
      if (event.type.startsWith(VERIFYING)) hasSteps = true;
      const flowId = text(record(event.content)?.transaction_id);
      // It may have come encrypted, and shows only now.
      if (event.type === VERIFICATION_REQUEST && flowId !== undefined && isHeard(event)) {
        crypto.onIncomingKeyVerificationRequest(sender, flowId);
      }
    });
  }
  if (hasSteps) answerSteps(crypto);
  return [...unheard];
}

/**
 * Anybody can send anything to a device. What can't be made sense of is left out: an answer that fails comes again and
 * again, and nothing after it would ever be heard.
 */
async function orNothing(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    log.warn("a message to this device made no sense", { error });
  }
}
