import { Logger } from "../../shared/log.ts";
import { texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";

const log = new Logger("matrix-core/rooms/shared-rooms");

/**
 * The rooms that the reader shares with somebody. Here only those are known where the other one was heard of; a
 * homeserver that can tell them all is asked.
 */
export async function sharedRoomIds(
  { rooms, homeserver }: SessionContext,
  userId: string,
): Promise<ReadonlySet<string>> {
  const known = rooms.roomsOf(userId).map((room) => rooms.idOf(room) ?? "");
  try {
    const { joined } = await homeserver.mutualRooms(userId);
    return new Set([...known, ...texts(joined)]);
  } catch (error) {
    log.debug("the homeserver did not tell the shared rooms", { error });
    return new Set(known);
  }
}
