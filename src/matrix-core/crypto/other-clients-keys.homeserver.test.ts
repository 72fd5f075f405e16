/*
 * Signs in to accounts whose keys were made by another client, and checks that the app opens their
 * history or offers a way on. Each `KeyMaking` leaves an account in one state of identity,
 * recovery key and key backup; `writingElsewhere` runs it on a plain SDK client, sends `WRITTEN`
 * and waits until that message's key is in the backup. `signedIn` then opens the app as a new
 * device and follows its recovery step and status. The tests differ in what the reader still holds
 * and in whether the other client is still running.
 */
import { createClient, type MatrixClient } from "matrix-js-sdk";
import {
  type CryptoApi,
  CryptoEvent,
  deriveRecoveryKeyFromPassphrase,
  VerificationPhase,
  VerificationRequestEvent,
  VerifierEvent,
} from "matrix-js-sdk/lib/crypto-api/index.js";
import { encodeRecoveryKey } from "matrix-js-sdk/lib/crypto-api/recovery-key.js";
import { expect, inject, onTestFinished, test } from "vitest";
import { coreFolder, failureKind } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import { SDK_LOG, sdk } from "../session/sdk.ts";

const WORDS = "correct horse battery staple";
const WRITTEN = "written elsewhere";
const ROUNDS = 1000;

/** Makes an account's keys as an earlier client did, and gives what its reader kept of them. */
type KeyMaking = (crypto: CryptoApi, person: TestAccount) => Promise<string>;

/** A device of another client's, which has written a message in an encrypted room and backed its key up, and then ends. */
async function writtenElsewhere(makeKeys: KeyMaking) {
  // With the client stopped, no other device can verify the new one or hand keys over. What the
  // tests read afterwards has to come from the homeserver.
  const { client, ...written } = await writingElsewhere(makeKeys);
  client.stopClient();
  return written;
}

async function writingElsewhere(makeKeys: KeyMaking) {
  const person = await newAccount(inject("homeserver"), "ada");
  const room = await person.createRoom({ encrypted: true });
  // It keeps the library from writing to the console.
  await sdk();
  const { homeserver: baseUrl, userId, deviceId, accessToken } = person;
  // The library hands over a secret storage key when it makes one, and asks for it again when it
  // later reads or writes secrets, as `resetKeyBackup` does. There is one slot, so a newer key
  // replaces the one before it.
  let held: [string, Uint8Array<ArrayBuffer>] | null = null;
  const client = createClient({
    baseUrl,
    userId,
    deviceId,
    accessToken,
    logger: SDK_LOG,
    cryptoCallbacks: {
      getSecretStorageKey: async () => held,
      cacheSecretStorageKey: (id, _, key) => {
        held = [id, key];
      },
    },
  });
  // Without IndexedDB the keys live in memory only and are gone with the client.
  await client.initRustCrypto({ useIndexedDB: false });
  // The listener is in place before the client starts, so the first "PREPARED" can't be missed.
  const synced = new Promise<void>((resolve) => {
    client.on("sync" as never, ((state: string) => state === "PREPARED" && resolve()) as never);
  });
  await client.startClient();
  await synced;
  // The keys are made before the message is sent, so that its key goes into the backup that stands
  // at the end of `makeKeys`.
  const kept = await makeKeys(client.getCrypto() as CryptoApi, person);
  await client.sendTextMessage(room, WRITTEN);
  // The backup is filled in the background. Stopping the client before the count is 1 could lose
  // the only copy of the message's key.
  await expect.poll(() => person.call("GET", "/room_keys/version")).toMatchObject({ count: 1 });
  return { client, person, room, kept };
}

/** Has a device's reader accept a verification, and find that the emoji match. */
function agreeing(client: MatrixClient): void {
  client.on(CryptoEvent.VerificationRequestReceived, async (request) => {
    await request.accept();
    request.on(VerificationRequestEvent.Change, () => {
      // The emoji listener is added before `verify` is called, since the emoji come only while
      // that runs. A cancelled verification rejects, which is of no interest here.
      request.verifier?.on(VerifierEvent.ShowSas, ({ confirm }) => confirm());
      if (request.phase === VerificationPhase.Started) void request.verifier?.verify().catch(() => undefined);
    });
  });
}

