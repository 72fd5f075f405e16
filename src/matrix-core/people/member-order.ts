import type { MemberFace, MemberGroups, Role } from "../../shared/core-port/people.ts";
import { ROLES } from "../events/power-levels.ts";
import { compareNames, compareTexts } from "../text/name-order.ts";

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
