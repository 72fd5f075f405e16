import { Logger } from "../../shared/log.ts";
import { texts } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";

const log = new Logger("matrix-core/rooms/shared-rooms");

/** How long a homeserver has for what this device doesn't know: the menus of people wait for the answer. */
const PATIENCE_MS = 500;
/** Homeservers that can't tell. They are not asked again. */
const ignorant = new WeakSet<SessionContext["homeserver"]>();

/**
 * The rooms that the reader shares with somebody. Here only those are known where the other one was heard of; a
 * homeserver that can tell them all is asked.
 */
export async function sharedRoomIds(
  { rooms, homeserver }: SessionContext,
  userId: string,
): Promise<ReadonlySet<string>> {
  const known = rooms.roomsOf(userId).map((room) => rooms.idOf(room) ?? "");
  if (ignorant.has(homeserver)) return new Set(known);
  try {
    const { joined } = await homeserver.mutualRooms(userId, { timeoutMs: PATIENCE_MS });
    return new Set([...known, ...texts(joined)]);
  } catch (error) {
    log.debug("the homeserver did not tell the shared rooms", { error });
    if (error instanceof HomeserverError && error.kind === "NotOffered") ignorant.add(homeserver);
    return new Set(known);
  }
}
