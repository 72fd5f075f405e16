import type { Content } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import { type Changes, changesOf, roomChange } from "./changes.ts";

type Stores = Pick<SessionContext, "database" | "rooms" | "changes">;

/**
 * Takes in at once what the reader has just changed on the homeserver, whose next sync answer tells the same. So a view
 * that asks right after an operation sees the outcome. `write` runs in the step's transaction.
 */
export function takeOwnStep({ database, changes }: Stores, write: () => Changes): void {
  const step = database.transaction(() => {
    const step = write();
    changes.runDerivers(step);
    return step;
  });
  changes.publish(step);
}

/** The same for account data; without a room it is the account's own. */
export function takeOwnAccountData(stores: Stores, type: string, content: Content, roomId?: string): void {
  takeOwnStep(stores, () => {
    const room = roomId === undefined ? 0 : stores.rooms.ensure(roomId);
    stores.rooms.setAccountData(room, type, content);
    if (roomId === undefined) return { ...changesOf(), accountData: [type] };
    return changesOf(roomChange({ room, roomId, accountData: [type] }));
  });
}
