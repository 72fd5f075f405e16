/*
 * Drives a real child process through `startChildProgram` and a `PortRelay`, with the tests
 * playing the page's part. Each test starts the echo script and hands it one end of a port pair.
 * Channel messages come back through a queue, port texts through the object given to `joinPage`.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterAll, expect, it } from "vitest";
import { NODE_BASE64 } from "../child/node-base64.ts";
import { portWriter, readPortText } from "../child/port-codec.ts";
import type { ChildProgram } from "../interface.ts";
import { PortRelay } from "../ports/port-relay.ts";
import { startChildProgram } from "./child-program.ts";

const folder = mkdtempSync(join(tmpdir(), "talvero-child-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** A program that sends each message back, listens to its ports only when told, and echoes on them. */
const ECHO = `
import { openParentChannel } from ${JSON.stringify(resolve(import.meta.dirname, "../child/parent-channel.ts"))};
let port;
const channel = openParentChannel((message, ports) => {
  if (ports.length > 0) port = ports[0];
  if (message === "exit") channel.sent().then(() => process.exit(7));
  if (message === "listen") port.listen((got) => port.post({ echo: got }), () => channel.post("port closed"));
  channel.post(message);
});
`;

/**
 * Allows one waiting `next` at a time, since `wake` holds a single resolver. Messages that come
 * while nobody waits stay in `come`, in order.
 */
function startEcho(relay: PortRelay): ChildProgram & { next(): Promise<unknown> } {
  const script = join(folder, "echo.mjs");
  writeFileSync(script, ECHO);
  const child = startChildProgram(script, relay);
  const come: unknown[] = [];
  let wake = (): void => undefined;
  child.onMessage((message) => {
    come.push(message);
    wake();
  });
  const next = async (): Promise<unknown> => {
    while (come.length === 0) await new Promise<void>((done) => (wake = done));
    return come.shift();
  };
  return { ...child, next };
}

it("joins a page and a child by a port that keeps early messages, bytes and the close", async () => {
  const relay = new PortRelay();
  const child = startEcho(relay);
  const { page, child: end } = relay.newPorts();
  child.post({ type: "start", absent: [undefined, 1], bytes: new Uint8Array(5) }, [end]);
  // JSON would turn the undefined entry into null; the advanced serialization keeps it.
  expect(await child.next()).toEqual({ type: "start", absent: [undefined, 1], bytes: new Uint8Array(5) });

  const write = portWriter(NODE_BASE64);
  const send = (message: unknown): void => {
    const { text, long } = write(message);
    // The pieces go ahead of the text that refers to them. 200,000 bytes make five: four of
    // 48,000, a multiple of 3 and so without base64 padding, and one of 8,000.
    for (const { id, bytes } of long)
      for (let at = 0; at < bytes.length; at += 48_000) {
        const piece = NODE_BASE64.encode(bytes.subarray(at, at + 48_000));
        relay.toChild({ kind: "PortPiece", port: page.port, id, piece });
      }
    relay.toChild({ kind: "PortText", port: page.port, text });
  };
  // The period of 253 divides neither 48,000 nor 150,000, so a piece put at a wrong offset shows
  // in the comparison.
  const big = Uint8Array.from({ length: 200_000 }, (_, at) => at % 253);
  // The child holds its port but doesn't listen yet, so both messages must be kept for it.
  send({ early: [undefined, big] });
  send("second");
  child.post("listen");

  const texts: string[] = [];
  await new Promise<void>((done) => {
    relay.joinPage(page.port, {
      text: (text) => texts.push(text) === 2 && done(),
      closed: () => expect.fail("the page closes the port here"),
    });
  });
  const [first, second] = texts.map((text) => readPortText(text, NODE_BASE64));
  const bytes = new Uint8Array(big.length);
  for (let at = 0; at < big.length; at += 150_000)
    bytes.set(relay.part(page.port, first?.wanted[0]?.id ?? 0, at, 150_000) ?? [], at);
  expect(Buffer.compare(bytes, big)).toBe(0);
  // The second part held only the last 50,000 bytes; that brought the relay's count to 0, and it
  // forgot the array.
  expect(relay.part(page.port, first?.wanted[0]?.id ?? 0, 0, 1)).toBeUndefined();
  expect(first?.message(() => bytes)).toEqual({ echo: { early: [undefined, bytes] } });
  expect(second?.message(() => bytes)).toEqual({ echo: "second" });

  expect(await child.next()).toBe("listen");
  relay.close(page.port, "Page");
  expect(await child.next()).toBe("port closed");
  child.kill();
});

it("reports the exit after the last message, and closes the child's ports for the page", async () => {
  const relay = new PortRelay();
  const child = startEcho(relay);
  const { page, child: end } = relay.newPorts();
  const order: string[] = [];
  relay.joinPage(page.port, { text: () => undefined, closed: () => order.push("port closed") });
  child.onMessage((message) => order.push(String(message)));
  const exit = new Promise<number>((done) => child.onExit(done));
  child.post("exit", [end]);
  expect(await exit).toBe(7);
  // The child doesn't close its port itself: that happens once its exit code is known and its
  // channel disconnected, just before the exit is told.
  expect(order).toEqual(["exit", "port closed"]);
  // The channel is disconnected by now, so this is dropped without an error.
  child.post("too late");
});
