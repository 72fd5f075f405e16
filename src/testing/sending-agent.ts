/**
 * A process of its own that signs in, or restores its session, and writes into a room until it is killed: "kim 1",
 * "kim 2" and so on. The number goes on from what its store and its parent know. It tells its parent of each text that
 * was accepted.
 */
import { setTimeout as pause } from "node:timers/promises";
import { core } from "../matrix-core/binding/module.ts";
import type { MessageItem } from "../shared/core-port/messages.ts";
import { followRoom } from "./open-messages.ts";

export interface AgentOrders {
  readonly folder: string;
  readonly homeserver: string;
  readonly user: string;
  readonly password: string;
  readonly roomId: string;
  readonly name: string;
  /** The last number that is known to have been accepted. */
  readonly last: number;
  /** Without it the agent only sends what it had accepted before, and ends. */
  readonly writes: boolean;
}

const orders = JSON.parse(process.argv[2] ?? "") as AgentOrders;
const app = await core.open(orders.folder, `${orders.folder}/logs`, "Talvero test");
const session = (await app.restore()) ?? (await app.loginWithPassword(orders.homeserver, orders.user, orders.password));
const room = await followRoom(session, orders.roomId);
await room.reach((rows) => rows.length > 0);

const isOwn = (row: MessageItem): boolean => row.isOwn && row.kind === "Message";
const numbers = room
  .rows()
  .filter(isOwn)
  .map((row) => Number(row.body.split(" ")[1]));
let next = Math.max(orders.last, ...numbers) + 1;
process.send?.("ready");
while (orders.writes) {
  await room.timeline.composer().send(`${orders.name} ${next}`);
  process.send?.(next);
  next += 1;
  // Faster than the homeserver answers, so that a kill always meets some on their way.
  await pause(25);
}
while (
  !room
    .rows()
    .filter(isOwn)
    .every((row) => !row.isLocalEcho)
)
  await pause(50);
await app.close();
process.exit();
