/*
 * Draws the role that a person holds as a chip and, where another can be given, a plus button with
 * a menu of roles. The helpers of roles.ts decide from the permissions what is shown. Removing the
 * chip and picking from the menu end in the same change function.
 */
import { useRef, useState } from "react";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonPermissions, RoleChoice } from "../../../shared/core-port/people.ts";
import type { Core } from "../../core/core.ts";
import type { TargetBox } from "../cards/placing.ts";
import { useDialogLayer } from "../dialogs/use-dialog-layer.ts";
import { Menu } from "../menus/menu.tsx";
import { useToast } from "../toasts/use-toast.ts";
import { changeRoleAfterAsking, type ModeratedPerson } from "./moderating.ts";
import { RoleChip, RolePlusButton } from "./role-chips.tsx";
import styles from "./role-line.module.css";
import { memberChoiceOf, offersRole, roleLineHolds, roleName, rolesMenuEntries } from "./roles.ts";

interface PersonRoleLineProps {
  readonly core: Pick<Core, "setPersonRole">;
  readonly roomId: RoomId;
  readonly person: ModeratedPerson;
  readonly readerId: UserId;
  readonly permissions: PersonPermissions;
  /** Runs before the question about another role. */
  readonly onLeave: () => void;
}

/** A person's role in a room, and what changes it. A plain member whom the reader can't promote has no line. */
export function PersonRoleLine(props: PersonRoleLineProps) {
  const { core, roomId, person, readerId, permissions, onLeave } = props;
  const dialogs = useDialogLayer();
  const toast = useToast();
  const plus = useRef<HTMLButtonElement>(null);
  // Undefined while the menu is shut. Opening it measures the button anew, so the menu stands
  // where the button is at that click; a second click clears the box.
  const [menuAt, setMenuAt] = useState<TargetBox>();
  // Stands after the hooks, since React needs the same hooks in the same order at every render.
  if (!roleLineHolds(permissions)) return null;

  const change = (choice: RoleChoice): void => {
    onLeave();
    void changeRoleAfterAsking(core, dialogs, toast, { roomId, person, choice, readerId });
  };
  // Taking a role away is a change to Member; without that choice the chip gets no remove button.
  const memberChoice = memberChoiceOf(permissions);
  return (
    <div role="group" aria-label="Role" className={styles.line}>
      {permissions.role.role !== "Member" && (
        <RoleChip label={roleName(permissions.role)} onRemove={memberChoice && (() => change(memberChoice))} />
      )}
      {offersRole(permissions) && (
        <RolePlusButton
          ref={plus}
          expanded={menuAt !== undefined}
          onClick={() => setMenuAt(menuAt ? undefined : plus.current?.getBoundingClientRect())}
        />
      )}
      {menuAt && (
        <Menu
          entries={rolesMenuEntries(permissions, change)}
          anchor={{ kind: "UnderLeftEdge", target: menuAt }}
          label="Roles"
          width="Menu"
          opener={plus}
          onClose={() => setMenuAt(undefined)}
        />
      )}
    </div>
  );
}
