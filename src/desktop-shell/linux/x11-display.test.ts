/*
 * Plays a display that answers the first bytes with a refusal; `open` must reject with its reason.
 */
import { type AddressInfo, createServer } from "node:net";
import { expect, it, vi } from "vitest";
import { X11Display } from "./x11-display.ts";

it("fails in order when the display refuses this process", async () => {
  // Two zeros pad 22 bytes to 24, so the length in four-byte words is whole: 6.
  const reason = "No protocol specified\n\0\0";
  const refusal = Buffer.concat([
    Buffer.from([0, reason.length, 11, 0, 0, 0, reason.length / 4, 0]),
    Buffer.from(reason),
  ]);
  const server = createServer((socket) => socket.once("data", () => socket.end(refusal)));
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  // Display numbers count from port 6000: port 40000 is display 34000.
  vi.stubEnv("DISPLAY", `127.0.0.1:${(server.address() as AddressInfo).port - 6000}`);
  await expect(X11Display.open()).rejects.toThrow("No protocol specified");
  vi.unstubAllEnvs();
  server.close();
});
