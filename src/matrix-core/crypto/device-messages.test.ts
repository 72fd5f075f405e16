/*
 * Checks which sync answers reach the encryption layer and which messages to a device are handed
 * on, held back or dropped. The first test drives the filter for answers with a fake clock. The
 * others send events through the real message handling into a made-up layer that records what it
 * is given, whose devices are asked for and which requests are announced.
 */
import { expect, test, vi } from "vitest";
import { atOnce } from "../at-once.ts";
import { type BareEvent, type MatrixEvent, record, VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { keyNews, openDeviceMessages } from "./device-messages.ts";

test("while nothing happens the encryption layer gets an answer a minute, and for a while after news every one", () => {
  vi.useFakeTimers();
  const isNeeded = keyNews();
  const quiet = { next_batch: "1", device_one_time_keys_count: { signed_curve25519: 50 } };
  /** How many of the answers of some minutes are handed on, one of which comes every six seconds. */
  const handedIn = (minutes: number): number => {
    let handed = 0;
    // Ten answers a minute: 60 seconds in steps of 6.
    for (let second = 0; second < 60 * minutes; second += 6) {
      vi.advanceTimersByTime(6000);
      if (isNeeded(quiet)) handed += 1;
    }
    return handed;
  };
  // The first answer counts as news, because no key counts are known yet. The two minutes after it
  // let that run out.
  isNeeded(quiet);
  handedIn(2);
  // Of 600 answers every tenth is handed on, as 60 seconds must have passed since the last one.
  expect(handedIn(60)).toBe(60);
  for (const more of [
    { to_device: { events: [{ type: "m.room.encrypted", content: {} }] } },
    { device_lists: { changed: ["@ada:x"] } },
    { device_lists: { left: ["@ada:x"] } },
    { device_one_time_keys_count: { signed_curve25519: 49 } },
    { device_unused_fallback_key_types: [] },
  ]) {
    expect(isNeeded({ ...quiet, ...more })).toBe(true);
    // After news in a list, the answers at 6 to 54 seconds are handed on and the one at 60 is not,
    // which makes 9. Where the counts differed, their return to the quiet ones is news again, and
    // all 10 go through.
    expect(handedIn(1)).toBeGreaterThanOrEqual(9);
    handedIn(2);
  }
  vi.useRealTimers();
});

const [KIM, BEN, EVE] = ["@kim:a.org", "@ben:b.org", "@eve:c.org"];

/** Takes messages for Kim, who shares a room with Ben. `learn` answers the question for somebody's devices. */
function device(learn: () => Promise<void>) {
  const handed: string[] = [];
  const asked: string[] = [];
  const announced: string[] = [];
  const counts = new Set<number | undefined>();
  const crypto = {
    olmMachine: {
      // No device is ever known, so a request has to wait until its sender's devices are asked
      // for.
      getDevice: async () => undefined,
      outgoingRequests: async () => [],
      receiveSyncChanges: async (events: string, _: unknown, keys: ReadonlyMap<string, number>) => {
        counts.add(keys.get("signed_curve25519"));
        const taken: MatrixEvent[] = JSON.parse(events);
        handed.push(...taken.map(({ sender, type }) => `${sender} ${type.split(".").at(-1)}`));
        // Lays `inner` over the event, as if an encrypted one had been opened and showed what it
        // held.
        return taken.map(({ content, ...event }) => ({
          rawEvent: JSON.stringify({ content, ...event, ...record(content.inner) }),
        }));
      },
    },
    outgoingRequestsManager: { doProcessOutgoingRequests: async () => undefined },
    onIncomingKeyVerificationRequest: (sender: string) => announced.push(sender),
  } as unknown as SdkCrypto;
  const learnKeys = (person: string): Promise<void> => {
    asked.push(person);
    return learn();
  };
  const take = openDeviceMessages({ userId: KIM, isMet: (person) => person === BEN, learnKeys, inTurn: atOnce(1) });
  const quiet = { next_batch: "1", device_one_time_keys_count: { signed_curve25519: 50 } };
  const hear = (...events: BareEvent[]) => take(crypto, { ...quiet, to_device: { events } });
  return { hear, handed, asked, announced, counts };
}
/**
 * Without `from_device` nobody's devices would be asked for, and the request would go straight on.
 */
const request = (sender: string) => ({
  ...{ type: VERIFICATION_REQUEST, sender },
  content: { from_device: "D", transaction_id: "1" },
});

test("a request for a verification waits for its sender's devices with what belongs to it, and holds up nothing else", async () => {
  const answered = Promise.withResolvers<void>();
  const { hear, handed, asked, announced, counts } = device(() => answered.promise);
  const key = { type: "m.room.encrypted", sender: BEN, content: {} };
  // The key is handed on although the request before it still waits.
  await hear(request(BEN), key);
  // The cancel belongs to a verification of Ben's, so it waits as well; handed on first, it would
  // overtake its request.
  await hear({ type: "m.key.verification.cancel", sender: BEN, content: { transaction_id: "1" } }, request(BEN), key);
  expect(handed).toEqual([`${BEN} encrypted`, `${BEN} encrypted`]);
  answered.resolve();
  await vi.waitFor(() => expect(handed.slice(2)).toEqual([`${BEN} request`, `${BEN} cancel`, `${BEN} request`]));
  // Ben's homeserver could have him ask without an end.
  await hear(request(BEN));
  // Three requests, one question: Ben stays noted for a minute after the answer.
  expect(asked).toEqual([BEN]);
  expect(announced[0]).toBe(BEN);
  // What was held back also came with the count of 50; otherwise `undefined` would be in the set.
  expect([...counts]).toEqual([50]);
});

test("whoever shares no room with the reader has nothing asked, and asks for nothing", async () => {
  const { hear, handed, asked, announced } = device(async () => undefined);
  // Encrypted messages are let in from strangers too, so the request inside shows only after the
  // layer has opened it, and must be stopped there.
  const wrapped = { type: "m.room.encrypted", sender: EVE, content: { inner: request(EVE) } };
  await hear(request(EVE), { type: "m.room_key_request", sender: EVE, content: {} }, wrapped, request(KIM));
  await vi.waitFor(() => expect(announced).toEqual([KIM]));
  // Eve's bare request and key request never reach the layer. Kim's own request does, though she
  // isn't among those met.
  expect([handed.toSorted(), asked]).toEqual([[`${EVE} encrypted`, `${KIM} request`], [KIM]]);
});
