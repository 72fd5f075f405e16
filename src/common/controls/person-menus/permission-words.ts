/*
 * Holds the wording of each room action and the order in which actions are listed. The words are a
 * lookup by action, the groups put the same actions under titles, and the flat order is derived
 * from the groups, so moving an action within them changes both listings at once.
 */
import type { RoomAction } from "../../../shared/core-port/people.ts";

interface PermissionWords {
  readonly name: string;
  readonly description: string;
}

/** What people may be allowed to do in a room, in words. */
export const PERMISSION_WORDS: Readonly<Record<RoomAction, PermissionWords>> = {
  ManageChannel: {
    name: "Manage Channel",
    description: "Allows members to change this channel's name, topic and picture.",
  },
  ManagePermissions: {
    name: "Manage Permissions",
    description: "Allows members to change this channel's permissions and to give members roles up to their own.",
  },
  CreateInvite: {
    name: "Create Invite",
    description: "Allows members to invite new people to this channel.",
  },
  KickMembers: {
    name: "Kick Members",
    description:
      "Allows members to remove members below their own role from this channel. They can come back with a new invite.",
  },
  BanMembers: {
    name: "Ban Members",
    description: "Allows members to ban members below their own role from this channel, and to lift bans.",
  },
  SendMessages: {
    name: "Send Messages",
    description: "Allows members to send messages in this channel.",
  },
  AddReactions: {
    name: "Add Reactions",
    description: "Allows members to add emoji reactions to a message in this channel.",
  },
  MentionRoom: {
    name: "Mention @room",
    description: "Allows members to notify everyone in this channel with @room.",
  },
  ManageMessages: {
    name: "Manage Messages",
    description: "Allows members to delete messages by other members in this channel.",
  },
  PinMessages: {
    name: "Pin Messages",
    description: "Allows members to pin or unpin any message in this channel.",
  },
  CreatePolls: {
    name: "Create Polls",
    description: "Allows members to create polls in this channel.",
  },
};

/**
 * Holds action keys only; their names and descriptions stay in PERMISSION_WORDS.
 */
interface PermissionGroup {
  readonly title: string;
  readonly actions: readonly RoomAction[];
}

/**
 * The Record type above makes the compiler demand words for a new RoomAction, but nothing demands
 * its place here: an action left out still compiles and is then missing from PERMISSION_ORDER too,
 * and one listed twice stands there twice.
 */
export const PERMISSION_GROUPS: readonly PermissionGroup[] = [
  { title: "General Channel Permissions", actions: ["ManageChannel", "ManagePermissions"] },
  { title: "Membership Permissions", actions: ["CreateInvite", "KickMembers", "BanMembers"] },
  {
    title: "Text Channel Permissions",
    actions: ["SendMessages", "AddReactions", "MentionRoom", "ManageMessages", "PinMessages", "CreatePolls"],
  },
];

/**
 * Computed once when the module loads: groups of 2, 3 and 6 actions give 11 in a row, from
 * ManageChannel to CreatePolls.
 */
export const PERMISSION_ORDER: readonly RoomAction[] = PERMISSION_GROUPS.flatMap(({ actions }) => actions);
