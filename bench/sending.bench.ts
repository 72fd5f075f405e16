import { openEncryptedRoom } from "../src/testing/encrypted-room.ts";
import { atMost, type Figure, plain } from "./figure.ts";

const MESSAGES = 30;

interface Sent {
  readonly first: number;
  readonly later: number;
  /** How often the devices were looked at for the later ones. */
  readonly looks: number;
}

/** What messages cost in an encrypted room where people have that many devices. */
async function sent(devices: number): Promise<Sent> {
  const { link, roomId, close } = await openEncryptedRoom({ devices });
  const { olmMachine } = await link.crypto();
  const share = olmMachine.shareRoomKey.bind(olmMachine);
  let looks = 0;
  olmMachine.shareRoomKey = (...given) => {
    looks += 1;
    return share(...given);
  };
  const send = async (): Promise<number> => {
    const started = performance.now();
    await link.encrypt(roomId, "m.room.message", { msgtype: "m.text", body: "hello" });
    return performance.now() - started;
  };
  const first = await send();
  looks = 0;
  const times: number[] = [];
  for (let message = 0; message < MESSAGES; message += 1) times.push(await send());
  await close();
  // What else the machine does only ever adds to it.
  return { first, later: Math.min(...times), looks };
}

/** Messages into encrypted rooms where people have many devices. */
export async function run(): Promise<Figure[]> {
  const few = await sent(100);
  const many = await sent(10_000);
  return [
    plain("the first message into a room with 10,000 devices", many.first, "ms"),
    atMost(`looks at those devices for ${MESSAGES} later ones`, many.looks, 0),
    // With each message the library writes down anew who has its key.
    plain("the fastest of them", many.later, "ms"),
    plain("the same with 100 devices", few.later, "ms"),
  ];
}