/**
 * An account's first identity is uploaded without any authentication, hence the `null`. Replacing
 * one takes the password, as in `beforeBrokenReset`.
 */
const makeIdentity = (crypto: CryptoApi): Promise<void> =>
  crypto.bootstrapCrossSigning({ authUploadDeviceSigningKeys: async (upload) => void (await upload(null)) });

/** The account's secrets behind one key, as clients keep them since accounts have identities. */
const behindOneKey =
  (words?: string): KeyMaking =>
  async (crypto) => {
    await makeIdentity(crypto);
    const key = await crypto.createRecoveryKeyFromPassphrase(words);
    // The new backup's key goes behind the same recovery key as the identity, so one key or
    // passphrase opens both.
    await crypto.bootstrapSecretStorage({ createSecretStorageKey: async () => key, setupNewKeyBackup: true });
    return words ?? (key.encodedPrivateKey as string);
  };

/** A backup with a key of its own, as clients made it before. */
const backupAlone =
  (words?: string): KeyMaking =>
  async (crypto, person) => {
    const { BackupDecryptionKey } = await import("@matrix-org/matrix-sdk-crypto-wasm");
    // Without words the key is still derived, from a fixed phrase, but the reader is given only
    // its written form. The backup then names no salt or rounds, so no client can tell that a
    // passphrase would do.
    const key = await deriveRecoveryKeyFromPassphrase(words ?? "nobody's", "salt", ROUNDS);
    // The key's 32 bytes make 43 characters of base64 and a single "=", so replacing the first one
    // removes all the padding.
    const { megolmV1PublicKey } = BackupDecryptionKey.fromBase64(Buffer.from(key).toString("base64").replace("=", ""));
    const made = words ? { private_key_salt: "salt", private_key_iterations: ROUNDS } : {};
    const { version } = await person.call<{ version: string }>("POST", "/room_keys/version", {
      algorithm: "m.megolm_backup.v1.curve25519-aes-sha2",
      auth_data: { public_key: megolmV1PublicKey.publicKeyBase64, ...made },
    });
    // The client has to hold the private key for this very version before it checks the backup, or
    // it would not take it into use and the message's key would never be uploaded.
    await crypto.storeSessionBackupPrivateKey(key, version);
    await crypto.checkKeyBackupAndEnable();
    return words ?? (encodeRecoveryKey(key) as string);
  };

/** An identity came later, and the backup's key never went behind its recovery key. */
const identityBesideBackup =
  (words: string): KeyMaking =>
  async (crypto, person) => {
    // The backup is always made from `WORDS`, and `words` are for the identity alone. Given
    // `WORDS` too, one passphrase opens both; given "other words", the reader needs two.
    await backupAlone(WORDS)(crypto, person);
    await makeIdentity(crypto);
    const key = await crypto.createRecoveryKeyFromPassphrase(words);
    await crypto.bootstrapSecretStorage({ createSecretStorageKey: async () => key });
    // Replaces whatever the setup may have stored of the backup's key with an empty object, so
    // that the recovery key opens nothing but the identity.
    await person.call("PUT", accountData(person, "m.megolm_backup.v1"), {});
    return words;
  };

const accountData = (person: TestAccount, type: string) => `/user/${person.userId}/account_data/${type}`;

/** The recovery key was to be changed, and the app ended before the secrets were behind the new one. */
const beforeBrokenChange: KeyMaking = async (crypto, person) => {
  const kept = await behindOneKey()(crypto, person);
  const algorithm = "m.secret_storage.v1.aes-hmac-sha2";
  // Only a key's description and the pointer to the default key change. The secrets stay sealed
  // with the key from before, so `kept` still opens them although the account names "next" as its
  // key.
  await person.call("PUT", accountData(person, "m.secret_storage.key.next"), { algorithm, iv: "AAAA", mac: "AAAA" });
  await person.call("PUT", accountData(person, "m.secret_storage.default_key"), { key: "next" });
  return kept;
};

