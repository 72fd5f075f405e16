import type { RefObject } from "react";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { MenuEntry, MenuItem } from "../../../common/controls/menus/menu-entries.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { type SpaceRights, useSpaceRights } from "../../../common/controls/room-menus/room-rights.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";

interface SpaceNameActions {
  readonly invite: () => void;
  readonly openSettings: () => void;
  readonly createChannel: () => void;
  readonly createCategory: () => void;
  readonly editProfile: () => void;
  readonly copyId: () => void;
}

function spaceNameMenuEntries(
  { mayInvite, mayAddRooms }: SpaceRights,
  actions: SpaceNameActions,
): readonly MenuEntry[] {
  const item = (key: string, label: string, icon: GlyphName, run: () => void): MenuItem => ({
    kind: "Item",
    key,
    label,
    icon,
    action: { kind: "Run", run },
  });
  return [
    ...(mayInvite ? [item("invite", "Invite to Space", "UsersPlus", actions.invite)] : []),
    item("settings", "Space Settings", "Gear", actions.openSettings),
    ...(mayAddRooms
      ? [
          item("channel", "Create Channel", "PlusCircle", actions.createChannel),
          item("category", "Create Category", "FolderSimplePlus", actions.createCategory),
        ]
      : []),
    { kind: "Separator", key: "profile-line" },
    item("profile", "Edit Space Profile", "PencilSimple", actions.editProfile),
    { kind: "Separator", key: "id-line" },
    item("id", "Copy Space ID", "IdSquare", actions.copyId),
  ];
}

interface SpaceNameMenuProps {
  readonly core: Core;
  readonly space: SpaceSummary;
  readonly titleRow: TargetBox;
  /** The space's name, to which the focus returns. */
  readonly opener: RefObject<HTMLButtonElement | null>;
  readonly system: System;
  readonly requests: RoomRequests;
  readonly onClose: () => void;
}

/** The menu under a space's name. It shows once the reader's rights are known. */
export function SpaceNameMenu({ core, space, titleRow, opener, system, requests, onClose }: SpaceNameMenuProps) {
  const toast = useToast();
  const { spaceId, displayName } = space;
  const rights = useSpaceRights(core, spaceId);
  const actions = {
    invite: () => requests.inviteToSpace(spaceId),
    openSettings: () => requests.openSettings(spaceId),
    createChannel: () => requests.createChannel(spaceId),
    createCategory: () => requests.createCategory(spaceId),
    editProfile: () => requests.editSpaceProfile(space),
    copyId: () => void copyOrSay(system, toast, spaceId, "The space ID could not be copied."),
  };
  return (
    <Menu
      entries={rights === "Reading" ? undefined : spaceNameMenuEntries(rights, actions)}
      anchor={{ kind: "UnderCentre", target: titleRow }}
      label={displayName}
      width="SpaceMenu"
      opener={opener}
      onClose={onClose}
    />
  );
}
