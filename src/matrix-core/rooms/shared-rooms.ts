import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { texts } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { isOut } from "./standing.ts";

const log = new Logger("matrix-core/rooms/shared-rooms");

/** How long the first answer about somebody is waited for: the menus of people wait for it. */
const PATIENCE_MS = 300;
const LIMIT_MS = 10_000;

interface Told {
  /** Homeservers that can't tell are not asked again. */
  isIgnorant?: boolean;
  /** What the homeserver told last of each person. */
  readonly shared: Map<string, readonly string[]>;
}
const toldBy = new WeakMap<SessionContext["homeserver"], Told>();

/**
 * The rooms that the reader shares with somebody. Here only those are known where the other one was heard of; a
 * homeserver that can tell them all is asked. What it told before stands in until it has answered.
 */
export async function sharedRoomIds(
  { rooms, homeserver }: SessionContext,
  userId: string,
): Promise<ReadonlySet<string>> {
  const told: Told = toldBy.get(homeserver) ?? { shared: new Map() };
  toldBy.set(homeserver, told);
  if (!told.isIgnorant) {
    const asking = homeserver.mutualRooms(userId, { timeoutMs: LIMIT_MS }).then(
      ({ joined }) => void told.shared.set(userId, texts(joined)),
      (error: unknown) => {
        log.debug("the homeserver did not tell the shared rooms", { error });
        told.isIgnorant = error instanceof HomeserverError && error.kind === "NotOffered";
      },
    );
    if (!told.shared.has(userId)) await within(PATIENCE_MS, asking);
  }
  const known = rooms.roomsOf(userId).map((room) => rooms.idOf(room) ?? "");
  const hasLeft = (roomId: string): boolean => isOut(rooms.memberIn(roomId, userId)?.membership);
  return new Set([...known, ...(told.shared.get(userId) ?? []).filter((roomId) => !hasLeft(roomId))]);
}
