import { useEffect, useState } from "react";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { RoomRights } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { useRead } from "../use-read.ts";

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

/** What the reader may do in a room. */
export function useRoomCapabilities(core: Pick<Core, "roomCapabilities">, roomId: RoomId): ReadOf<RoomRights> {
  return useRead(core, [roomId], readCapabilities);
}

export function mayChangePins(rights: ReadOf<RoomRights>): boolean {
  return rights !== "Reading" && rights?.canPin === true;
}

/** Whether the reader may give a group conversation another name or picture. */
export function mayEditGroup(rights: RoomRights | undefined): boolean {
  return rights?.canRename === true || rights?.canChangePicture === true;
}

/** What the reader may do in a space, as its menus ask. */
export interface SpaceRights {
  readonly mayInvite: boolean;
  readonly mayAddRooms: boolean;
}

function mayAddRoomsBy(rights: ReadOf<RoomRights>): boolean {
  return rights !== "Reading" && rights?.canAddChildren === true;
}

/** People are invited to a space itself, or to the channel in which newcomers land. */
function spaceRightsOf(rights: RoomRights | undefined, landing: RoomId | undefined): SpaceRights {
  return { mayInvite: rights?.canInvite === true || landing !== undefined, mayAddRooms: mayAddRoomsBy(rights) };
}

type SpaceReader = Pick<Core, "roomCapabilities" | "landingChannel">;

async function readLanding(core: SpaceReader, spaceId: SpaceId): Promise<RoomId | undefined> {
  try {
    return await core.landingChannel(spaceId);
  } catch (error) {
    logger.warn("the reader's rights could not be read", { what: "landing channel", roomId: spaceId, error });
    return undefined;
  }
}

async function readSpaceRights(core: SpaceReader, spaceId: SpaceId): Promise<SpaceRights> {
  const [rights, landing] = await Promise.all([readCapabilities(core, spaceId), readLanding(core, spaceId)]);
  return spaceRightsOf(rights, landing);
}

export function useSpaceRights(core: SpaceReader, spaceId: SpaceId): "Reading" | SpaceRights {
  return useRead(core, [spaceId], readSpaceRights);
}

/** Whether the reader may add rooms to a space; asked again with every `version`, and false until it is known. */
export function useAddRoomsRight(core: Pick<Core, "roomCapabilities">, spaceId: SpaceId, version: unknown): boolean {
  return mayAddRoomsBy(useRead(core, [spaceId], readCapabilities, version));
}

/**
 * Whether the reader may invite to a room; false until it is known. It is asked at each change of `activations`, and
 * never at 0 or without a core: a long list asks about no room that the reader does not turn to.
 */
export function useInviteRight(
  core: Pick<Core, "roomCapabilities"> | undefined,
  roomId: RoomId,
  activations: number,
): boolean {
  const [mayInvite, setMayInvite] = useState(false);
  useEffect(() => {
    if (!core || activations === 0) return;
    let isCurrent = true;
    void readCapabilities(core, roomId).then((rights) => {
      if (isCurrent) setMayInvite(rights?.canInvite === true);
    });
    return () => {
      isCurrent = false;
    };
  }, [core, roomId, activations]);
  return mayInvite;
}
