/*
 * Opens the menu of one row, with entries that depend on the kind of its room. `RowMenu` builds
 * the actions once and hands them to a component for channels, groups or conversations with a
 * known partner. That component reads what its entries depend on, and leaves them undefined as
 * long as an answer is due, which keeps the menu from showing half of what it offers. All kinds
 * end in `EntriesMenu`, so place, label and closing are the same for them.
 */
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { MenuEntry } from "../../../common/controls/menus/menu-entries.ts";
import { useInviteSpaces } from "../../../common/controls/person-menus/invite-spaces.ts";
import { useRoomCapabilities } from "../../../common/controls/room-menus/room-rights.ts";
import { useRoomMode } from "../../../common/controls/room-menus/use-room-mode.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { type RowMenuActions, type RowMenuPlace, rowMenuActions } from "./row-menu-actions.ts";
import { directMessageMenuEntries, groupMenuEntries, roomMenuEntries } from "./row-menu-entries.ts";

const logger = new Logger("features/rooms/menus/row-menu");

/** The row whose menu is open, and where. */
export interface OpenRowMenu extends Pick<RowMenuPlace, "room" | "row"> {
  readonly anchor: CardAnchor;
}

/**
 * The caller gives neither `dialogs` nor `toast`, because `RowMenu` takes both from its own hooks.
 */
interface RowMenuProps extends Omit<RowMenuPlace, "room" | "row" | "dialogs" | "toast"> {
  readonly open: OpenRowMenu;
  readonly onClose: () => void;
}

/** The menu of a room's row. It shows once it knows what it offers. */
export function RowMenu({ open, onClose, ...place }: RowMenuProps) {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const { room, row } = open;
  const actions = rowMenuActions({ ...place, room, row, dialogs, toast });
  const shown = { core: place.core, open, actions, onClose };
  // Each kind has its own component because hooks may not be called conditionally: a group's menu
  // so reads no ignored people, and a channel's no spaces to invite to.
  if (!room.isDm) return <RoomMenu {...shown} />;
  if (room.isGroupDm) return <GroupMenu {...shown} />;
  if (room.partnerId !== undefined) return <PartnerMenu {...shown} partnerId={room.partnerId} />;
  // Without a partner there is nothing to read, so the entries are there at once. The undefined
  // partner here means "nobody known", whereas in `PartnerMenu` it means "still reading" and holds
  // the entries back.
  return <EntriesMenu {...shown} entries={directMessageMenuEntries(room, undefined, actions)} />;
}

interface ShownMenuProps {
  readonly core: Core;
  readonly open: OpenRowMenu;
  readonly actions: RowMenuActions;
  readonly onClose: () => void;
}

function EntriesMenu({
  open,
  entries,
  onClose,
}: ShownMenuProps & { readonly entries: readonly MenuEntry[] | undefined }) {
  return <Menu entries={entries} anchor={open.anchor} label={open.room.displayName} width="Menu" onClose={onClose} />;
}

/** Whether the lists show a room outside every space. */
async function readInNoSpace(core: Pick<Core, "roomPlace">, roomId: RoomId): Promise<boolean> {
  try {
    const listing = await core.roomPlace(roomId);
    return listing !== undefined && !listing.place && !listing.isDirect;
  } catch (error) {
    logger.warn("the room's place could not be read", { roomId, error });
    // A failed read counts as "not outside", the same answer as for a room the core has no listing
    // for.
    return false;
  }
}

function RoomMenu(props: ShownMenuProps) {
  const { core, open, actions } = props;
  const { room } = open;
  const mode = useRoomMode(core, room.roomId);
  const inNoSpace = useRead(core, [room.roomId], readInNoSpace);
  const rights = useRoomCapabilities(core, room.roomId);
  const isReading = inNoSpace === "Reading" || rights === "Reading";
  // Both reads must be through, but `mode` is passed on as it is and holds nothing back.
  const entries = isReading ? undefined : roomMenuEntries({ room, rights, inNoSpace, mode }, actions);
  return <EntriesMenu {...props} entries={entries} />;
}

function GroupMenu(props: ShownMenuProps) {
  const { core, open, actions } = props;
  const rights = useRoomCapabilities(core, open.room.roomId);
  const entries = rights === "Reading" ? undefined : groupMenuEntries(open.room, rights, actions);
  return <EntriesMenu {...props} entries={entries} />;
}

function PartnerMenu(props: ShownMenuProps & { readonly partnerId: UserId }) {
  const { core, open, actions, partnerId } = props;
  const ignored = useStore(core.ignored);
  const inviteSpaces = useInviteSpaces(core, partnerId, false);
  // An empty list is truthy, so a reader who ignores nobody does not wait here; an undefined one
  // does.
  const isReading = !ignored || inviteSpaces === "Reading";
  const partner = isReading ? undefined : { ignored: ignored.includes(partnerId), inviteSpaces };
  const entries = partner && directMessageMenuEntries(open.room, partner, actions);
  return <EntriesMenu {...props} entries={entries} />;
}
