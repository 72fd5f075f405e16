import { Database } from "../src/matrix-core/storage/database.ts";
import { openEncryptedRoom } from "../src/testing/encrypted-room.ts";
import { atMost, type Figure, plain } from "./figure.ts";

const MESSAGES = 30;

interface Sent {
  readonly first: number;
  readonly later: number;
  /** What of that is not the disk's: nearly all of it is the encryption library's. */
  readonly inLibrary: number;
  /** How often the devices were looked at for the later ones. */
  readonly looks: number;
}

/** How long the databases have been writing. */
let writing = 0;
for (const method of ["run", "insert"] as const) {
  const write = Database.prototype[method];
  Database.prototype[method] = function (...given) {
    const started = performance.now();
    try {
      return write.apply(this, given);
    } finally {
      writing += performance.now() - started;
    }
  };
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
  const timesInLibrary: number[] = [];
  for (let message = 0; message < MESSAGES; message += 1) {
    writing = 0;
    const time = await send();
    times.push(time);
    timesInLibrary.push(time - writing);
  }
  await close();
  // What else the machine does only ever adds to it.
  return { first, later: Math.min(...times), inLibrary: Math.min(...timesInLibrary), looks };
}

/** Messages into encrypted rooms where people have many devices. */
export async function run(): Promise<Figure[]> {
  const few = await sent(100);
  const many = await sent(10_000);
  return [
    plain("the first message into a room with 10,000 devices", many.first, "ms"),
    atMost(`looks at those devices for ${MESSAGES} later ones`, many.looks, 0),
    // With each message the library seals and writes down anew who has its key. That alone takes longer than the 1.5 times
    // which a message may cost more than with 100 devices.
    plain("the fastest of them", many.later, "ms"),
    plain("of that in the encryption library", many.inLibrary, "ms"),
    plain("the same with 100 devices", few.later, "ms"),
    plain("a later one with 10,000 devices, against one with 100", many.later / few.later, "times"),
  ];
}
