/*
 * Tries out how room events get from `take` to the encryption layer. One test puts a hand-made
 * layer there that writes down what it is given, and holds turns open with promises to see what
 * waits for what. The other runs a real OlmMachine with the device keys of a second one, and sends
 * bursts of requests to count what is heard, learnt and called off.
 */
import {
  DeviceId,
  initAsync,
  OlmMachine,
  RequestType,
  type RoomMessageRequest,
  UserId,
} from "@matrix-org/matrix-sdk-crypto-wasm";
import { expect, test, vi } from "vitest";
import { atOnce } from "../at-once.ts";
import { type MatrixEvent, VERIFICATION_REQUEST } from "../matrix-event.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { openVerificationSteps } from "./verification-steps.ts";

test("people's steps reach the encryption layer in their order, and not before it knows of what they answer", async () => {
  const known = new Set<string>();
  const handed: string[] = [];
  const crypto = {
    olmMachine: {
      // A flow is known once its request was handed in or the test says so. A step of an unknown
      // flow is dropped, and so is a request of a known one.
      getVerificationRequest: (_: unknown, flowId: string) => (known.has(flowId) ? {} : undefined),
      getVerificationRequests: () => [],
      getDevice: async () => ({}),
      outgoingRequests: async () => [],
      receiveVerificationEvent: async (step: string) => {
        const { event_id, type }: MatrixEvent = JSON.parse(step);
        if (type === "m.room.message") known.add(event_id);
        handed.push(event_id);
      },
    },
    outgoingRequestsManager: { doProcessOutgoingRequests: async () => undefined },
    onIncomingKeyVerificationRequest: () => undefined,
  } as unknown as SdkCrypto;
  const asked: string[] = [];
  // While this is open, the turn of whoever sent `$theirs` stands still in `learnKeys`, and
  // `$cancel` waits behind it.
  const learnt = Promise.withResolvers<void>();
  const { take, ask } = openVerificationSteps({
    userId: "@kim:a.org",
    crypto: async () => crypto,
    learnKeys: (person) => {
      asked.push(person);
      return learnt.promise;
    },
    inTurn: atOnce(1),
  });
  const say = (event_id: string, sender: string, type: string, content: object) =>
    take("!room:a.org", { event_id, sender, type, content: { ...content }, origin_server_ts: Date.now() });
  const answer = (to: string) => ({ "m.relates_to": { rel_type: "m.reference", event_id: to } });

  const sent = Promise.withResolvers<void>();
  // Holds this person's turn until `sent` resolves, so that `$ready` has to wait.
  const asking = ask("@ben:b.org", () => sent.promise);
  say("$ready", "@ben:b.org", "m.key.verification.ready", answer("$mine"));
  const request = { msgtype: VERIFICATION_REQUEST, to: "@kim:a.org", from_device: "D" };
  say("$theirs", "@eve:c.org", "m.room.message", request);
  say("$cancel", "@eve:c.org", "m.key.verification.cancel", answer("$theirs"));
  say("$theirs", "@eve:c.org", "m.room.message", request);
  // Meant for somebody else, it is dropped before it could replace `$theirs` as the newest
  // request.
  say("$others", "@eve:c.org", "m.room.message", { ...request, to: "@ben:b.org" });
  await vi.waitFor(() => expect(asked).toEqual(["@eve:c.org"]));
  // Has to come before `sent` resolves: `$ready` is looked up right after that, and would be
  // dropped while `$mine` is unknown.
  known.add("$mine");
  sent.resolve();
  await asking;
  await vi.waitFor(() => expect(handed).toEqual(["$ready"]));
  learnt.resolve();
  await vi.waitFor(() => expect(handed).toEqual(["$ready", "$theirs", "$cancel"]));
});

test("of the requests that come together from one person the last counts, and each is called off once", async () => {
  await initAsync();
  const olmMachine = await OlmMachine.initialize(new UserId("@kim:a.org"), new DeviceId("K"));
  const hers = await OlmMachine.initialize(new UserId("@eve:c.org"), new DeviceId("E"));
  // This upload is never sent. Its body only supplies the device keys that `learnKeys` gives as
  // the answer to a key query.
  const upload = (await hers.outgoingRequests()).find(({ type }) => type === RequestType.KeysUpload);
  const { device_keys: keys } = JSON.parse(upload && "body" in upload ? `${upload.body}` : "{}");
  await olmMachine.updateTrackedUsers([new UserId("@eve:c.org")]);
  const sent: string[] = [];
  const heard: string[] = [];
  const crypto = {
    olmMachine,
    outgoingRequestProcessor: {
      makeOutgoingRequest: async (request: RoomMessageRequest) => void sent.push(request.event_type),
    },
    outgoingRequestsManager: { doProcessOutgoingRequests: async () => undefined },
    onIncomingKeyVerificationRequest: (_: string, flowId: string) => heard.push(flowId),
  } as unknown as SdkCrypto;
  const learnKeys = vi.fn(async () => {
    const { id, type } = olmMachine.queryKeysForUsers([new UserId("@eve:c.org")]);
    await olmMachine.markRequestAsSent(id, type, JSON.stringify({ device_keys: { "@eve:c.org": { E: keys } } }));
  });
  const steps = { userId: "@kim:a.org", crypto: async () => crypto, learnKeys, inTurn: atOnce(1) };
  const { take } = openVerificationSteps(steps);
  const ask = (event_id: string): void => {
    const content = { msgtype: VERIFICATION_REQUEST, to: "@kim:a.org", from_device: "E", methods: ["m.sas.v1"] };
    const request = { event_id, type: "m.room.message", sender: "@eve:c.org", origin_server_ts: Date.now() };
    take("!room:a.org", { ...request, content: { ...content, body: "" } });
  };
  for (const round of [1, 2, 3, 4]) {
    // All twenty are taken before the first turn looks at which is the newest, so nineteen stop
    // there and never reach `learnKeys`.
    for (let each = 1; each <= 20; each += 1) ask(`$${round}-${each}`);
    await vi.waitFor(() => expect(heard).toHaveLength(round));
  }
  expect(heard).toEqual(["$1-20", "$2-20", "$3-20", "$4-20"]);
  expect(learnKeys).toHaveBeenCalledTimes(4);
  // The first round finds nothing to end, and each of the three after it calls off the one request
  // left from the round before.
  expect(sent).toEqual(Array(3).fill("m.key.verification.cancel"));
});
