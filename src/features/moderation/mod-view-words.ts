import { PERMISSION_ORDER, PERMISSION_WORDS } from "../../common/controls/person-menus/permission-words.ts";
import { shortDayText } from "../../common/controls/time-texts.ts";
import type { MemberAccount, PersonFace, PersonPermissions, PersonRights } from "../../shared/core-port/people.ts";
import type { PermissionRow } from "../../shared/core-port/rooms.ts";

/** What a member may do in a room, by name. */
interface ModPermissionNames {
  /** Without what every member may do. */
  readonly elevated: readonly string[];
  readonly all: readonly string[];
}

export function modPermissionNames(
  { allowed }: Pick<PersonPermissions, "allowed">,
  rows: readonly PermissionRow[],
): ModPermissionNames {
  const everybodys = new Set(rows.filter(({ needed }) => needed.role === "Member").map(({ action }) => action));
  const theirs = PERMISSION_ORDER.filter((action) => allowed.includes(action));
  return {
    elevated: theirs.filter((action) => !everybodys.has(action)).map((action) => PERMISSION_WORDS[action].name),
    all: theirs.map((action) => PERMISSION_WORDS[action].name),
  };
}

/** A fact of how somebody came to a room. */
export type AccountRow =
  { readonly kind: "JoinDate"; readonly day: string } | { readonly kind: "JoinMethod"; readonly invitedBy: PersonFace };

export function accountRowsOf({ joinedAtMs, invitedBy }: MemberAccount): readonly AccountRow[] {
  const rows: AccountRow[] = [];
  if (joinedAtMs !== undefined) rows.push({ kind: "JoinDate", day: shortDayText(joinedAtMs) });
  if (invitedBy) rows.push({ kind: "JoinMethod", invitedBy });
  return rows;
}

/** Why the reader can't kick or ban a person; nothing where they can, or where that isn't known. */
export function hindranceOf(rights: PersonRights | undefined, may: "canKick" | "canBan"): string | undefined {
  if (!rights) return undefined;
  if (!rights.outranks) return "Their role is not below yours.";
  if (rights[may]) return undefined;
  // Whoever moderates a room may kick: then there is nobody to kick.
  return rights.moderates && !rights.canKick ? "They are not in this room." : "Your role does not allow it.";
}
