import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { SharedRoom } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/profiles/full-profile/use-shared-rooms");

/** A failure only leaves a part of the profile empty. */
async function readOrWarn<Value>(
  reading: Promise<Value>,
  userId: UserId,
  failed: "count" | "list",
): Promise<Value | undefined> {
  try {
    return await reading;
  } catch (error) {
    logger.warn("the rooms shared with a person could not be read", { failed, userId, error });
    return undefined;
  }
}

const readCount = (core: Pick<Core, "sharedRoomCount">, userId: UserId) =>
  readOrWarn(core.sharedRoomCount(userId), userId, "count");
const readRooms = (core: Pick<Core, "sharedRooms">, userId: UserId) =>
  readOrWarn(core.sharedRooms(userId), userId, "list");

/** How many rooms the reader shares with a person, told anew for another `version`; absent until it is known. */
export function useSharedRoomCount(
  core: Pick<Core, "sharedRoomCount">,
  userId: UserId,
  version?: number,
): number | undefined {
  const count = useRead(core, [userId], readCount, version);
  return count === "Reading" ? undefined : count;
}

/** The rooms and spaces that the reader shares with a person; absent until they are known. */
export function useSharedRooms(core: Pick<Core, "sharedRooms">, userId: UserId): readonly SharedRoom[] | undefined {
  const rooms = useRead(core, [userId], readRooms);
  return rooms === "Reading" ? undefined : rooms;
}
