import { useEffect, useState } from "react";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { RoomRights } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";

const logger = new Logger("common/controls/room-menus/room-rights");

/** What was read of a room: "Reading" until its first answer is there, nothing when it could not be read. */
export type ReadOf<Value> = "Reading" | Value | undefined;

export async function readCapabilities(
  core: Pick<Core, "roomCapabilities">,
  roomId: RoomId,
): Promise<RoomRights | undefined> {
  try {
    return await core.roomCapabilities(roomId);
  } catch (error) {
    logger.warn("the reader's rights could not be read", { what: "rights", roomId, error });
    return undefined;
  }
}

/**
 * Reads something of a room, and again for another room or `version`. Another version's answer replaces the one before
 * it once it is there; another room's is never given.
 */
export function useRead<Reader, Value>(
  core: Reader,
  roomId: RoomId,
  read: (core: Reader, roomId: RoomId) => Promise<Value>,
  version?: unknown,
): "Reading" | Value {
  const [answer, setAnswer] = useState<{ readonly roomId: RoomId; readonly value: Value }>();

  useEffect(() => {
    let isCurrent = true;
    void read(core, roomId).then((value) => {
      if (isCurrent) setAnswer({ roomId, value });
    });
    return () => {
      isCurrent = false;
    };
  }, [core, roomId, read, version]);

  return answer?.roomId === roomId ? answer.value : "Reading";
}

/** What the reader may do in a room. */
export function useRoomCapabilities(core: Pick<Core, "roomCapabilities">, roomId: RoomId): ReadOf<RoomRights> {
  return useRead(core, roomId, readCapabilities);
}

export function mayChangePins(rights: ReadOf<RoomRights>): boolean {
  return rights !== "Reading" && rights?.canPin === true;
}

/** Whether the reader may give a group conversation another name or picture. */
export function mayEditGroup(rights: RoomRights | undefined): boolean {
  return rights?.canRename === true || rights?.canChangePicture === true;
}
