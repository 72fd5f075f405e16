/*
 * Decides which entries a row's menu shows for a channel, a conversation with one person or a
 * group. The three builders take plain facts about the room and return entries whose callbacks
 * come from RowMenuActions, so nothing here sends a request itself. Conversations and groups are
 * laid out as groups of entries that withLines parts with separators, while a channel's menu is
 * one flat list.
 */
import { copyUserIdEntry } from "../../../common/controls/menus/clipboard-copy.ts";
import { type MenuEntry, type MenuItem, menuItem, submenuItem } from "../../../common/controls/menus/menu-entries.ts";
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

/**
 * Offers the way out of the present state: Unpin for a pinned room, Pin otherwise. The menus of
 * conversations and groups pass an icon, the channel menu none.
 */
const pinItem = ({ isPinned }: MenuRoom, actions: RowMenuActions, look?: Pick<MenuItem, "icon">): MenuItem =>
  isPinned ? menuItem("unpin", "Unpin", actions.unpin, look) : menuItem("pin", "Pin", actions.pin, look);

/**
 * Stays in the menu when nothing is unread, but disabled, so the entries after it do not change
 * place.
 */
const markReadItem = ({ isUnread }: MenuRoom, actions: RowMenuActions): MenuItem =>
  menuItem("read", "Mark as Read", actions.markRead, { disabled: !isUnread });

const copyChannelIdItem = (actions: RowMenuActions): MenuItem =>
  menuItem("channel-id", "Copy Channel ID", actions.copyChannelId, { icon: "IdSquare" });

/** Mutes the room for a while, or ends that; the subject says whom the reader mutes. */
function muteEntry({ isMuted }: MenuRoom, subject: string, actions: RowMenuActions): MenuItem {
  // A muted room gets a plain item without lengths, so the mute has to be ended before another
  // length can be chosen here.
  if (isMuted) return menuItem("unmute", `Unmute ${subject}`, actions.unmute);
  const lengths = DURATIONS.map(({ duration, label }) => menuItem(duration, label, () => actions.mute(duration)));
  return submenuItem("mute", `Mute ${subject}`, lengths);
}

interface ChannelFacts {
  readonly room: MenuRoom;
  /**
   * When undefined, the entries for inviting and editing are left out.
   */
  readonly rights: RoomRights | undefined;
  readonly inNoSpace: boolean;
  readonly mode: ReadOf<RoomMode>;
}

export function roomMenuEntries(
  { room, rights, inNoSpace, mode }: ChannelFacts,
  actions: RowMenuActions,
): readonly MenuEntry[] {
  // An entry that does not apply leaves undefined or false in its place: without rights the first
  // slot is undefined, with canInvite off it is false. The filter drops these two and keeps the
  // order of the rest.
  return [
    rights?.canInvite && menuItem("invite", "Invite to Channel", actions.invite),
    inNoSpace && pinItem(room, actions),
    submenuItem("notifications", "Notifications", notificationModeEntries(mode, actions.setMode)),
    rights?.mayEditSettings && menuItem("edit", "Edit Channel", actions.editChannel),
    inNoSpace && menuItem("nickname", "Change Nickname", actions.changeNickname),
    menuItem("link", "Copy Link", actions.copyLink),
    menuItem("leave", "Leave", actions.leave, { danger: true }),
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
  const close = menuItem("close", "Close DM", actions.closeDm);
  const copyId = copyChannelIdItem(actions);
  // Without a partner the third group holds Close DM alone, the fourth is empty and the last holds
  // only the channel ID. The empty one gets no line, so six groups become five with four lines
  // between them.
  return withLines([
    [markReadItem(room, actions)],
    [pinItem(room, actions, { icon: "PushPin" })],
    partner ? [menuItem("profile", "Profile", actions.profile), close] : [close],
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
  // The third group is empty for a reader who may neither invite nor edit, and then adds no line
  // either.
  return withLines([
    [markReadItem(room, actions)],
    [pinItem(room, actions, { icon: "PushPin" })],
    [
      ...(rights?.canInvite ? [menuItem("invites", "Invites", actions.invites)] : []),
      ...(mayEditGroup(rights) ? [menuItem("edit-group", "Edit Group", actions.editGroup)] : []),
    ],
    [muteEntry(room, "Conversation", actions)],
    [menuItem("leave-group", "Leave Group", actions.leaveGroup, { danger: true })],
    [copyChannelIdItem(actions)],
  ]);
}
