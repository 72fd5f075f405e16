import type { RoomId, SpaceId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { useRead } from "../use-read.ts";

const logger = new Logger("common/controls/person-menus/invite-spaces");

type InvitingCore = Pick<Core, "rail" | "roomCapabilities" | "sharedRooms">;

const NO_SPACES: readonly SpaceSummary[] = [];

async function mayInviteTo(core: InvitingCore, spaceId: SpaceId): Promise<boolean> {
  try {
    return (await core.roomCapabilities(spaceId)).canInvite;
  } catch (error) {
    logger.warn("the reader's rights in a space could not be read", { spaceId, error });
    return false;
  }
}

async function spacesOf(core: InvitingCore, userId: UserId): Promise<ReadonlySet<RoomId> | undefined> {
  try {
    const shared = await core.sharedRooms(userId);
    return new Set(shared.filter(({ isSpace }) => isSpace).map(({ roomId }) => roomId));
  } catch (error) {
    logger.warn("the person's spaces could not be read", { userId, error });
    return undefined;
  }
}

/** The reader's spaces to which they may invite a person who is not in them; none when that can't be told. */
async function readInviteSpaces(core: InvitingCore, userId: UserId | undefined): Promise<readonly SpaceSummary[]> {
  if (userId === undefined) return NO_SPACES;
  const spaces = core.rail.snapshot()?.spaces ?? NO_SPACES;
  const [theirs, allowed] = await Promise.all([
    spacesOf(core, userId),
    Promise.all(spaces.map(({ spaceId }) => mayInviteTo(core, spaceId))),
  ]);
  return theirs ? spaces.filter(({ spaceId }, index) => allowed[index] && !theirs.has(spaceId)) : NO_SPACES;
}

/** The spaces to offer in a person's menu. Nothing is read for the reader, who is invited nowhere. */
export function useInviteSpaces(
  core: InvitingCore,
  userId: UserId,
  isReader: boolean,
): "Reading" | readonly SpaceSummary[] {
  const spaces = useRead(core, [isReader ? undefined : userId], readInviteSpaces);
  return isReader ? NO_SPACES : spaces;
}
