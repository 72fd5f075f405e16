/*
 * Gathers three separate reads about a member: their moderation state, their account and the
 * room's permissions. All three take the same counter, and raising it by a refresh makes them read
 * again. A failed account or permission read is logged and becomes an empty answer, so one failure
 * doesn't keep the others from showing.
 */
import { useState } from "react";
import { type Moderation, usePersonModeration } from "../../common/controls/person-menus/use-person-moderation.ts";
import type { ReadOf } from "../../common/controls/room-menus/room-rights.ts";
import { useRead } from "../../common/controls/use-read.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomId, UserId } from "../../shared/core-port/identifiers.ts";
import type { MemberAccount } from "../../shared/core-port/people.ts";
import type { PermissionRow } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/moderation/use-mod-view");

type ModViewCore = Pick<Core, "personRights" | "personPermissions" | "memberAccount" | "roomPermissions">;

/** What a moderator is told of a member. Answers that could not be had are empty. */
export interface ModViewRead {
  /**
   * Besides "Reading" this can be without a value, so users must check for both before they take
   * its rights or permissions.
   */
  readonly moderation: ReadOf<Moderation>;
  readonly account: "Reading" | MemberAccount;
  readonly rows: "Reading" | readonly PermissionRow[];
  /** Reads all again; what is on show stays until the answers are there. */
  readonly refresh: () => void;
}

/**
 * An empty account has neither a join date nor an inviter, so it yields no rows.
 */
async function readAccount(core: ModViewCore, roomId: RoomId, userId: UserId): Promise<MemberAccount> {
  try {
    return await core.memberAccount(roomId, userId);
  } catch (error) {
    logger.warn("a member's account could not be read", { roomId, userId, error });
    return {};
  }
}

/**
 * The empty list is not "Reading", so the view goes on without it, but then no permission counts
 * as one that members have anyway.
 */
async function readRows(core: ModViewCore, roomId: RoomId): Promise<readonly PermissionRow[]> {
  try {
    return await core.roomPermissions(roomId);
  } catch (error) {
    logger.warn("a room's permissions could not be read", { roomId, error });
    return [];
  }
}

export function useModView(core: ModViewCore, roomId: RoomId, userId: UserId): ModViewRead {
  const [asks, setAsks] = useState(0);
  const moderation = usePersonModeration(core, roomId, userId, asks);
  const account = useRead(core, [roomId, userId], readAccount, asks);
  // Keyed by the room alone, since these rows don't depend on the member.
  const rows = useRead(core, [roomId], readRows, asks);
  // Counts up from the latest value, so two quick presses go from 0 to 2 and neither is lost.
  return { moderation, account, rows, refresh: () => setAsks((before) => before + 1) };
}
