/*
 * Keeps the latest member list of one room in component state, with the groups it comes in
 * flattened into one array, and drops it when the core reports the end.
 */
import { useEffect, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MemberFace } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/search/field/use-room-members");

const NOBODY: readonly MemberFace[] = [];

/** The room's members while they are asked for; nobody until they have come. */
export function useRoomMembers(
  core: Pick<Core, "followMembers">,
  roomId: RoomId,
  following: boolean,
): readonly MemberFace[] {
  // The room's id is kept beside its members, so that right after a change of room the old list is
  // not given out for the new one.
  const [known, setKnown] = useState<{ readonly roomId: RoomId; readonly members: readonly MemberFace[] }>();
  useEffect(() => {
    if (!following) return;
    // React runs what is returned here as the cleanup, before another room is followed and on
    // unmount.
    return core.followMembers(roomId, {
      list: ({ groups }) => setKnown({ roomId, members: groups.flatMap(({ members }) => members) }),
      ended: (error) => {
        if (error) logger.warn("the search field's member list ended", { roomId, error });
        setKnown(undefined);
      },
    });
  }, [core, roomId, following]);
  return following && known?.roomId === roomId ? known.members : NOBODY;
}
