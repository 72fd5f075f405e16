import { WriteChain } from "../../shared/write-chain.ts";
import { record, texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";

const TYPE = "m.direct";

/** Marks a room as the reader's direct conversation with some people, on all their devices. */
export type MarkDirect = (roomId: string, userIds: readonly string[]) => Promise<void>;

/** One write after another: each is made of the whole list as the one before left it. */
export function openDirectRooms(context: SessionContext): MarkDirect {
  const writes = new WriteChain();
  return (roomId, userIds) =>
    writes.run(async () => {
      const direct: Record<string, unknown> = { ...record(context.rooms.accountData(0, TYPE)) };
      const missing = userIds.filter((userId) => !texts(direct[userId]).includes(roomId));
      if (missing.length === 0) return;
      for (const userId of missing) direct[userId] = [...texts(direct[userId]), roomId];
      await context.homeserver.setAccountData(TYPE, direct);
      takeOwnAccountData(context, TYPE, direct);
    });
}
