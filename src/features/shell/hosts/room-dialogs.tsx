/*
 * Gathers the requests of all dialogues about rooms in one hook and draws their hosts side by
 * side. A caller runs useRoomDialogs once, passes its operations to whatever asks for a dialogue,
 * and gives the same result to RoomDialogs. Each host gets its own request and decides from it
 * whether to show anything. Two requests are also used by a neighbour: following a link can end in
 * the joining dialogue, and the room settings can ask for an invitation.
 */
import { useState } from "react";
import type { FollowLink } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { System } from "../../../common/core/system.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { EditGroupHost, type EditGroupRequest, useEditGroupRequest } from "../../room-settings/edit-group.tsx";
import { InviteHost, type InviteRequest, useInviteRequest } from "./invite-host.tsx";
import { JoiningHost, type JoiningRequest, useJoiningRequest } from "./joining-host.tsx";
import { linkFollowing } from "./link-following.ts";
import { MessageHost, type MessageRequest, useMessageRequest } from "./message-host.tsx";
import { RoomSettingsHost, type RoomSettingsRequest, useRoomSettingsRequest } from "./room-settings-host.tsx";

/** The dialogues about rooms: for each the one ask that it is open for. The operations stay the same. */
export interface RoomDialogRequests {
  readonly settings: RoomSettingsRequest;
  readonly joining: JoiningRequest;
  readonly inviting: InviteRequest;
  readonly messaging: MessageRequest;
  readonly editing: EditGroupRequest;
  readonly followLink: FollowLink;
}

export function useRoomDialogs(core: Core, chosenPlace: ChosenPlaceStore, opener: RoomOpener): RoomDialogRequests {
  // Made ahead of the others because followLink needs its findToJoin.
  const joining = useJoiningRequest(core);
  // The state is never set again, so followLink keeps one identity for the life of the component.
  // It also keeps the core, the places, the opener and findToJoin of the first render; passing
  // others later has no effect on it.
  const [followLink] = useState(() => linkFollowing(core, chosenPlace, opener, joining.findToJoin));
  return {
    settings: useRoomSettingsRequest(chosenPlace),
    joining,
    inviting: useInviteRequest(core, chosenPlace),
    messaging: useMessageRequest(core),
    editing: useEditGroupRequest(),
    followLink,
  };
}

interface RoomDialogsProps {
  readonly dialogs: RoomDialogRequests;
  readonly objectUrls: ObjectUrls;
  readonly notifications: Pick<PageBridge, "onOpenRoom">;
  readonly shown: {
    readonly core: Core;
    readonly chosenPlace: ChosenPlaceStore;
    readonly system: System;
    readonly opener: RoomOpener;
  };
}

export function RoomDialogs({ dialogs, objectUrls, notifications, shown }: RoomDialogsProps) {
  const { core, chosenPlace, system, opener } = shown;
  // The request for inviting goes to two hosts below. RoomSettingsHost only asks through it, and
  // InviteHost receives the same request, so both must be given the one object.
  const { inviting, messaging, editing, settings, joining } = dialogs;
  return (
    <>
      <InviteHost request={inviting} core={core} system={system} />
      <MessageHost request={messaging} core={core} objectUrls={objectUrls} opener={opener} />
      <EditGroupHost request={editing} core={core} objectUrls={objectUrls} />
      <RoomSettingsHost
        request={settings}
        core={core}
        objectUrls={objectUrls}
        notifications={notifications}
        inviting={inviting}
        chosenPlace={chosenPlace}
      />
      <JoiningHost request={joining} core={core} opener={opener} />
    </>
  );
}
