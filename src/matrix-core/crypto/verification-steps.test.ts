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
      getVerificationRequest: (_: unknown, flowId: string) => (known.has(flowId) ? {} : undefined),
      getVerificationRequests: () => [],
      getDevice: async () => undefined,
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
  const asking = ask("@ben:b.org", () => sent.promise);
  say("$ready", "@ben:b.org", "m.key.verification.ready", answer("$mine"));
  const request = { msgtype: VERIFICATION_REQUEST, to: "@kim:a.org", from_device: "D" };
  say("$theirs", "@eve:c.org", "m.room.message", request);
  say("$cancel", "@eve:c.org", "m.key.verification.cancel", answer("$theirs"));
  say("$theirs", "@eve:c.org", "m.room.message", request);
  say("$others", "@eve:c.org", "m.room.message", { ...request, to: "@ben:b.org" });
  await vi.waitFor(() => expect(asked).toEqual(["@eve:c.org"]));
  known.add("$mine");
  sent.resolve();
  await asking;
  await vi.waitFor(() => expect(handed).toEqual(["$ready"]));
  learnt.resolve();
  await vi.waitFor(() => expect(handed).toEqual(["$ready", "$theirs", "$cancel"]));
});
