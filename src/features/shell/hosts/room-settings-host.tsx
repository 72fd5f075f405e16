import { useEffect, useMemo, useState } from "react";
import { lateView } from "../../../common/controls/late-view.tsx";
import type { RoomToInviteTo } from "../../../common/controls/room-menus/room-requests.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { followedListsOf, placementListsOf } from "../../../common/core/places/places.ts";
import { roomInTree } from "../../../common/core/places/room-in-tree.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { CoreError } from "../../../shared/core-error.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { InviteRequest } from "./invite-host.tsx";

const RoomSettingsDialog = lateView(
  async () => (await import("../../room-settings/room-settings-dialog.tsx")).RoomSettingsDialog,
);

interface AskedSettings {
  readonly roomId: RoomId;
  /** The space that was shown when the settings were asked for. */
  readonly spaceId: SpaceId | undefined;
}

export interface RoomSettingsRequest {
  readonly asked: AskedSettings | undefined;
  readonly open: (roomId: RoomId) => void;
  /** Closes the room's settings, and those of no other room that were opened since. */
  readonly close: (roomId: RoomId) => void;
}

/** Holds the room or space whose settings are open. */
export function useRoomSettingsRequest(chosenPlace: ChosenPlaceStore): RoomSettingsRequest {
  const [asked, setAsked] = useState<AskedSettings>();
  const operations = useMemo(
    () => ({
      open: (roomId: RoomId) => {
        const place = chosenPlace.snapshot()?.place;
        setAsked({ roomId, spaceId: place?.kind === "Space" ? place.spaceId : undefined });
      },
      close: (roomId: RoomId) => setAsked((now) => (now?.roomId === roomId ? undefined : now)),
    }),
    [chosenPlace],
  );
  return { asked, ...operations };
}

/** The room as an invitation must know it; one that no list holds goes by the name that its settings show. */
export function inviteRoomOf(core: Core, { roomId, spaceId }: AskedSettings, displayName: string): RoomToInviteTo {
  const inSpace = spaceId === undefined ? undefined : roomInTree(core.spaceTree(spaceId).snapshot(), roomId);
  const listed = followedListsOf(placementListsOf(core.setting("roomsPlacement").snapshot())).flatMap((name) =>
    core[name].snapshot(),
  );
  return inSpace ?? listed.find((room) => room.roomId === roomId) ?? { roomId, displayName, isPrivate: false };
}

interface RoomSettingsHostProps {
  readonly request: RoomSettingsRequest;
  readonly core: Core;
  readonly objectUrls: ObjectUrls;
  readonly notifications: Pick<PageBridge, "onOpenRoom">;
  readonly inviting: InviteRequest;
  readonly chosenPlace: ChosenPlaceStore;
}

/**
 * Closes the settings of a room that the reader is not in any more: nothing there can be saved. It draws nothing, so that a
 * change of a list draws nothing else.
 */
function ClosingWhenOut({ core, asked, onOut }: { core: Core; asked: AskedSettings; onOut: () => void }) {
  const { roomId, spaceId } = asked;
  const close = useLatest(onOut);
  const rail = useStore(core.rail);
  const list = useStore<unknown>(spaceId === undefined ? core.roomsByName : core.spaceTree(spaceId));
  // biome-ignore lint/correctness/useExhaustiveDependencies(rail): the room may be gone from it.
  // biome-ignore lint/correctness/useExhaustiveDependencies(list): the same.
  useEffect(() => {
    core.roomCapabilities(roomId).catch((error) => {
      if (error instanceof CoreError && error.kind === "NotFound") close();
    });
  }, [core, roomId, close, rail, list]);
  return null;
}

export function RoomSettingsHost({
  request: { asked, close },
  core,
  objectUrls,
  notifications,
  inviting,
  chosenPlace,
}: RoomSettingsHostProps) {
  if (!asked) return null;
  return (
    <>
      <ClosingWhenOut core={core} asked={asked} onOut={() => close(asked.roomId)} />
      <RoomSettingsDialog
        key={asked.roomId}
        core={core}
        roomId={asked.roomId}
        spaceId={asked.spaceId}
        objectUrls={objectUrls}
        notifications={notifications}
        onInvite={({ isSpace, displayName }) => {
          if (isSpace) inviting.inviteToSpace(asked.roomId as SpaceId);
          else inviting.inviteToRoom(inviteRoomOf(core, asked, displayName));
        }}
        onDeleted={(roomId) => {
          close(roomId);
          chosenPlace.openAfterLeaving(roomId);
        }}
        onClose={() => close(asked.roomId)}
      />
    </>
  );
}
