/*
 * Sends a file through encryption and back, then checks that one flipped bit makes opening fail.
 */
import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { decryptFile, encryptFile } from "./attachment-cipher.ts";

test("a file of several parts comes back as it was, and lets others work meanwhile", async () => {
  const file = randomBytes(3 * 1024 * 1024 + 7);
  let turns = 0;
  const others = setInterval(() => {
    turns += 1;
  });
  const { bytes, key } = await encryptFile(file);
  expect(Buffer.compare(await decryptFile(bytes, key), file)).toBe(0);
  clearInterval(others);
  // Four parts make three pauses in each of four passes, two hashing and two ciphering: twelve
  // openings for the timer.
  expect(turns).toBeGreaterThan(2);

  const changed = Buffer.from(bytes);
  changed[2 * 1024 * 1024] = (changed[2 * 1024 * 1024] ?? 0) ^ 1;
  await expect(decryptFile(changed, key)).rejects.toThrow("the file was changed on its way");
});
