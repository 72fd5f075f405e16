/*
 * Builds and shows the menu that hangs under the title of a space. SpaceNameMenu reads the
 * reader's rights in the space, binds the actions to that space and hands both to
 * spaceNameMenuEntries, which puts the entries in a fixed order. A chosen entry passes the work
 * on: the copy goes to the clipboard helper, the rest to the room requests. The component keeps no
 * open or closed state of its own; its caller mounts it to open the menu and takes it away on
 * onClose.
 */
import type { RefObject } from "react";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { type MenuEntry, menuItem } from "../../../common/controls/menus/menu-entries.ts";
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

/**
 * The two rights decide whether entries are there, not whether they are disabled. With neither
 * right the menu still holds Space Settings, Edit Space Profile and Copy Space ID, so both
 * separators have an entry on each side and can stay unconditional.
 */
function spaceNameMenuEntries(
  { mayInvite, mayAddRooms }: SpaceRights,
  actions: SpaceNameActions,
): readonly MenuEntry[] {
  return [
    ...(mayInvite ? [menuItem("invite", "Invite to Space", actions.invite, { icon: "UsersPlus" })] : []),
    menuItem("settings", "Space Settings", actions.openSettings, { icon: "Gear" }),
    ...(mayAddRooms
      ? [
          menuItem("channel", "Create Channel", actions.createChannel, { icon: "PlusCircle" }),
          menuItem("category", "Create Category", actions.createCategory, { icon: "FolderSimplePlus" }),
        ]
      : []),
    { kind: "Separator", key: "profile-line" },
    menuItem("profile", "Edit Space Profile", actions.editProfile, { icon: "PencilSimple" }),
    { kind: "Separator", key: "id-line" },
    menuItem("id", "Copy Space ID", actions.copyId, { icon: "IdSquare" }),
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
    // This request takes the whole summary, where the others take the id alone.
    editProfile: () => requests.editSpaceProfile(space),
    copyId: () => void copyOrSay(system, toast, spaceId, "The space ID could not be copied."),
  };
  // The entries stay undefined while the rights are being read, since spaceNameMenuEntries needs
  // settled rights to take apart.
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
