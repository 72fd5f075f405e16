import type { MemberFace, MemberGroups, Role } from "../../shared/core-port/people.ts";
import { compareNames, compareTexts } from "../text/name-order.ts";

/** The groups of a member list, from its top. */
const ROLES: readonly Role[] = ["Admin", "Moderator", "Member"];

const byName = (a: MemberFace, b: MemberFace): number =>
  compareNames(a.displayName, b.displayName) || compareTexts(a.userId, b.userId);

/** Members in the order of their list: by their roles, and by their names among those of one role. */
export function inOrder(members: Iterable<MemberFace>, roleOf: (userId: string) => Role): MemberGroups["groups"] {
  const groups = Map.groupBy(members, ({ userId }) => roleOf(userId));
  return ROLES.flatMap((role) => {
    const group = groups.get(role);
    return group ? { role, members: group.sort(byName) } : [];
  });
}
