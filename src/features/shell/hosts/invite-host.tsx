import { useMemo, useRef, useState } from "react";
import type { RoomToInviteTo } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { System } from "../../../common/core/system.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { InviteDialog } from "../../inviting/invite/invite-dialog.tsx";
import { type InviteSubject, roomSubject, spaceSubject } from "../../inviting/invite/invite-subject.ts";
import { roomInTree } from "../room/room-in-tree.ts";

const logger = new Logger("features/shell/hosts/invite-host");

export interface InviteRequest {
  readonly asked: InviteSubject | undefined;
  readonly inviteToRoom: (room: RoomToInviteTo) => void;
  readonly inviteToSpace: (spaceId: SpaceId) => void;
  readonly close: () => void;
}

/** Holds what people are to be invited to. It has to be read first; the latest ask wins. */
export function useInviteRequest(core: Core, chosenPlace: ChosenPlaceStore): InviteRequest {
  const [asked, setAsked] = useState<InviteSubject>();
  const count = useRef(0);
  const operations = useMemo(() => {
    const ask = async (subject: Promise<InviteSubject>): Promise<void> => {
      count.current += 1;
      const number = count.current;
      const ready = await subject;
      if (number === count.current) setAsked(ready);
    };
    return {
      inviteToRoom: (room: RoomToInviteTo) => void ask(subjectOfRoom(core, chosenPlace, room)),
      inviteToSpace: (spaceId: SpaceId) => void ask(subjectOfSpace(core, spaceId)),
      close: () => {
        count.current += 1;
        setAsked(undefined);
      },
    };
  }, [core, chosenPlace]);
  return { asked, ...operations };
}

async function subjectOfRoom(core: Core, chosenPlace: ChosenPlaceStore, room: RoomToInviteTo): Promise<InviteSubject> {
  const place = chosenPlace.snapshot()?.place;
  return roomSubject(room, place?.kind === "Space" ? await spaceNameIn(core, place.spaceId) : undefined);
}

async function subjectOfSpace(core: Core, spaceId: SpaceId): Promise<InviteSubject> {
  const [name, landing] = await Promise.all([spaceNameIn(core, spaceId), landingRoomOf(core, spaceId)]);
  return spaceSubject(spaceId, name, landing);
}

async function landingRoomOf(core: Core, spaceId: SpaceId): Promise<RoomToInviteTo | undefined> {
  let roomId: RoomId | undefined;
  try {
    roomId = await core.landingChannel(spaceId);
  } catch (error) {
    logger.warn("a space's landing channel could not be read", { spaceId, error });
  }
  if (roomId === undefined) return undefined;
  const known = roomInTree(core.spaceTree(spaceId).snapshot(), roomId);
  return known ?? { roomId, displayName: await nameInSettings(core, roomId), isPrivate: false };
}

async function spaceNameIn(core: Core, spaceId: SpaceId): Promise<string> {
  const known = core.rail.snapshot()?.spaces.find((space) => space.spaceId === spaceId);
  return known?.displayName ?? nameInSettings(core, spaceId);
}

async function nameInSettings(core: Core, roomId: RoomId): Promise<string> {
  try {
    return (await core.roomSettings(roomId)).displayName;
  } catch (error) {
    logger.warn("a room's name could not be read for the invite dialogue", { roomId, error });
    return roomId;
  }
}

interface InviteHostProps {
  readonly request: InviteRequest;
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly system: System;
}

export function InviteHost({ request: { asked, close }, core, avatars, system }: InviteHostProps) {
  if (!asked) return null;
  return (
    <InviteDialog key={asked.roomId} core={core} subject={asked} avatars={avatars} system={system} onClose={close} />
  );
}