/** A reset gave the account another identity, and ended before that was behind the recovery key. */
const beforeBrokenReset: KeyMaking = async (crypto, person) => {
  const kept = await behindOneKey()(crypto, person);
  const secrets = ["master", "self_signing", "user_signing"].map((name) => `m.cross_signing.${name}`);
  // The sealed secrets are read before the reset and written back after it. The recovery key then
  // opens the old identity's keys, which no longer fit the account, while the backup's key behind
  // it is untouched.
  const stored = await Promise.all(secrets.map((name) => person.call<object>("GET", accountData(person, name))));
  await crypto.bootstrapCrossSigning({
    setupNewCrossSigning: true,
    authUploadDeviceSigningKeys: async (upload) => {
      const { userName: user, password } = person;
      await upload({ type: "m.login.password", identifier: { type: "m.id.user", user }, password });
    },
  });
  for (const [index, name] of secrets.entries()) await person.call("PUT", accountData(person, name), stored[index]);
  return kept;
};

/** Another client began a new backup, and left the key of the one before it behind the recovery key. */
const besideNewerBackup: KeyMaking = async (crypto, person) => {
  const kept = await behindOneKey()(crypto, person);
  const older = await person.call<object>("GET", accountData(person, "m.megolm_backup.v1"));
  await crypto.resetKeyBackup();
  // The reset has put the new backup's key behind the recovery key. Writing the older entry back
  // leaves `kept` opening the identity and the deleted or superseded backup, but not the present
  // one.
  await person.call("PUT", accountData(person, "m.megolm_backup.v1"), older);
  return kept;
};

async function signedIn(person: TestAccount) {
  const folder = coreFolder();
  onTestFinished(() => folder.remove());
  const app = await folder.open();
  const session = await app.loginWithPassword(person.homeserver, person.userName, person.password);
  // `last` holds the newest values for `reach`, and `steps` the whole history, for tests that ask
  // whether a step was ever shown. `reach` compares in part, so a test may name the step, the
  // status or both.
  const last: { step?: object; status?: string } = {};
  const steps: object[] = [];
  session.followRecoveryStep((step) => {
    last.step = step;
    steps.push(step);
  });
  session.followRecovery((status) => {
    last.status = status;
  });
  const reach = (wanted: object) => expect.poll(() => last).toMatchObject(wanted);
  return { session, reach, steps };
}

/**
 * With an identity on the account the reader gets to the rooms and is asked for the key there.
 * With a backup alone, the question comes as a step before the rooms.
 */
const ASKED_BESIDE_THE_ROOMS = { step: { kind: "Passed" }, status: "Incomplete" };
const ASKED_FIRST = { step: { kind: "SetUp", refusal: "RecoveryKey" } };

test.each<[string, KeyMaking, typeof ASKED_BESIDE_THE_ROOMS | typeof ASKED_FIRST]>([
  ["a recovery key", behindOneKey(), ASKED_BESIDE_THE_ROOMS],
  ["a recovery key made from a passphrase that ends with a blank", behindOneKey(`${WORDS} `), ASKED_BESIDE_THE_ROOMS],
  ["a key backup's own key, without an identity", backupAlone(), ASKED_FIRST],
  ["a key backup's own passphrase, without an identity", backupAlone(WORDS), ASKED_FIRST],
  ["one passphrase for the identity and an older backup", identityBesideBackup(WORDS), ASKED_BESIDE_THE_ROOMS],
])("%s opens the history that was written in another client", async (_, makeKeys, asked) => {
  const { person, room, kept } = await writtenElsewhere(makeKeys);
  const backup = await person.call<object>("GET", "/room_keys/version");
  const { session, reach } = await signedIn(person);
  await reach(asked);
  // A wrong key is refused first, and the right one has to work all the same after that.
  expect(await failureKind(session.recover("wrong horse"))).toBe("WrongRecoveryKey");
  await session.recover(kept);
  // The rows share the two constants, so comparing the objects themselves tells the cases apart. A
  // backup's own key brings no identity, so recovery is still to be set up.
  if (asked === ASKED_FIRST) await session.setUpRecovery();
  await reach({ status: "Enabled" });
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
  // The backup must be the one from before, with the same version, key and count. Only its etag
  // may have changed.
  expect(await person.call("GET", "/room_keys/version")).toMatchObject({ ...backup, etag: expect.anything() });
});

