/*
 * Asks for two verification steps five times at once, and checks both the answers and the number
 * of requests.
 */
import { expect, test, vi } from "vitest";
import { verifyingInOrder } from "./verifying-in-order.ts";

test("a step of a verification that is handed out again before its answer has come goes out once", async () => {
  const send = vi.fn<typeof fetch>(async (address) => Response.json({ event_id: String(address).slice(-1) }));
  const ask = verifyingInOrder(send);
  const step = (id: number) => ask(`https://a.org/_matrix/client/v3/rooms/!r/send/m.key.verification.done/${id}`);
  const answers = await Promise.all([1, 1, 2, 2, 2].map(step));
  expect(await Promise.all(answers.map((answer) => answer.json()))).toEqual(
    [1, 1, 2, 2, 2].map((id) => ({ event_id: `${id}` })),
  );
  // A repeated path gets a clone of the last taken answer, so each caller can still read the body.
  expect(send).toHaveBeenCalledTimes(2);
});
