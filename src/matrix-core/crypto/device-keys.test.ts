/*
 * Runs two real encryption machines, Ada's and Bo's, each on its own database file in a temporary
 * folder, against a homeserver made of three plain objects. Writing a message hands its key out
 * through these objects; the reader's waiting post is then given to its machine, and the messages
 * are tried for reading. One test copies Bo's files while he works and opens each copy as a crash
 * would have left it. The other refuses one database statement after another. Both use the same
 * files and objects, so each empties Bo's post before it goes on.
 */
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { StatementSync } from "node:sqlite";
import {
  CollectStrategy,
  DecryptionSettings,
  DeviceId,
  DeviceLists,
  EncryptionSettings,
  KeysClaimRequest,
  KeysQueryRequest,
  KeysUploadRequest,
  OlmMachine,
  RoomId,
  StoreHandle,
  ToDeviceRequest,
  TrustRequirement,
  UserId,
} from "@matrix-org/matrix-sdk-crypto-wasm";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { OneTimeKeys } from "../session/key-uploads.ts";
import type { SdkClient } from "../session/sdk-client.ts";
import { openDeviceKeys } from "./device-keys.ts";

type Json = Record<string, Record<string, unknown>>;

const ROOM = "!room:x";
const PEOPLE = ["@ada:x", "@bo:x"];
const people = (): UserId[] => PEOPLE.map((person) => new UserId(person));

let folder = "";
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-device-keys-"));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** What the homeserver holds. */
const devices: Json = {};
/**
 * Uploads are merged in by person, and a claim takes nothing out again.
 */
const oneTimeKeys: Json = {};
/**
 * Messages to devices that wait for their reader. Whoever reads them takes them out with `splice`,
 * or they would be delivered again in a later round.
 */
const post: Record<string, object[]> = { "@ada:x": [], "@bo:x": [] };

interface Device {
  readonly person: string;
  readonly machine: OlmMachine;
  readonly close: () => Promise<void>;
}

const fileOf = (name: string): string => join(folder, `${name}.db`);

/**
 * With another `name` the same person's device is opened from a copy of the file. As no public key
 * is given, whatever keys the file holds are accepted, and the tests judge by the messages alone.
 */
async function openDevice(person: string, name = person): Promise<Device> {
  const openCrypto = async (prefix: string, key: Uint8Array): Promise<unknown> => {
    const store = await StoreHandle.openWithKey(prefix, key);
    return { olmMachine: await OlmMachine.initFromStore(new UserId(person), new DeviceId("DEVICE"), store) };
  };
  const { crypto, close } = await openDeviceKeys({ openCrypto } as unknown as SdkClient, {
    file: fileOf(name),
    storageKey: new Uint8Array(32),
    publicKey: undefined,
    oneTimeKeys: new OneTimeKeys(),
    onMade: () => undefined,
    onLost: () => undefined,
  });
  return { person, machine: crypto.olmMachine, close };
}

/**
 * Plays the homeserver for one request: keeps or looks up what it is about, then tells the machine
 * that it was sent. Without that last step the machine would go on treating it as outstanding.
 */
async function answer({ person, machine }: Device, request: { id?: string; type: number; body: string }) {
  const body = JSON.parse(request.body);
  let answer: object = {};
  if (request instanceof KeysUploadRequest) {
    if (body.device_keys) devices[person] = { DEVICE: body.device_keys };
    oneTimeKeys[person] = { ...oneTimeKeys[person], ...body.one_time_keys };
    answer = { one_time_key_counts: { signed_curve25519: 50 } };
  } else if (request instanceof KeysQueryRequest) {
    // Gives all known devices, whoever was asked for.
    answer = { device_keys: devices };
  } else if (request instanceof KeysClaimRequest) {
    const first = (reader: string) => Object.entries(oneTimeKeys[reader] ?? {}).slice(0, 1);
    const claimed = Object.keys(body.one_time_keys).map((reader) => [
      reader,
      { DEVICE: Object.fromEntries(first(reader)) },
    ]);
    answer = { one_time_keys: Object.fromEntries(claimed) };
  } else if (request instanceof ToDeviceRequest) {
    // Each person has just the one device, so its content is taken out by that name and the rest
    // of the address is dropped.
    for (const [reader, { DEVICE: content }] of Object.entries(body.messages as Json)) {
      post[reader]?.push({ type: request.event_type, sender: person, content });
    }
  }
  await machine.markRequestAsSent(request.id ?? "", request.type, JSON.stringify(answer));
}

/** Makes a new key, hands it out and gives a message that needs it. */
async function write(device: Device): Promise<object> {
  const { machine, person } = device;
  // Without this the message could be written with a key that the reader already holds, and would
  // prove nothing about the one handed out now.
  await machine.invalidateGroupSession(new RoomId(ROOM));
  // A key can go only to devices with which there is a session, so the missing ones are set up
  // before it is shared.
  const claim = await machine.getMissingSessions(people());
  if (claim) await answer(device, claim as never);
  for (const request of await handOut(machine)) await answer(device, request as never);
  const content = await machine.encryptRoomEvent(new RoomId(ROOM), "m.room.message", "{}");
  return {
    type: "m.room.encrypted",
    event_id: "$message",
    sender: person,
    origin_server_ts: 1,
    content: JSON.parse(content),
  };
}

function handOut(machine: OlmMachine): Promise<ToDeviceRequest[]> {
  const settings = new EncryptionSettings();
  settings.sharingStrategy = CollectStrategy.deviceBasedStrategy(false, false);
  return machine.shareRoomKey(new RoomId(ROOM), people(), settings);
}

const take = (machine: OlmMachine, came: readonly object[]): Promise<unknown> =>
  machine.receiveSyncChanges(JSON.stringify(came), new DeviceLists([], []), new Map(), new Set());

