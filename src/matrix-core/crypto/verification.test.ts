import { EventEmitter } from "node:events";
import { VerificationPhase, type VerificationRequest } from "matrix-js-sdk/lib/crypto-api/index.js";
import { expect, it } from "vitest";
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
  verification.followStages((stage) => seen.stages.push(stage));
  return { verification, seen };
}

it("ends a verification that was called off while the reader accepted it", async () => {
  const { seen } = await run({ phase: VerificationPhase.Cancelled, cancellationCode: "m.user" });
  expect(seen).toEqual({ stages: [{ kind: "Cancelled", reason: "m.user" }], ends: 1 });
});

it("fails when the reader's answer can't be sent, and tells the other side", async () => {
  let cancels = 0;
  const comparison = {
    sas: { emoji: [["🐶", "Dog"]] },
    confirm: () => Promise.reject(new Error("no network")),
  };
  const verifier = Object.assign(new EventEmitter(), {
    inner: { emoji: () => [{ symbol: "🐶", description: "Dog" }] },
    getShowSasCallbacks: () => comparison,
    verify: () => new Promise(() => {}),
  });
  const cancel = async (): Promise<void> => {
    cancels += 1;
  };
  const { verification, seen } = await run({ phase: VerificationPhase.Started, verifier, cancel });
  await verification.confirm();
  expect(seen).toEqual({
    stages: [
      { kind: "Comparing", emojis: [{ symbol: "🐶", description: "Dog" }] },
      { kind: "Confirmed" },
      { kind: "Failed", message: "no network" },
    ],
    ends: 1,
  });
  expect(cancels).toBe(1);
});
