/*
 * Runs uploads and downloads through watchTransfers with send functions that answer in memory, and
 * looks at the progress, headers and signals that reach them.
 */
import { expect, test } from "vitest";
import { Network } from "./network.ts";
import { transfer, watchTransfers } from "./transfers.ts";

const MEDIA = "https://talvero.test/_matrix/media/v3";

test("tells how far a file has gone up, and of the homeserver with each piece of it", async () => {
  const network = new Network();
  const sent: number[] = [];
  let length: string | null = null;
  const send = watchTransfers(async (_, init) => {
    length = new Headers(init?.headers).get("content-length");
    return new Response(await new Response(init?.body).bytes());
  }, network);
  const file = new Uint8Array(150_000).fill(7);
  const request = () => send(`${MEDIA}/upload`, { method: "POST", body: file });
  const answer = await transfer({ onSent: (bytes) => sent.push(bytes) }, request);
  expect(await answer.bytes()).toEqual(file);
  expect(length).toBe("150000");
  // Each number is what went before a piece of 65,536 bytes. The fourth pull finds 196,608
  // counted, which is cut down to the file's 150,000, and closes the body.
  expect(sent).toEqual([0, 65_536, 131_072, 150_000]);
  expect(network.heardAt).toBeGreaterThan(0);
});

test("the end of a download breaks off no other request that is made on its way", async () => {
  const signals: (AbortSignal | null | undefined)[] = [];
  const send = watchTransfers(async (_, init) => {
    signals.push(init?.signal);
    return new Response();
  }, new Network());
  const end = new AbortController();
  await transfer({ end: end.signal }, async () => {
    await send("https://talvero.test/_matrix/client/v1/auth_metadata", { method: "GET" });
    return send(`${MEDIA}/download/x/y`, { method: "GET" });
  });
  end.abort();
  // The metadata request passes through unchanged, without a signal, although it is made inside
  // the transfer. The download's signal includes the one of the transfer, so it ends with it.
  expect(signals.map((signal) => signal?.aborted)).toEqual([undefined, true]);
});
