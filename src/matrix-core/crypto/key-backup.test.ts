/*
 * Runs the last upload of keys against a fake crypto layer whose closures share `active`, `left`
 * and `done`, and compares the order of the calls noted there.
 */
import { expect, test } from "vitest";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { openKeyBackup } from "./key-backup.ts";

test.each([
  ["found as the app started", "1", ["upload"]],
  ["out of reach then", null, ["look", "upload"]],
])("the last keys go into a backup that was %s", async (_, found, asked) => {
  const done: string[] = [];
  let active = found;
  let left = 1;
  const crypto = {
    getActiveSessionBackupVersion: async () => active,
    async checkKeyBackupAndEnable() {
      done.push("look");
      // The upload asks for the active version again after the look; still null, it would stop
      // there.
      active = "1";
    },
    olmMachine: {
      getBackupKeys: async () => ({ decryptionKey: {} }),
      roomKeyCounts: async () => ({ total: 1, backedUp: 1 - left }),
      // One key left gives one request, then undefined, which ends the upload loop before the
      // limit.
      backupRoomKeys: async () => (left > 0 ? {} : undefined),
    },
    outgoingRequestProcessor: {
      async makeOutgoingRequest() {
        done.push("upload");
        left -= 1;
      },
    },
  } as unknown as SdkCrypto;
  const layer = { crypto: async () => crypto, opened: async () => crypto };
  await openKeyBackup(layer, new AbortController().signal).backUpKeys(1000);
  expect(done).toEqual(asked);
});
