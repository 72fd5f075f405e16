import { PERMISSION_GROUPS, PERMISSION_WORDS } from "../../../common/controls/person-menus/permission-words.ts";
import { roleName } from "../../../common/controls/person-menus/roles.ts";
import type { Role, RoomAction } from "../../../shared/core-port/people.ts";
import type { PermissionRow } from "../../../shared/core-port/rooms.ts";

const SEGMENTS: readonly { readonly role: Role; readonly label: string }[] = [
  { role: "Member", label: "Members" },
  { role: "Moderator", label: "Moderators" },
  { role: "Admin", label: "Admins" },
];

/** A role that may be chosen for an action. */
export interface RoleSegment {
  readonly role: Role;
  readonly label: string;
  readonly selected: boolean;
  readonly disabled: boolean;
}

/** An action as the page shows it. */
export interface ActionRowRecord {
  readonly action: RoomAction;
  readonly name: string;
  readonly description: string;
  /** What the action needs where that is none of the roles. */
  readonly custom?: string;
  readonly segments: readonly RoleSegment[];
}

interface ShownGroup {
  readonly title: string;
  readonly rows: readonly ActionRowRecord[];
}

// A newer core may know actions that this page has no words for.
const hasWords = ({ action }: PermissionRow): boolean => Object.hasOwn(PERMISSION_WORDS, action);

function rowOf({ action, needed, choices }: PermissionRow): ActionRowRecord {
  return {
    action,
    ...PERMISSION_WORDS[action],
    ...(needed.role === undefined && { custom: roleName(needed) }),
    segments: SEGMENTS.map(({ role, label }) => ({
      role,
      label,
      selected: needed.role === role,
      disabled: !choices.some((choice) => choice.role === role),
    })),
  };
}

/** The actions by groups, in the order in which the core gives them. A group without any is left out. */
export function permissionGroupsOf(rows: readonly PermissionRow[]): readonly ShownGroup[] {
  return PERMISSION_GROUPS.map(({ title, actions }) => ({
    title,
    rows: rows.filter((row) => hasWords(row) && actions.includes(row.action)).map(rowOf),
  })).filter((group) => group.rows.length > 0);
}

/** Whether there is nothing that the reader could change. */
export const isReadOnly = (rows: readonly PermissionRow[]): boolean =>
  rows.every((row) => !hasWords(row) || row.choices.length === 0);

/** The rows once an action needs another role, before they are read again. */
export const withRole = (rows: readonly PermissionRow[], action: RoomAction, role: Role): readonly PermissionRow[] =>
  rows.map((row) => (row.action === action ? { ...row, needed: { role } } : row));
