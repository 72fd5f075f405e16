/*
 * Notes steps in an array to check that writes on one chain never overlap, and that a failure
 * reaches its own caller without stopping the next write.
 */
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { WriteChain } from "./write-chain.ts";

test("writes run one after another, never within the call, and a failure holds up none", async () => {
  const chain = new WriteChain();
  const steps: string[] = [];
  const first = chain.run(async () => {
    steps.push("first starts");
    await setImmediate();
    steps.push("first fails");
    throw new Error("disk full");
  });
  const second = chain.run(async () => {
    steps.push("second");
    return 2;
  });
  steps.push("handed in");
  await expect(first).rejects.toThrow("disk full");
  expect(await second).toBe(2);
  expect(steps).toEqual(["handed in", "first starts", "first fails", "second"]);
});

test("settled waits for writes that are handed in meanwhile", async () => {
  const chain = new WriteChain();
  const steps: string[] = [];
  void chain.run(async () => {
    await setImmediate();
    // Handed in while `settled` already waits for the outer write, so the tail has changed when
    // that wait ends and its loop goes round again.
    void chain.run(async () => {
      await setImmediate();
      steps.push("later write");
    });
  });
  await chain.settled();
  expect(steps).toEqual(["later write"]);
});
