import { EventEmitter } from "node:events";
import { type VerificationRequest, VerificationPhase } from "matrix-js-sdk/lib/crypto-api/index.js";
import { expect, it } from "vitest";
import { runVerification } from "./verification.ts";

it("ends a verification that was called off while the reader accepted it", async () => {
  const request = Object.assign(new EventEmitter(), {
    phase: VerificationPhase.Cancelled,
    cancellationCode: "m.user",
  }) as unknown as VerificationRequest;
  let ends = 0;
  const verification = await runVerification(
    request,
    async () => "Done",
    () => {
      ends += 1;
    },
  );
  const stages: unknown[] = [];
  verification.followStages((stage) => stages.push(stage));
  expect(stages).toEqual([{ kind: "Cancelled", reason: "m.user" }]);
  expect(ends).toBe(1);
});
