/**
 * A process of its own that restores a session and writes into its rooms until it is killed: "kim 1", "kim 2" and so on. It
 * tells its parent of each text that was accepted.
 */
import { setTimeout as pause } from "node:timers/promises";
import { core } from "../matrix-core/binding/module.ts";
import { followRoom } from "./open-messages.ts";

export interface AgentOrders {
  readonly folder: string;
  readonly roomIds: readonly string[];
  readonly name: string;
  /** The longest time between two texts. Without it the agent only sends what was accepted before, reads all, and ends. */
  readonly pauseMs?: number;
}

/** What an agent reads in its rooms. */
export interface AgentReading {
  readonly rooms: readonly (readonly string[])[];
  readonly locked: number;
}

/** How long the last keys may take. */
const KEYS_COME_MS = 60_000;

const { folder, roomIds, name, pauseMs }: AgentOrders = JSON.parse(process.argv[2] ?? "");
const app = await core.open(folder, `${folder}/logs`, "Talvero test");
const session = await app.restore();
if (!session) throw new Error("nobody is signed in");
const synced = new Promise<void>((resolve) => session.followSync((state) => state === "Running" && resolve()));
const rooms = await Promise.all(roomIds.map((roomId) => followRoom(session, roomId, 120_000)));
for (let next = 1; pauseMs !== undefined; next += 1) {
  const room = rooms[Math.floor(Math.random() * rooms.length)];
  await room?.timeline.composer().send(`${name} ${next}`);
  process.send?.(next);
  await pause(Math.random() * pauseMs);
}

await synced;
const count = (counts: (row: ReturnType<(typeof rooms)[0]["rows"]>[0]) => boolean): number =>
  rooms.flatMap((room) => room.rows().filter(counts)).length;
while (count(({ isLocalEcho }) => isLocalEcho) > 0) await pause(50);
const end = Date.now() + KEYS_COME_MS;

/** A room's rows from its beginning on. An open timeline holds only some hundred of them at a time. */
async function readWhole({ timeline, rows }: (typeof rooms)[0]) {
  const found = new Map<string, ReturnType<typeof rows>[0]>();
  while (!(await timeline.paginateBackwards(100)));
  for (let isLast = false; ; isLast = await timeline.paginateForwards(100)) {
    while (rows().some(isLocked) && Date.now() < end) await pause(200);
    for (const row of rows()) found.set(row.itemId, row);
    if (isLast) return [...found.values()];
  }
}
const isLocked = ({ kind }: { readonly kind: string }): boolean => kind === "UnableToDecrypt";
const whole = await Promise.all(rooms.map(readWhole));
const reading: AgentReading = {
  rooms: whole.map((rows) => rows.filter(({ kind }) => kind === "Message").map(({ body }) => body)),
  locked: whole.flat().filter(isLocked).length,
};
await new Promise((sent) => process.send?.(reading, sent));
while (await session.closeWaitsForBackup()) await pause(200);
await app.close();
process.exit();
