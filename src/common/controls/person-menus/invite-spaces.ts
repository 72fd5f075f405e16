/*
 * Works out which of the reader's spaces a person can be invited to, by matching the IDs that the
 * core gives against the spaces in the rail.
 */
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { useRead } from "../use-read.ts";

const logger = new Logger("common/controls/person-menus/invite-spaces");

type InvitingCore = Pick<Core, "rail" | "spacesToInviteTo">;

const NO_SPACES: readonly SpaceSummary[] = [];

/** None when it can't be told. */
async function readInviteSpaces(core: InvitingCore, userId: UserId | undefined): Promise<readonly SpaceSummary[]> {
  if (userId === undefined) return NO_SPACES;
  try {
    const open = new Set(await core.spacesToInviteTo(userId));
    // Filtering the rail keeps its order and drops IDs it doesn't hold; without a snapshot the
    // result is empty.
    return (core.rail.snapshot()?.spaces ?? NO_SPACES).filter(({ spaceId }) => open.has(spaceId));
  } catch (error) {
    logger.warn("it could not be read where a person may be invited", { userId, error });
    return NO_SPACES;
  }
}

/** The spaces to offer in a person's menu. Nothing is read for the reader, who is invited nowhere. */
export function useInviteSpaces(
  core: InvitingCore,
  userId: UserId,
  isReader: boolean,
): "Reading" | readonly SpaceSummary[] {
  // A hook must run on each render, so the reader is passed as undefined, which makes the read
  // return early.
  const spaces = useRead(core, [isReader ? undefined : userId], readInviteSpaces);
  return isReader ? NO_SPACES : spaces;
}
