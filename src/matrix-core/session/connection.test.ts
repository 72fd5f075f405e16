/*
 * Checks over local HTTP how a connection sorts failures, when it holds or repeats requests, how
 * it splits key uploads and what counts as hearing from the homeserver. Where a ready answer or a
 * cut line is enough, a test uses the proxy with `intercept` and `disconnect`; where the pace of
 * an answer or the raw uploads matter, it runs a small server of its own. Clean-up is registered
 * as soon as both ends exist, and closes the connection before the server.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { connect } from "./connection.ts";
import { Network } from "./network.ts";

// The status alone doesn't decide the kind. A 404 is "NotOffered" with M_UNRECOGNIZED or a web
// page, but "NotFound" with M_NOT_FOUND; a 502 is "Server" with a page, but "OtherServer" when the
// homeserver itself reports a failed make_join.
test.each<[kind: string, answer: string, status: number, body: object | string]>([
  ["NotOffered", "an unknown address", 404, { errcode: "M_UNRECOGNIZED" }],
  ["NotOffered", "an unknown address, on an older homeserver", 400, { errcode: "M_UNRECOGNIZED" }],
  ["NotOffered", "an address that takes other methods", 405, { errcode: "M_UNRECOGNIZED" }],
  ["NotOffered", "a page of the server before the homeserver", 404, "<h1>404 Not Found</h1>"],
  ["NotFound", "something that is not there", 404, { errcode: "M_NOT_FOUND" }],
  ["Forbidden", "something that is not for the reader", 403, { errcode: "M_FORBIDDEN" }],
  ["Failed", "a faulty request", 400, { errcode: "M_BAD_JSON" }],
  ["Server", "a broken homeserver", 502, "<h1>Bad Gateway</h1>"],
  ["OtherServer", "a room whose server doesn't answer", 502, { errcode: "M_UNKNOWN", error: "Failed to make_join" }],
  ["Refused", "rules to agree to", 403, { errcode: "M_CONSENT_NOT_GIVEN", error: "Agree to the rules first." }],
])("%s: %s", async (kind, _, status, body) => {
  const server = await openHomeserverProxy("http://127.0.0.1:9");
  const connection = connect({ baseUrl: server.address });
  onTestFinished(async () => {
    connection.close();
    await server.close();
  });
  server.intercept(() => ({ status, body }));
  await expect(connection.request("GET", "/anything")).rejects.toMatchObject({ kind });
  // A download asks for a raw body, yet its failures must be sorted in the same way as those of a
  // plain request.
  await expect(connection.download("/anything")).rejects.toMatchObject({ kind });
});

test("asks nothing of the homeserver before it may begin", async () => {
  const server = await openHomeserverProxy("http://127.0.0.1:9");
  const shown = Promise.withResolvers<void>();
  const connection = connect({ baseUrl: server.address, begin: shown.promise });
  onTestFinished(async () => {
    connection.close();
    await server.close();
  });
  let isShown = false;
  // Read when the request arrives, so the answer itself tells whether it was sent too early: it
  // would then carry false.
  server.intercept(() => ({ status: 200, body: { isShown } }));
  const answer = connection.request("GET", "/anything");
  // Gives a request that didn't wait for `begin` the time to arrive while the flag is still false.
  await sleep(50);
  isShown = true;
  shown.resolve();
  expect(await answer).toEqual({ isShown: true });
});

test("hands in the keys to write to a new device with before others hear of it, and each once", async () => {
  const uploads: object[] = [];
  const server = createServer(async (question, answer) => {
    uploads.push(JSON.parse((await question.toArray()).join("")));
    answer.end("{}");
  });
  // Port 0 lets the system choose a free port, which is read back from `address()` afterwards.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const connection = connect({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
  onTestFinished(() => {
    connection.close();
    server.close();
  });
  const [device_keys, one_time_keys, fallback_keys] = [{ device_id: "A" }, { "signed_curve25519:A": {} }, {}];
  const upload = (body: object) => connection.request("POST", "/keys/upload", { body });
  await upload({ device_keys, one_time_keys, fallback_keys });
  const others = { "signed_curve25519:B": {} };
  await upload({ one_time_keys: others });
  // Two calls make three uploads. The first is split: one-time and fallback keys go ahead, and
  // `device_keys`, by which others learn of the device, follow alone. In the other order someone
  // could find the device before there is a key to write to it with. The second call has no
  // `device_keys` and goes out whole.
  expect(uploads).toEqual([{ one_time_keys, fallback_keys }, { device_keys }, { one_time_keys: others }]);
});

test("holds the steps of a verification until the network is back", async () => {
  const server = await openHomeserverProxy("http://127.0.0.1:9");
  const connection = connect({ baseUrl: server.address });
  onTestFinished(async () => {
    connection.close();
    await server.close();
  });
  server.intercept(() => ({ status: 200, body: {} }));
  server.disconnect();
  const steps = ["/sendToDevice/m.key.verification.mac/1", "/rooms/!a:b.c/send/m.key.verification.mac/1"];
  // Sent while the line is cut and left pending; awaiting them here would never end, as the line
  // is restored further down.
  const sent = Promise.all(steps.map((path) => connection.request("PUT", path, { body: {} })));
  // An ordinary message fails while the line is still cut. This shows that the cut works and that
  // not every PUT is held.
  await expect(connection.request("PUT", "/rooms/!a:b.c/send/m.room.message/1")).rejects.toThrow();
  server.connect();
  expect(await sent).toEqual([{}, {}]);
});

test("takes a page of the network's own for no answer, and hands a key on once the homeserver answers", async () => {
  const server = await openHomeserverProxy("http://127.0.0.1:9");
  const network = new Network();
  const connection = connect({ baseUrl: server.address, network });
  onTestFinished(async () => {
    connection.close();
    await server.close();
  });
  server.intercept(() => ({ status: 200, body: "<h1>Log in to go on</h1>" }));
  await expect(connection.request("GET", "/anything")).rejects.toMatchObject({ kind: "Network" });
  await expect(connection.download("/media/download/x/file")).rejects.toMatchObject({ kind: "Network" });
  // A page with status 200 is rejected before the network is told of an answer, so the time stays
  // at its initial 0.
  expect(network.heardAt).toBe(0);
  const key = connection.request("PUT", "/sendToDevice/m.room.encrypted/1", { body: {} });
  // The request and the download above were the first two, so the third is the key's first
  // attempt. Only after it has met the page may the answers change, or the test would not show
  // that the key is sent again.
  await expect.poll(() => server.requests.length).toBe(3);
  server.intercept(() => ({ status: 200, body: {} }));
  expect(await key).toEqual({});
});

test("hears of the homeserver as long as an answer comes in", async () => {
  const rest = Promise.withResolvers<void>();
  const server = createServer(async (_, answer) => {
    // Half of the JSON goes out now and the rest only when the test allows it, which keeps the
    // answer under way.
    answer.write('{"next_batch"');
    await rest.promise;
    answer.end(':"1"}');
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const network = new Network();
  const connection = connect({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, network });
  onTestFinished(() => {
    connection.close();
    server.close();
  });
  const answer = connection.request("GET", "/sync");
  await expect.poll(() => network.heardAt).toBeGreaterThan(0);
  await sleep(50);
  // Taken after the first half was heard and before the rest is released, so only the later part
  // of the answer can move `heardAt` past it.
  const before = performance.now();
  rest.resolve();
  expect(await answer).toEqual({ next_batch: "1" });
  expect(network.heardAt).toBeGreaterThan(before);
});

test("brings a file over a slow line, and waits for none of which nothing comes any more", async () => {
  const server = createServer(async ({ url }, answer) => {
    for (let piece = 0; piece < 8; piece += 1) {
      answer.write("piece");
      // The slow file takes about 8 × 300 ms = 2.4 s, longer than the 2 s given below, but no
      // pause comes near that. The other pauses for 3 s after each piece and exceeds it at once.
      // So the limit must count the silence since the last piece, not the whole download.
      await sleep(url?.endsWith("slow") ? 300 : 3000);
    }
    answer.end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const connection = connect({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
  onTestFinished(() => {
    connection.close();
    server.close();
  });
  const load = (name: string) => connection.download(`/media/download/x/${name}`, { timeoutMs: 2000 });
  // The expectation is attached before the slow file is awaited, because this download fails while
  // that one is still loading.
  const silent = expect(load("silent")).rejects.toMatchObject({ kind: "Network" });
  // Eight pieces of five bytes each make 40: nothing was lost.
  expect(await load("slow")).toHaveLength(40);
  await silent;
});
