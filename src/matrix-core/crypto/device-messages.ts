import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { type BareEvent, record, text, VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SyncAnswer } from "../session/answers.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { isUserId } from "../session/user-ids.ts";

const log = new Logger("matrix-core/crypto/device-messages");

/** How long the devices of those who ask for a verification may take to be known. */
const LEARNING_MS = 3000;
/**
 * After a wait in vain nobody's devices may take so long for a while: anybody can ask, from a homeserver that never answers,
 * and would hold up all that others say.
 */
const HURRY_MS = 300;
const HURRIED_MS = 60_000;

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

type TakeDeviceMessages = (crypto: SdkCrypto, answer: SyncAnswer) => Promise<readonly string[]>;

/**
 * Gives what hands the encryption layer what a sync answer brought for this device (to-device messages): keys, requests, and
 * whose devices changed. The keys are on the disk when it completes. `learnKeys` asks for a person's devices. It gives who sent
 * what could not be opened.
 */
export function openDeviceMessages(learnKeys: (userId: string) => Promise<void>): TakeDeviceMessages {
  let hurriesUntil = 0;
  const patiently = async (learning: Promise<unknown>): Promise<void> => {
    const hurries = Date.now() < hurriesUntil;
    const isLearnt = await within(hurries ? HURRY_MS : LEARNING_MS, learning);
    if (!isLearnt && !hurries) hurriesUntil = Date.now() + HURRIED_MS;
  };
  return (crypto, answer) => takeMessages(crypto, answer, learnKeys, patiently);
}

async function takeMessages(
  crypto: SdkCrypto,
  answer: SyncAnswer,
  learnKeys: (userId: string) => Promise<void>,
  patiently: (learning: Promise<unknown>) => Promise<void>,
): Promise<readonly string[]> {
  const { DeviceId, DeviceLists, ProcessedToDeviceEventType, UserId } = await import(
    "@matrix-org/matrix-sdk-crypto-wasm"
  );
  const { to_device: { events = [] } = {}, device_lists: { changed = [], left = [] } = {} } = answer;

  const asked = new Set<string>();
  /** A request from a device whose keys are not known would be dropped without a word. */
  const knowSender = async ({ type, sender, content }: BareEvent): Promise<void> => {
    const device = text(content.from_device);
    if (type !== VERIFICATION_REQUEST || sender === undefined || device === undefined) return;
    const known = await crypto.olmMachine.getDevice(new UserId(sender), new DeviceId(device));
    if (known || asked.has(sender)) return;
    asked.add(sender);
    await learnKeys(sender);
  };

  const hearRequest = ({ type, sender, content }: BareEvent): void => {
    const flowId = text(record(content)?.transaction_id);
    if (type !== VERIFICATION_REQUEST || sender === undefined || flowId === undefined) return;
    crypto.onIncomingKeyVerificationRequest(sender, flowId);
  };

  // A sender's own server may never answer. The sync doesn't wait for it.
  await patiently(Promise.all(events.map((event) => orNothing(() => knowSender(event)))));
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
  for (const { rawEvent, type } of taken) {
    await orNothing(() => {
      const event: BareEvent = JSON.parse(rawEvent);
      if (type === ProcessedToDeviceEventType.UnableToDecrypt && event.sender !== undefined) unheard.add(event.sender);
      hearRequest(event);
    });
  }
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
