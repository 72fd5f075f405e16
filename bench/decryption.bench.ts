import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openCryptoLink } from "../src/matrix-core/crypto/crypto-link.ts";
import type { MatrixEvent } from "../src/matrix-core/matrix-event.ts";
import { connect } from "../src/matrix-core/session/connection.ts";
import { TestAccount } from "../src/testing/homeserver.ts";
import { plainSession } from "../src/testing/plain-session.ts";
import { type Figure, inTime, plain } from "./figure.ts";

const ROOM = "!room:bench";
const KIM = "@kim:bench";
const MESSAGES = 1000;

/** What the encryption asks of a homeserver on which nobody else is. */
const ANSWERS: Readonly<Record<string, readonly [number, object]>> = {
  "/keys/upload": [200, { one_time_key_counts: { signed_curve25519: 50 } }],
  "/keys/query": [200, { device_keys: { [KIM]: {} }, failures: {} }],
  "/room_keys/": [404, { errcode: "M_NOT_FOUND" }],
};

/** How long the core's one thread stands still while a long encrypted history is opened. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const server = createServer(({ url = "" }, answer) => {
    const [status, body] = Object.entries(ANSWERS).find(([path]) => url.includes(path))?.[1] ?? [200, {}];
    answer.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const device = { user_id: KIM, access_token: "none", device_id: "DEVICE" };
  const { context } = plainSession(new TestAccount(baseUrl, "", device), folder);
  const { database, rooms, events, changes } = context;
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
    loadMembers: async () => undefined,
    guestsOf: () => [],
  });
  const room = rooms.ensure(ROOM);
  const state = { sender: KIM, origin_server_ts: 0 };
  // A key for every ten messages, as in a room where many people write.
  const encryption = { algorithm: "m.megolm.v1.aes-sha2", rotation_period_msgs: 10 };
  rooms.setState(room, { ...state, type: "m.room.encryption", state_key: "", content: encryption });
  rooms.setState(room, { ...state, type: "m.room.member", state_key: KIM, content: { membership: "join" } });

  const history: MatrixEvent[] = [];
  for (let number = 0; number < MESSAGES; number += 1) {
    const sent = await link.encrypt(ROOM, "m.room.message", { msgtype: "m.text", body: `message ${number}` });
    history.push({ event_id: `$${number}`, sender: KIM, origin_server_ts: Date.now(), ...sent });
  }

  let longest = 0;
  let turn = performance.now();
  const clock = setInterval(() => {
    longest = Math.max(longest, performance.now() - turn);
    turn = performance.now();
  }, 1);
  const started = performance.now();
  const opened = await Promise.all(history.map((event) => link.decrypt(ROOM, event)));
  const took = performance.now() - started;
  clearInterval(clock);
  if (opened.some((one) => "locked" in one)) throw new Error("a message could not be decrypted");
  await link.close();
  server.close();
  rmSync(folder, { recursive: true, force: true });
  return [
    inTime(`the longest standstill while ${MESSAGES} messages are decrypted`, longest, 100),
    { ...plain(`decrypting ${MESSAGES} messages`, took, "ms"), timed: true },
  ];
}
