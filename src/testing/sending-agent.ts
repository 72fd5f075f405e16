/**
 * A process of its own that restores a session and writes into its rooms until it is killed: "kim 1", "kim 2" and so on. It
 * tells its parent of each text that was accepted.
 */
import { setTimeout as pause } from "node:timers/promises";
import * as core from "../matrix-core/module/core-module.ts";
import type { CoreError } from "../shared/core-error.ts";
import type { MessageItem } from "../shared/core-port/messages.ts";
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

// A promise that nobody waits for ends no session, as in the core host.
process.on("unhandledRejection", () => undefined);

const { folder, roomIds, name, pauseMs }: AgentOrders = JSON.parse(process.argv[2] ?? "");
const app = await core.open(folder, `${folder}/logs`, "Talvero test");
const session = await app.restore();
if (!session) throw new Error("nobody is signed in");
const synced = new Promise<void>((resolve) => session.followSync((state) => state === "Running" && resolve()));
const rooms = await Promise.all(roomIds.map((roomId) => followRoom(session, roomId, 120_000)));
for (let next = 1; pauseMs !== undefined; next += 1) {
  const composer = rooms[Math.floor(Math.random() * rooms.length)]?.timeline.composer();
  void composer?.typing(true);
  await pause(Math.random() * pauseMs);
  await composer?.send(`${name} ${next}`);
  process.send?.(next);
}

/** Pages through a timeline; a busy homeserver may be out of reach for a moment. */
const turn = async (page: () => Promise<boolean>): Promise<boolean> => {
  for (;;) {
    try {
      return await page();
    } catch (error) {
      if ((error as Partial<CoreError>).kind !== "Network") throw error;
      await pause(1000);
    }
  }
};

/** A timeline holds only some hundred rows at a time, and nothing of what is on its way while it lies behind a gap. */
const readWhole = async (roomId: string): Promise<readonly MessageItem[]> => {
  const { timeline, rows } = await followRoom(session, roomId);
  while (!(await turn(() => timeline.paginateBackwards(100))));
  const found = new Map<string, MessageItem>();
  for (let isLast = false; ; isLast = await turn(() => timeline.paginateForwards(100))) {
    for (const row of rows()) found.set(row.itemId, row);
    if (isLast) break;
  }
  await timeline.close();
  return [...found.values()];
};
const isLocked = ({ kind }: MessageItem): boolean => kind === "UnableToDecrypt";

await synced;
const end = Date.now() + KEYS_COME_MS;
let read = await Promise.all(roomIds.map(readWhole));
while (read.flat().some((row) => row.isLocalEcho || (isLocked(row) && Date.now() < end))) {
  await pause(1000);
  read = await Promise.all(roomIds.map(readWhole));
}
const reading: AgentReading = {
  rooms: read.map((rows) => rows.filter(({ kind }) => kind === "Message").map(({ body }) => body)),
  locked: read.flat().filter(isLocked).length,
};
await new Promise((sent) => process.send?.(reading, sent));
while (await session.closeWaitsForBackup()) await pause(200);
await app.close();
process.exit();
