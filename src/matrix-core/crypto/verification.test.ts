/*
 * Runs `runVerification` on hand-made requests, each an event emitter with just the fields that a
 * test needs. No change event is ever sent, so the stages come from the request's state at the
 * start, from the reader's answer or from the timer.
 */
import { EventEmitter } from "node:events";
import { VerificationPhase, type VerificationRequest } from "matrix-js-sdk/lib/crypto-api/index.js";
import { expect, it, vi } from "vitest";
import { runVerification } from "./verification.ts";

/** Runs a request that stands as the test says; gives what is told of it, and how often it ended. */
async function run(request: object) {
  const seen = { stages: [] as unknown[], ends: 0 };
  const verification = await runVerification(
    Object.assign(new EventEmitter(), request) as unknown as VerificationRequest,
    {
      begin: async () => undefined,
      outcomeOf: async () => "Done",
      onEnd: () => {
        seen.ends += 1;
      },
    },
  );
  // Follows only after the first look at the request, so the list begins with the stage that holds
  // by then.
  verification.followStages((stage) => seen.stages.push(stage));
  return { verification, seen };
}

it("ends a verification that was called off while the reader accepted it", async () => {
  const { seen } = await run({ phase: VerificationPhase.Cancelled, cancellationCode: "m.user" });
  expect(seen).toEqual({ stages: [{ kind: "Cancelled", reason: "m.user" }], ends: 1 });
});

/** A request whose emoji are on the screen, and how often it was called off. */
function compared(isOut = false) {
  const verifier = Object.assign(new EventEmitter(), {
    inner: { emoji: () => [{ symbol: "🐶", description: "Dog" }], timedOut: () => isOut },
    // The callbacks are there from the start, so the emoji are shown without waiting for the
    // verifier's event.
    getShowSasCallbacks: () => ({
      sas: { emoji: [["🐶", "Dog"]] },
      confirm: () => Promise.reject(new Error("no network")),
    }),
    // Never settles, so that a failure can only come from `confirm` or from the time running out.
    verify: () => new Promise(() => {}),
  });
  return { phase: VerificationPhase.Started, verifier, cancel: vi.fn(async () => undefined) };
}
const shown = { kind: "Comparing", emojis: [{ symbol: "🐶", description: "Dog" }] };

it("fails when the reader's answer can't be sent, and tells the other side", async () => {
  const request = compared();
  const { verification, seen } = await run(request);
  await verification.confirm();
  const failure = { kind: "Failed", message: "no network" };
  // `Confirmed` is told before the answer is sent, so it stands in the list even though sending
  // fails.
  expect(seen).toEqual({ stages: [shown, { kind: "Confirmed" }, failure], ends: 1 });
  expect(request.cancel).toHaveBeenCalledOnce();
});

it("leaves no emoji on the screen that can't be confirmed any more", async () => {
  const request = compared(true);
  const { seen } = await run(request);
  // The failure comes with the timer's first look, 1000 ms after the emoji are shown.
  await vi.waitFor(() => expect(seen.stages).toMatchObject([shown, { kind: "Failed" }]));
  expect(request.cancel).toHaveBeenCalledOnce();
});
