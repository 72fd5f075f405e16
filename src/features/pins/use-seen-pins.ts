import { useEffect } from "react";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/pins/use-seen-pins");

/** Tells the core that the reader sees the room's pins: now, and whenever a newer one comes. */
export function useSeenPins(core: Pick<Core, "roomPins" | "seePins">, roomId: RoomId): void {
  const newest = useStore(core.roomPins(roomId))?.pinned[0];
  useEffect(() => {
    core.seePins(roomId).catch((error) => {
      logger.warn("the seen pin could not be kept", { roomId, newest, error });
    });
  }, [core, roomId, newest]);
}
