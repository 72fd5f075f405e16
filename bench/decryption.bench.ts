import type { MatrixEvent } from "../src/matrix-core/matrix-event.ts";
import { openEncryptedRoom } from "../src/testing/encrypted-room.ts";
import { type Figure, inTime, plain } from "./figure.ts";

const MESSAGES = 1000;

/** How long the core's one thread stands still while a long encrypted history is opened. */
export async function run(): Promise<Figure[]> {
  // A key for every ten messages, as in a room where many people write.
  const { roomId, link, context, close } = await openEncryptedRoom({ settings: { rotation_period_msgs: 10 } });
  const history: MatrixEvent[] = [];
  for (let number = 0; number < MESSAGES; number += 1) {
    const sent = await link.encrypt(roomId, "m.room.message", { msgtype: "m.text", body: `message ${number}` });
    history.push({ event_id: `$${number}`, sender: context.userId, origin_server_ts: Date.now(), ...sent });
  }

  let longest = 0;
  let turn = performance.now();
  const clock = setInterval(() => {
    longest = Math.max(longest, performance.now() - turn);
    turn = performance.now();
  }, 1);
  const started = performance.now();
  const opened = await Promise.all(history.map((event) => link.decrypt(roomId, event)));
  const took = performance.now() - started;
  clearInterval(clock);
  if (opened.some((one) => "locked" in one)) throw new Error("a message could not be decrypted");
  await close();
  return [
    inTime(`the longest standstill while ${MESSAGES} messages are decrypted`, longest, 100),
    { ...plain(`decrypting ${MESSAGES} messages`, took, "ms"), timed: true },
  ];
}
