/*
 * Hands requests straight to the listener that `startVerifying` registers, and reads from its
 * state which one the reader would be shown. Changes to the list of ignored people go through the
 * account data of an offline room.
 */
import { VerificationPhase, type VerificationRequest } from "matrix-js-sdk/lib/crypto-api/index.js";
import { expect, onTestFinished, test } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { until } from "../../testing/plain-session.ts";
import { IGNORED } from "../events/ignored.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
import type { CryptoLink } from "./crypto-link.ts";
import type { IdentityWatch } from "./identity-watch.ts";
import { startVerifying } from "./verifying.ts";

test("nobody whom the reader ignores can ask them for a verification, nor anybody before their own devices", async () => {
  const { context, close } = offlineRoom();
  onTestFinished(close);
  let receive: (request: VerificationRequest) => void = () => undefined;
  const crypto = {
    on: (_: string, listener: typeof receive) => {
      receive = listener;
    },
  };
  const link = {
    // Opens at once, and with no event names: `on` above looks at none and just keeps the
    // listener.
    whenOpen: (follower: (...args: unknown[]) => void) => follower(crypto, {}),
    verificationSteps: { whenYielding: () => undefined },
  };
  const names = { distinct: (name: string) => name };
  const { state } = startVerifying(context, link as unknown as CryptoLink, {} as IdentityWatch, async () => "", names);
  const ask = (otherUserId: string) =>
    receive({
      ...{ transactionId: otherUserId, otherUserId, phase: VerificationPhase.Requested, on: () => undefined },
      isSelfVerification: otherUserId === context.userId,
    } as unknown as VerificationRequest);
  const asking = () => state.value?.request?.userId;
  const ignore = (...people: string[]) =>
    takeOwnAccountData(context, IGNORED, { ignored_users: Object.fromEntries(people.map((person) => [person, {}])) });

  ignore("@eve:test");
  ask("@eve:test");
  ask("@ada:test");
  // `take` loads the library before it files a request, so the state follows a little later.
  await until(asking, (person) => person === "@ada:test");
  ignore("@eve:test", "@ada:test");
  expect(asking()).toBeUndefined();
  ignore("@ada:test");
  // Being ignored only hides a request. It kept its place in the order of arrival, so the older of
  // the two comes first again.
  expect(asking()).toBe("@eve:test");
  // Comes last, yet goes ahead of the request that still waits, as it is from the reader's own
  // device.
  ask(context.userId);
  await until(asking, (person) => person === context.userId);
});
