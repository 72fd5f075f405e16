/*
 * Builds a room with encryption turned on in a temporary folder, with a small HTTP server on the
 * loopback address in place of its homeserver. Device keys for the other members are generated and
 * signed first, then the server starts, and its port goes into the session and the crypto link.
 * The link shares the session's database, rooms and events, so the room's state written at the end
 * is what it works from. Whoever opens a room must call its `close`, which ends link and server
 * and removes the folder.
 */
import { generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { type CryptoLink, openCryptoLink } from "../matrix-core/crypto/crypto-link.ts";
import type { Content } from "../matrix-core/matrix-event.ts";
import { connect } from "../matrix-core/session/connection.ts";
import type { SessionContext } from "../matrix-core/session/session-context.ts";
import { TestAccount } from "./homeserver.ts";
import { plainSession } from "./plain-session.ts";

const ROOM = "!room:talvero.test";
const KIM = "@kim:talvero.test";
/**
 * The requested number of devices is split into people of this many devices.
 */
const DEVICES_EACH = 10;

interface EncryptedRoom {
  readonly roomId: string;
  readonly link: CryptoLink;
  readonly context: SessionContext;
  /** The others in the room. */
  readonly people: readonly string[];
  close(): Promise<void>;
}

interface RoomOptions {
  /** How many devices the others in the room have. None can be reached. */
  readonly devices?: number;
  /**
   * Spread over the content of the encryption event after `algorithm`, so a setting of that name
   * replaces the default.
   */
  readonly settings?: Content;
}

/** The device keys that a device signed, as a homeserver hands them on. */
function signedDevice(person: string, device: string): object {
  // The ed25519 pair is real, because the signature below has to match the public key. The
  // exported key has a header in front, so its last 32 bytes are taken as the raw key. The
  // curve25519 key is just random bytes, with no private half.
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  // Matrix writes base64 without padding: 32 bytes give 44 characters ending in one "=", of which
  // 43 stay.
  const plain = (bytes: Buffer): string => bytes.toString("base64").replace(/=+$/, "");
  // What is signed has its names in the order of the alphabet.
  const keys = {
    algorithms: ["m.olm.v1.curve25519-aes-sha2", "m.megolm.v1.aes-sha2"],
    device_id: device,
    keys: {
      [`curve25519:${device}`]: plain(randomBytes(32)),
      [`ed25519:${device}`]: plain(publicKey.export({ format: "der", type: "spki" }).subarray(-32)),
    },
    user_id: person,
  };
  // Ed25519 does its own hashing, hence null for the digest. The text is signed before
  // `signatures` is added, since a signature can't cover itself.
  const signature = plain(sign(null, Buffer.from(JSON.stringify(keys)), privateKey));
  return { ...keys, signatures: { [person]: { [`ed25519:${device}`]: signature } } };
}

/** An encrypted room as the core has it, and of its homeserver only what the encryption asks. */
export async function openEncryptedRoom({ devices = 0, settings = {} }: RoomOptions = {}): Promise<EncryptedRoom> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-encrypted-"));
  // A fractional length is cut off: 30 devices give person0 to person2, 25 give two people with 20
  // devices, and fewer than 10 give nobody.
  const others = Array.from({ length: devices / DEVICES_EACH }, (_, index) => `@person${index}:talvero.test`);
  const devicesOf = (person: string): object =>
    Object.fromEntries(
      (others.includes(person) ? [...Array(DEVICES_EACH).keys()] : []).map((index) => [
        `DEVICE${index}`,
        signedDevice(person, `DEVICE${index}`),
      ]),
    );
  // Made once, so that repeated queries for a person get the same keys. New ones for each query
  // would look like changed devices.
  const known = new Map(others.map((person) => [person, devicesOf(person)]));
  const answer = async (url: string, request: IncomingMessage): Promise<readonly [number, object]> => {
    if (url.includes("/keys/upload")) return [200, { one_time_key_counts: { signed_curve25519: 50 } }];
    if (url.includes("/room_keys/")) return [404, { errcode: "M_NOT_FOUND" }];
    // Whatever isn't a key query gets this one body. Its empty `one_time_keys` leave a claim
    // without a key to start a session with, and its `event_id` serves as the answer to a sent
    // event.
    if (!url.includes("/keys/query")) return [200, { one_time_keys: {}, event_id: "$sent" }];
    const { device_keys: asked } = (await json(request)) as { device_keys: object };
    const found = Object.keys(asked).map((person) => [person, known.get(person) ?? {}]);
    return [200, { device_keys: Object.fromEntries(found), failures: {} }];
  };
  const server = createServer((request, response) => {
    void answer(request.url ?? "", request).then(([status, body]) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body)),
    );
  });
  // The system picks a free port, which `address()` can tell only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const device = { user_id: KIM, access_token: "none", device_id: "DEVICE" };
  const { context } = plainSession(new TestAccount(baseUrl, "", device), folder);
  const { database, rooms, events, changes, loadMembers } = context;
  const link = openCryptoLink({
    userId: KIM,
    deviceId: "DEVICE",
    keys: {
      file: join(folder, "crypto.db"),
      storageKey: new Uint8Array(32),
      publicKey: undefined,
      onMade: () => undefined,
      onLost: () => undefined,
    },
    connection: connect({ baseUrl, userId: KIM, deviceId: "DEVICE", tokens: { accessToken: "none" } }),
    database,
    rooms,
    events,
    changes,
    loadMembers,
    guestsOf: () => [],
  });
  const room = rooms.ensure(ROOM);
  const state = { sender: KIM, origin_server_ts: 0 };
  const encryption = { algorithm: "m.megolm.v1.aes-sha2", ...settings };
  // The encryption, the memberships and the room's own row are written in one transaction, so the
  // room isn't left half set up.
  database.transaction(() => {
    rooms.setState(room, { ...state, type: "m.room.encryption", state_key: "", content: encryption });
    for (const person of [KIM, ...others]) {
      rooms.setState(room, { ...state, type: "m.room.member", state_key: person, content: { membership: "join" } });
    }
    database.run("UPDATE room SET membership = 'join', whole_members = 1 WHERE number = ?", room);
  });
  return {
    roomId: ROOM,
    people: others,
    link,
    context: { ...context, encryption: link },
    async close() {
      // The link goes first, as it still holds its file in the folder and a connection to the
      // server.
      await link.close();
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
