import { expect, test } from "vitest";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { CryptoLayer } from "./crypto-layer.ts";

/** A layer over a file that only one may have open at a time. */
function layerOnDisk() {
  const steps: string[] = [];
  const closing = new AbortController();
  const disk = { failure: undefined as "open" | "prepare" | undefined, isAhead: false };
  let count = 0;
  const layer = new CryptoLayer({
    async open() {
      if (disk.failure === "open") throw new Error("the disk is full");
      disk.isAhead = false;
      // A failed opening throws before this, so it uses up no number.
      count += 1;
      const name = count;
      steps.push(`open ${name}`);
      const crypto = {
        name,
        backupManager: { keyBackupCheckInProgress: null },
        outgoingRequestsManager: { doProcessOutgoingRequests: async () => undefined },
        stop: () => undefined,
      } as unknown as SdkCrypto;
      const close = async (): Promise<void> => {
        // Closing takes a real turn of the event loop, so a next layer opened without waiting for
        // it would show up in `steps` before "closed".
        await new Promise(setImmediate);
        steps.push(`closed ${name}`);
      };
      return { crypto, isAhead: () => disk.isAhead, close };
    },
    async prepare() {
      if (disk.failure === "prepare") throw new Error("nobody can follow it");
    },
    onPutAway: () => steps.push("put away"),
    closing: closing.signal,
  });
  const name = async (): Promise<unknown> => ((await layer.crypto()) as unknown as { name: number }).name;
  return { layer, name, disk, steps, closing };
}

test("everybody gets the same layer, and the next one once it knows more than the disk and is closed", async () => {
  const { name, disk, steps } = layerOnDisk();
  expect(await Promise.all([name(), name()])).toEqual([1, 1]);
  disk.isAhead = true;
  // The first call starts the replacement, and the second finds it under way and waits for the
  // same one.
  expect(await Promise.all([name(), name()])).toEqual([2, 2]);
  expect(steps).toEqual(["open 1", "put away", "closed 1", "open 2"]);
});

test.each(["open", "prepare"] as const)(
  "a layer that fails to %s leaves nothing open, and is tried again",
  async (at) => {
    const { layer, name, disk, steps } = layerOnDisk();
    disk.failure = at;
    const both = await Promise.allSettled([name(), name()]);
    // Both calls shared a single opening, so its failure reaches both.
    expect(both.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
    expect(await layer.opened()).toBeUndefined();
    disk.failure = undefined;
    await name();
    // When preparing fails, the layer was already open and has to be closed again, hence "closed
    // 1" before the next opening. A failed opening leaves nothing to close.
    expect(steps).toEqual(at === "open" ? ["open 1"] : ["open 1", "closed 1", "open 2"]);
  },
);

test("while the session closes nothing is opened any more, and what is open serves to the end", async () => {
  const { layer, name, disk, steps, closing } = layerOnDisk();
  await name();
  disk.isAhead = true;
  closing.abort();
  // Being ahead of the disk would call for a new layer, but once the session closes the old one is
  // still handed out.
  expect(await name()).toBe(1);
  await layer.close();
  expect(steps).toEqual(["open 1", "closed 1"]);

  const unused = layerOnDisk();
  unused.closing.abort();
  await expect(unused.name()).rejects.toThrow();
  await unused.layer.close();
  expect(unused.steps).toEqual([]);
});
