/*
 * Shows the context menu of one space and carries out what is chosen in it. The entries are
 * derived from the reader's rights at each render. Inviting, settings and profile are handed on to
 * the shared room requests, while leaving is dealt with here: it asks first, calls the core, and
 * then tells the place store.
 */
import type { CardAnchor } from "../../common/controls/cards/placing.ts";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { Menu } from "../../common/controls/menus/menu.tsx";
import { type MenuItem, menuItem } from "../../common/controls/menus/menu-entries.ts";
import { askAndLeave } from "../../common/controls/room-menus/leaving.ts";
import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import { type SpaceRights, useSpaceRights } from "../../common/controls/room-menus/room-rights.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../common/core/places/chosen-place-store.ts";
import type { SpaceSummary } from "../../shared/core-port/rooms.ts";

/** The space whose menu is open, and where. */
export interface OpenSpaceMenu {
  readonly space: SpaceSummary;
  readonly anchor: CardAnchor;
}

interface SpaceMenuActions {
  readonly invite: () => void;
  readonly openSettings: () => void;
  readonly editProfile: () => void;
  readonly leave: () => void;
}

function spaceMenuEntries(
  { mayInvite }: Pick<SpaceRights, "mayInvite">,
  actions: SpaceMenuActions,
): readonly MenuItem[] {
  // Without mayInvite the list starts at the settings entry and has three entries instead of four.
  // The other three do not depend on the rights passed in.
  return [
    ...(mayInvite ? [menuItem("invite", "Invite to Server", actions.invite)] : []),
    menuItem("settings", "Space Settings", actions.openSettings),
    menuItem("profile", "Edit Space Profile", actions.editProfile),
    menuItem("leave", "Leave Space", actions.leave, { danger: true }),
  ];
}

interface SpaceMenuProps {
  readonly core: Core;
  readonly open: OpenSpaceMenu;
  readonly chosenPlace: ChosenPlaceStore;
  readonly requests: RoomRequests;
  readonly onClose: () => void;
}

/** The menu of a space on the rail. It shows once the reader's rights are known. */
export function SpaceMenu({ core, open, chosenPlace, requests, onClose }: SpaceMenuProps) {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const { space, anchor } = open;
  const { spaceId, displayName: name } = space;
  // Either the string "Reading" or the rights themselves. The check for "Reading" has to come
  // before spaceMenuEntries, which takes mayInvite out of an object.
  const rights = useSpaceRights(core, spaceId);

  const leave = async (): Promise<void> => {
    const hasLeft = await askAndLeave(dialogs, toast, { kind: "Space", name }, () => core.leaveSpace(spaceId));
    // The chosen place is touched only once the space has been left. The id goes along because
    // leaving a space other than the open one must not move the reader.
    if (hasLeft) chosenPlace.openAfterLeaving(spaceId);
  };
  const actions = {
    invite: () => requests.inviteToSpace(spaceId),
    openSettings: () => requests.openSettings(spaceId),
    editProfile: () => requests.editSpaceProfile(space),
    // A menu entry expects a callback without a result, so the promise is dropped on purpose.
    leave: () => void leave(),
  };
  return (
    <Menu
      entries={rights === "Reading" ? undefined : spaceMenuEntries(rights, actions)}
      anchor={anchor}
      label={name}
      width="Menu"
      onClose={onClose}
    />
  );
}