test("an older backup's key is asked for once the recovery key has opened the identity alone", async () => {
  const { person, room, kept } = await writtenElsewhere(identityBesideBackup("other words"));
  const { session, reach } = await signedIn(person);
  await reach(ASKED_BESIDE_THE_ROOMS);
  await session.recover(kept);
  // "other words" opened the identity, but not the backup, which has a key of its own. The app
  // therefore asks once more, and `WORDS` answers that.
  await reach(ASKED_FIRST);
  await session.recover(WORDS);
  await session.setUpRecovery();
  await reach({ status: "Enabled" });
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
});

test("the recovery key from before a change that broke off opens everything", async () => {
  const { person, room, kept } = await writtenElsewhere(beforeBrokenChange);
  const { session, reach } = await signedIn(person);
  await reach(ASKED_BESIDE_THE_ROOMS);
  await session.recover(kept);
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
  // The old key has opened everything, but the account still points to "next". Setting recovery up
  // again puts a usable key in force.
  await session.setUpRecovery();
  await reach({ status: "Enabled" });
});

test("a recovery key that opens only the history does that, and a reset leaves the backup as it is", async () => {
  const { person, room, kept } = await writtenElsewhere(beforeBrokenReset);
  const { version } = await person.call<{ version: string }>("GET", "/room_keys/version");
  const { session, reach } = await signedIn(person);
  await reach(ASKED_BESIDE_THE_ROOMS);
  await session.recover(kept);
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
  await (await session.resetIdentity()).finish(person.password);
  await reach({ status: "Enabled" });
  // This device had opened the backup before the reset, so the new identity goes on with it and
  // the version stays.
  expect(await person.call("GET", "/room_keys/version")).toMatchObject({ version });
});

test("an identity opens with its recovery key where the key backup was deleted, and the key stays", async () => {
  const { person, kept } = await writtenElsewhere(behindOneKey());
  const { version } = await person.call<{ version: string }>("GET", "/room_keys/version");
  await person.call("DELETE", `/room_keys/version/${version}`);
  const { session, reach } = await signedIn(person);
  await reach(ASKED_BESIDE_THE_ROOMS);
  await session.recover(kept);
  await reach({ status: "Enabled" });
  // A second new device signs in with the same key, which shows that recovering on the first one
  // did not replace it.
  const later = await signedIn(person);
  await later.session.recover(kept);
  await later.reach({ status: "Enabled" });
});

test("whoever never had a recovery key reads their history once the phone has verified this device", async () => {
  // The identity and the backup exist without secret storage, so there is no recovery key that the
  // reader could have kept. The client stays running, since it alone can verify the app and hand
  // the secrets over.
  const { client, person, room } = await writingElsewhere(async (crypto) => {
    await makeIdentity(crypto);
    await crypto.resetKeyBackup();
    return "";
  });
  onTestFinished(() => client.stopClient());
  agreeing(client);
  const backup = await person.call<{ version: string }>("GET", "/room_keys/version");
  const { session, reach, steps } = await signedIn(person);
  await reach({ step: { kind: "SetUp", refusal: "OtherDevice" } });
  const verification = await session.requestVerification();
  // Both sides have to confirm the emoji: the app does so here, the other client in `agreeing`.
  verification.followStages(({ kind }) => kind === "Comparing" && void verification.confirm());
  // `toEqual` is needed here, as a partial match would also accept a `SetUp` step that still
  // carries a refusal.
  await expect.poll(() => steps.at(-1)).toEqual({ kind: "SetUp" });
  expect(steps, "nobody is asked for a key that they never had").not.toContainEqual(ASKED_FIRST.step);
  await session.setUpRecovery();
  await reach({ status: "Enabled" });
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
  expect(await person.call("GET", "/room_keys/version")).toMatchObject({ version: backup.version });
});

