import { setTimeout as sleep } from "node:timers/promises";
import { pathOf, VERIFICATION_STEP } from "./request-nature.ts";
import { Turns } from "./turns.ts";

const TRIES = 5;
const RETRY_MS = 1000;

/**
 * Requests by `send`, where the messages of verifications wait for one another. One that a failing homeserver did not take is
 * sent again before the next goes out: the other device would hear that all is done before it has heard whom to trust.
 */
export function verifyingInOrder(send: typeof fetch): typeof fetch {
  const turns = new Turns();
  /** The encryption layer hands a message out again until it hears that it was taken. */
  let taken: { readonly path: string; readonly answer: Response } | undefined;
  return (resource, init) => {
    const path = pathOf(resource);
    if (!VERIFICATION_STEP.test(path)) return send(resource, init);
    return turns.run("verifying", async () => {
      if (taken?.path === path) return taken.answer.clone();
      for (let tries = 1; ; tries += 1) {
        const answer = await send(resource, init);
        if (answer.ok) taken = { path, answer: answer.clone() };
        const isTaken = answer.status < 500 && answer.status !== 429;
        if (isTaken || tries === TRIES) return answer;
        await answer.body?.cancel();
        await sleep(RETRY_MS);
      }
    });
  };
}
