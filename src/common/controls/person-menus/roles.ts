import type { PersonPermissions, Role, RoleChoice, RoleLevel } from "../../../shared/core-port/people.ts";
import { type MenuItem, menuItem } from "../menus/menu-entries.ts";

export function roleName({ role, level }: RoleLevel): string {
  return role ?? (level === undefined ? "Custom" : `Custom (${level})`);
}

export const withArticle = (role: Role): string => (role === "Admin" ? "an Admin" : `a ${role}`);

/** Whether the reader may give the person another role than theirs. */
export function offersRole({ role, choices }: PersonPermissions): boolean {
  return choices.some((choice) => choice.role !== role.role);
}

/** Whether there is anything to show of a role: that of a plain member says nothing unless it can be changed. */
export function roleLineHolds(permissions: PersonPermissions): boolean {
  return permissions.role.role !== "Member" || offersRole(permissions);
}

/** What takes the person's role away; nothing where they have none to lose or the reader may not. */
export function memberChoiceOf({ role, choices }: PersonPermissions): RoleChoice | undefined {
  return role.role === "Member" ? undefined : choices.find((choice) => choice.role === "Member");
}

/** The items that pick a person's role, the highest first. Picking the held one changes nothing. */
export function rolesMenuEntries(
  { role, choices }: PersonPermissions,
  pick: (choice: RoleChoice) => void,
): readonly MenuItem[] {
  return choices.toReversed().map((choice) => {
    const isHeld = choice.role === role.role;
    const turn = (): void => {
      if (!isHeld) pick(choice);
    };
    return menuItem(choice.role, choice.role, turn, { checkBox: isHeld ? "Checked" : "Unchecked" });
  });
}
