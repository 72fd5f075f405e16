import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { copyUserIdEntry } from "../../../common/controls/menus/clipboard-copy.ts";
import type { MenuEntry, MenuItem } from "../../../common/controls/menus/menu-entries.ts";
import { withLines } from "../../../common/controls/menus/menu-groups.ts";
import { ignoreEntries } from "../../../common/controls/person-menus/ignore-actions.ts";
import { inviteEntries, type OfferedSpace } from "../../../common/controls/person-menus/invite-to-space.ts";
import { mayEditGroup, type ReadOf } from "../../../common/controls/room-menus/room-rights.ts";
import { notificationModeEntries } from "../../../common/controls/room-menus/use-room-mode.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomMode, RoomRights } from "../../../shared/core-port/rooms.ts";
import { DURATIONS } from "./mute-durations.ts";
import type { RowMenuActions } from "./row-menu-actions.ts";

/** What a menu shows of its room. */
type MenuRoom = Pick<RoomSummary, "displayName" | "isPinned" | "isUnread" | "isMuted">;

interface ItemLook {
  readonly icon?: GlyphName;
  readonly danger?: boolean;
  readonly disabled?: boolean;
}

const item = (key: string, label: string, run: () => void, look: ItemLook = {}): MenuItem => ({
  kind: "Item",
  key,
  label,
  ...look,
  action: { kind: "Run", run },
});

const submenu = (key: string, label: string, entries: readonly MenuEntry[]): MenuItem => ({
  kind: "Item",
  key,
  label,
  action: { kind: "Submenu", entries },
});

const pinItem = ({ isPinned }: MenuRoom, actions: RowMenuActions, look?: ItemLook): MenuItem =>
  isPinned ? item("unpin", "Unpin", actions.unpin, look) : item("pin", "Pin", actions.pin, look);

const markReadItem = ({ isUnread }: MenuRoom, actions: RowMenuActions): MenuItem =>
  item("read", "Mark as Read", actions.markRead, { disabled: !isUnread });

const copyChannelIdItem = (actions: RowMenuActions): MenuItem =>
  item("channel-id", "Copy Channel ID", actions.copyChannelId, { icon: "IdSquare" });

/** Mutes the room for a while, or ends that; the subject says whom the reader mutes. */
function muteEntry({ isMuted }: MenuRoom, subject: string, actions: RowMenuActions): MenuItem {
  if (isMuted) return item("unmute", `Unmute ${subject}`, actions.unmute);
  const lengths = DURATIONS.map(({ duration, label }) => item(duration, label, () => actions.mute(duration)));
  return submenu("mute", `Mute ${subject}`, lengths);
}

interface ChannelFacts {
  readonly room: MenuRoom;
  readonly rights: RoomRights | undefined;
  readonly inNoSpace: boolean;
  readonly mode: ReadOf<RoomMode>;
}

export function roomMenuEntries(
  { room, rights, inNoSpace, mode }: ChannelFacts,
  actions: RowMenuActions,
): readonly MenuEntry[] {
  return [
    rights?.canInvite && item("invite", "Invite to Channel", actions.invite),
    inNoSpace && pinItem(room, actions),
    submenu("notifications", "Notifications", notificationModeEntries(mode, actions.setMode)),
    rights?.mayEditSettings && item("edit", "Edit Channel", actions.editChannel),
    inNoSpace && item("nickname", "Change Nickname", actions.changeNickname),
    item("link", "Copy Link", actions.copyLink),
    item("leave", "Leave", actions.leave, { danger: true }),
  ].filter((entry) => entry !== undefined && entry !== false);
}

/** What the menu of a conversation knows of the other person. */
interface MenuPartner {
  readonly ignored: boolean;
  readonly inviteSpaces: readonly OfferedSpace[];
}

export function directMessageMenuEntries(
  room: MenuRoom,
  partner: MenuPartner | undefined,
  actions: RowMenuActions,
): readonly MenuEntry[] {
  const close = item("close", "Close DM", actions.closeDm);
  const copyId = copyChannelIdItem(actions);
  return withLines([
    [markReadItem(room, actions)],
    [pinItem(room, actions, { icon: "PushPin" })],
    partner ? [item("profile", "Profile", actions.profile), close] : [close],
    partner
      ? [
          ...inviteEntries("Invite to Server", partner.inviteSpaces, actions.inviteToServer),
          ...ignoreEntries({ isReader: false, ignored: partner.ignored }, actions),
        ]
      : [],
    [muteEntry(room, `@${room.displayName}`, actions)],
    partner ? [copyUserIdEntry(actions.copyUserId), copyId] : [copyId],
  ]);
}

export function groupMenuEntries(
  room: MenuRoom,
  rights: RoomRights | undefined,
  actions: RowMenuActions,
): readonly MenuEntry[] {
  return withLines([
    [markReadItem(room, actions)],
    [pinItem(room, actions, { icon: "PushPin" })],
    [
      ...(rights?.canInvite ? [item("invites", "Invites", actions.invites)] : []),
      ...(mayEditGroup(rights) ? [item("edit-group", "Edit Group", actions.editGroup)] : []),
    ],
    [muteEntry(room, "Conversation", actions)],
    [item("leave-group", "Leave Group", actions.leaveGroup, { danger: true })],
    [copyChannelIdItem(actions)],
  ]);
}