test("a recovery key that another device's newer backup has left behind gives way to one that opens it", async () => {
  const { client, person, room, kept } = await writingElsewhere(besideNewerBackup);
  onTestFinished(() => client.stopClient());
  const { version } = await person.call<{ version: string }>("GET", "/room_keys/version");
  const { session, reach } = await signedIn(person);
  await reach(ASKED_BESIDE_THE_ROOMS);
  await session.recover(kept);
  const chat = await followRoom(session, room);
  await until(chat.texts, (texts) => texts.includes(WRITTEN));
  // The recovery key gave the identity, and with it the running client accepts this device and
  // hands over the newer backup's key. The history is readable now, but `kept` doesn't open that
  // backup, so a new recovery key is due.
  await reach({ step: { kind: "SetUp" }, status: "Disabled" });
  const key = await session.setUpRecovery();
  await reach({ status: "Enabled" });
  const later = await signedIn(person);
  await later.reach(ASKED_BESIDE_THE_ROOMS);
  await later.session.recover(key);
  await later.reach({ status: "Enabled" });
  expect(await person.call("GET", "/room_keys/version")).toMatchObject({ version });
});

test("whoever has lost the device with their keys gets one recovery key, which opens all from then on", async () => {
  const { person } = await writtenElsewhere(async (crypto, person) => {
    // The key of the backup is dropped by the test, and the identity has no recovery key either.
    // With the client stopped, a reset is all that remains.
    const kept = await backupAlone()(crypto, person);
    await makeIdentity(crypto);
    return kept;
  });
  const { version } = await person.call<{ version: string }>("GET", "/room_keys/version");
  const { session, reach } = await signedIn(person);
  await reach({ step: { kind: "SetUp", refusal: "OtherDevice" } });
  const key = await (await session.resetIdentity()).finish(person.password);
  await reach({ step: { kind: "Passed" }, status: "Enabled" });
  const later = await signedIn(person);
  await later.reach(ASKED_BESIDE_THE_ROOMS);
  await later.session.recover(key);
  await later.reach({ status: "Enabled" });
  // The old backup is asked for by its version, as it need not be the current one any more. Its
  // one key is still there.
  expect(await person.call("GET", `/room_keys/version/${version}`)).toMatchObject({ count: 1 });
});

test.each<[string, KeyMaking, boolean]>([
  ["an old backup's key", backupAlone(), false],
  ["the key of a backup that only another device has", besideNewerBackup, true],
])("whoever goes on without %s loses nothing of it, and gets a new one", async (_, makeKeys, hasIdentity) => {
  const { person, kept } = await writtenElsewhere(makeKeys);
  const { version } = await person.call<{ version: string }>("GET", "/room_keys/version");
  const { session, reach } = await signedIn(person);
  if (hasIdentity) {
    await reach(ASKED_BESIDE_THE_ROOMS);
    await session.recover(kept);
    // The same key is given twice. The first time it opens the identity; the second time nothing
    // is left for it but the backup, which needs another key, and the error has to say so instead
    // of calling the key wrong.
    expect(await failureKind(session.recover(kept)), "the key itself is right").toBe("OtherBackup");
  }
  await reach(ASKED_FIRST);
  await session.setUpRecovery();
  await reach({ status: "Enabled" });
  expect(await person.call("GET", `/room_keys/version/${version}`)).toMatchObject({ count: 1 });
  // Setting up has begun a new backup, which is the current one from now on, while the old version
  // above keeps its key.
  expect(await person.call("GET", "/room_keys/version")).not.toMatchObject({ version });
});