async function countReadable(machine: OlmMachine, messages: readonly object[]): Promise<number> {
  const settings = (): DecryptionSettings => new DecryptionSettings(TrustRequirement.Untrusted);
  const read = messages.map((message) =>
    machine.decryptRoomEvent(JSON.stringify(message), new RoomId(ROOM), settings()),
  );
  // A message that can't be opened rejects. `allSettled` lets the others be counted all the same.
  return (await Promise.allSettled(read)).filter(({ status }) => status === "fulfilled").length;
}

/** Has a device take what came while it hands out a key of its own; gives what a crash would leave at each moment. */
async function takeWhileHandingOut({ person, machine }: Device, came: readonly object[]): Promise<readonly string[]> {
  const left: string[] = [];
  let isDone = false;
  // No log that holds anything equals this, so the first look is kept as well.
  let before = "";
  await machine.invalidateGroupSession(new RoomId(ROOM));
  // `finally` ends the loop below after a failure, too; the error itself comes out where `working`
  // is awaited.
  const working = Promise.all([take(machine, came), handOut(machine)]).finally(() => {
    isDone = true;
  });
  while (!isDone) {
    // The database writes to its write-ahead log first, so a change there marks a new state that a
    // crash could leave.
    const now = readFileSync(`${fileOf(person)}-wal`).toString("base64");
    if (now !== before) {
      const name = `left ${left.length}`;
      // Both files are needed, as the newest writes may lie in the log only. The copying is
      // synchronous, so no statement of this process comes between the two.
      for (const end of ["", "-wal"]) copyFileSync(fileOf(person) + end, fileOf(name) + end);
      left.push(name);
      before = now;
    }
    // Lets the machine's work go on; without a pause the loop would never see it end.
    await new Promise(setImmediate);
  }
  await working;
  return left;
}

test("keys that come while others are handed out are not lost where the process ends just then", async () => {
  const [ada, bo] = [await openDevice("@ada:x"), await openDevice("@bo:x")];
  // Each has two turns, because Ada's first question is answered before Bo has uploaded anything.
  for (const device of [ada, bo, ada, bo]) {
    await device.machine.updateTrackedUsers(people());
    for (const request of await device.machine.outgoingRequests()) await answer(device, request as never);
  }
  // In the second round the two have already heard from each other, so the keys come through
  // sessions that are in use.
  for (const contact of ["the first keys", "later ones"]) {
    const messages: object[] = [];
    // Five messages with a key each, so that a copy may fall between them.
    for (let count = 0; count < 5; count += 1) messages.push(await write(ada));
    const came = post["@bo:x"]?.splice(0) ?? [];
    const left = await takeWhileHandingOut(bo, came);
    expect(await countReadable(bo.machine, messages)).toBe(messages.length);
    // With a single copy no moment in the middle of the work would have been tried.
    expect(left.length).toBeGreaterThan(1);
    for (const name of left) {
      const again = await openDevice("@bo:x", name);
      // The homeserver sends the same answer once more.
      await take(again.machine, came);
      expect(await countReadable(again.machine, messages), `${contact}, ${name}`).toBe(messages.length);
      await again.close();
    }
    // Ada takes an answer from Bo, which moves their sessions on before the next round.
    await write(bo);
    await take(ada.machine, post["@ada:x"]?.splice(0) ?? []);
  }
  await Promise.all([ada.close(), bo.close()]);
});

/** SQLite's statements, by what runs them. */
const statements = StatementSync.prototype as unknown as Record<
  "run" | "all",
  (this: StatementSync, ...values: unknown[]) => unknown
>;

/** Has the disk refuse one statement, counted from now on; gives what ends that and tells whether it came to it. */
function refuseOne(kind: "run" | "all", which: number): () => boolean {
  const real = statements[kind];
  let count = 0;
  // A plain function, since the statement comes as `this`.
  const refusing = vi.spyOn(statements, kind).mockImplementation(function (this: StatementSync, ...values) {
    // What was written is taken back without any room.
    const isTakenBack = this.sourceSQL.startsWith("ROLLBACK");
    if (!isTakenBack) count += 1;
    if (!isTakenBack && count === which) throw new Error("database or disk is full");
    return real.apply(this, values);
  });
  return () => {
    refusing.mockRestore();
    // False if fewer statements ran than `which`: with 6 run and `which` at 7 nothing was refused,
    // and the caller has tried them all.
    return count >= which;
  };
}

test.each(["run", "all"] as const)(
  "keys that come are not lost by whatever the disk refuses meanwhile, nor by what their device writes next (%s)",
  async (kind) => {
    const ada = await openDevice("@ada:x");
    let isRefused = true;
    // Refuses the first statement, then in a new round the second, and so on. The last round is
    // the one in which nothing was refused.
    for (let which = 1; isRefused; which += 1) {
      const bo = await openDevice("@bo:x");
      const message = await write(ada);
      const came = post["@bo:x"]?.splice(0) ?? [];
      // Starts only after Ada has written, as her statements run through the same prototype and
      // would be counted.
      const endRefusing = refuseOne(kind, which);
      const isTaken = await take(bo.machine, came).then(
        () => true,
        () => false,
      );
      isRefused = endRefusing();
      // Writing stores sessions again. Had one moved on in memory without its key being stored,
      // this could put it on the disk, and the message sent again could not be opened. The writing
      // itself may fail.
      await write(bo).catch(() => undefined);
      await bo.close();
      // Opened anew, the device knows only what reached the disk.
      const again = await openDevice("@bo:x");
      // The homeserver sends again what was not taken.
      if (!isTaken) await take(again.machine, came);
      expect(await countReadable(again.machine, [message]), `statement ${which}`).toBe(1);
      await again.close();
    }
    await ada.close();
  },
);
