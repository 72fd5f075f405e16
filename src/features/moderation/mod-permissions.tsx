/*
 * Shows a member's permissions as chips on two pages: a short one with those that other members
 * lack, and a full one. Both pages get their names ready made and hold no state, so the caller
 * decides through onAll and onBack which of them is there. They share one list of chips, told
 * apart by its label.
 */
import { Button } from "../../common/controls/buttons/button.tsx";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { PermissionChip } from "../../common/controls/person-menus/role-chips.tsx";
import styles from "./mod-permissions.module.css";
import { Section } from "./section.tsx";

interface ModPermissionsProps {
  /** What not every member may do. */
  readonly elevated: readonly string[];
  /** How many permissions there are in all. */
  readonly count: number;
  readonly onAll: () => void;
}

/** What sets a member apart from the others, and the way to all that they may do. */
export function ModPermissions({ elevated, count, onAll }: ModPermissionsProps) {
  const all = (
    <Button kind="Row" type="button" onClick={() => onAll()} className={styles.all}>
      All ({count})
      <Glyph name="CaretRight" />
    </Button>
  );
  // The header with its count stays when nothing is elevated, so the way to the full page remains;
  // an empty list is left out.
  return (
    <Section title="Mod Permissions" end={all}>
      {elevated.length > 0 && <PermissionChips label="Mod Permissions" names={elevated} />}
    </Section>
  );
}

interface AllPermissionsProps {
  readonly names: readonly string[];
  readonly onBack: () => void;
}

/** Everything that a member may do. */
export function AllPermissions({ names, onBack }: AllPermissionsProps) {
  return (
    <>
      <div className={styles.head}>
        <Tooltip text="Back" placement="Above">
          <IconButton label="Back" icon="ArrowLeft" onClick={() => onBack()} />
        </Tooltip>
        <h3 className={styles.title}>All Permissions</h3>
      </div>
      <PermissionChips label="All Permissions" names={names} />
    </>
  );
}

/**
 * The name serves as the key of its item, so names must not hold the same one twice.
 */
function PermissionChips({ label, names }: { readonly label: string; readonly names: readonly string[] }) {
  return (
    <ul aria-label={label} className={styles.chips}>
      {names.map((name) => (
        <li key={name}>
          <PermissionChip label={name} />
        </li>
      ))}
    </ul>
  );
}
