import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonPermissions, PersonRights } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { useStore } from "../../core/use-store.ts";
import type { ReadOf } from "../room-menus/room-rights.ts";
import { useRead } from "../use-read.ts";
import { moderationWrites } from "./moderation-writes.ts";

const logger = new Logger("common/controls/person-menus/use-person-moderation");

/** What the reader may do to a person in a room, and what the person may do there. */
export interface Moderation {
  readonly rights: PersonRights;
  readonly permissions: PersonPermissions;
}

type ModerationReader = Pick<Core, "personRights" | "personPermissions">;

/** Nothing without a room, and where it could not be read. */
async function readModeration(
  core: ModerationReader,
  roomId: RoomId | undefined,
  userId: UserId,
): Promise<Moderation | undefined> {
  if (roomId === undefined) return undefined;
  try {
    const [rights, permissions] = await Promise.all([
      core.personRights(roomId, userId),
      core.personPermissions(roomId, userId),
    ]);
    return { rights, permissions };
  } catch (error) {
    logger.warn("a person's moderation could not be read", { roomId, userId, error });
    return undefined;
  }
}

/** A person's moderation, read again whenever the reader has moderated somebody, and for another `version`. */
export function usePersonModeration(
  core: ModerationReader,
  roomId: RoomId | undefined,
  userId: UserId,
  version = 0,
): ReadOf<Moderation> {
  const writes = useStore(moderationWrites);
  const read = useRead(core, [roomId, userId], readModeration, `${writes} ${version}`);
  return roomId === undefined ? undefined : read;
}

export const mayKick = ({ canKick, outranks }: PersonRights): boolean => canKick && outranks;
export const mayBan = ({ canBan, outranks }: PersonRights): boolean => canBan && outranks;
