/*
 * Works out what an invitation is to, for a room or for a whole space, and hands it on as an
 * invite subject. Names and rooms are looked up in the core's snapshots first, and asked of the
 * core only where these lack them. A request that rejects is logged and gives way to a plainer
 * value, so the callers get a subject even then.
 */
import type { RoomToInviteTo } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { roomInTree } from "../../../common/core/places/room-in-tree.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { type InviteSubject, roomSubject, spaceSubject } from "../../inviting/invite/invite-subject.ts";

const logger = new Logger("features/shell/hosts/subject-reading");

/** What people are invited to by way of a room, as the place shown now tells it. Never fails. */
export async function subjectOfRoom(
  core: Core,
  chosenPlace: ChosenPlaceStore,
  room: RoomToInviteTo,
): Promise<InviteSubject> {
  const place = chosenPlace.snapshot()?.place;
  return roomSubject(room, place?.kind === "Space" ? await spaceNameIn(core, place.spaceId) : undefined);
}

/** What people are invited to by way of a space. Never fails. */
export async function subjectOfSpace(core: Core, spaceId: SpaceId): Promise<InviteSubject> {
  const [displayName, landing] = await Promise.all([spaceNameIn(core, spaceId), landingRoomOf(core, spaceId)]);
  return spaceSubject({ spaceId, displayName }, landing);
}

/**
 * No room comes back both for a space without a landing channel and for one whose channel could
 * not be read; only the log tells the two apart.
 */
async function landingRoomOf(core: Core, spaceId: SpaceId): Promise<RoomToInviteTo | undefined> {
  let roomId: RoomId | undefined;
  try {
    roomId = await core.landingChannel(spaceId);
  } catch (error) {
    logger.warn("a space's landing channel could not be read", { spaceId, error });
  }
  if (roomId === undefined) return undefined;
  const known = roomInTree(core.spaceTree(spaceId).snapshot(), roomId);
  if (known) return known;
  // The tree of a space that is not shown is not there to be asked.
  const [displayName, isPrivate] = await Promise.all([nameInSettings(core, roomId), isPrivateRoom(core, roomId)]);
  return { roomId, displayName, isPrivate };
}

async function isPrivateRoom(core: Core, roomId: RoomId): Promise<boolean> {
  try {
    // No answer counts as not private, the same as a failed request.
    return (await core.roomPrivacy(roomId))?.isPrivate ?? false;
  } catch (error) {
    logger.warn("a room's privacy could not be read for the invite dialogue", { roomId, error });
    return false;
  }
}

async function spaceNameIn(core: Core, spaceId: SpaceId): Promise<string> {
  const known = core.rail.snapshot()?.spaces.find((space) => space.spaceId === spaceId);
  return known?.displayName ?? nameInSettings(core, spaceId);
}

/**
 * Serves spaces as well as rooms, since a space's id is passed here too. When the settings cannot
 * be read, the id itself stands as the name.
 */
async function nameInSettings(core: Core, roomId: RoomId): Promise<string> {
  try {
    return (await core.roomSettings(roomId)).displayName;
  } catch (error) {
    logger.warn("a room's name could not be read for the invite dialogue", { roomId, error });
    return roomId;
  }
}
