/*
 * Draws the small parts of a role line: chips with a label, one kind of them removable, and the
 * plus button that opens the menu. They hold no state: whether the menu is open and what a click
 * does come from the site through props.
 */
import type { Ref } from "react";
import { menuStateOf } from "../buttons/button.tsx";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import { Chip, ChipRemoveButton } from "../marks/chip.tsx";
import styles from "./role-line.module.css";

interface RoleChipProps {
  readonly label: string;
  /** Absent where the role can't be taken away. */
  readonly onRemove?: (() => void) | undefined;
}

/** A role that somebody holds. */
export function RoleChip({ label, onRemove }: RoleChipProps) {
  // Stays undefined without `onRemove`, so the chip then has nothing at its end. The click event
  // is not passed on to the callback.
  const remove = onRemove && (
    <Tooltip text="Remove Role" placement="Above">
      <ChipRemoveButton label="Remove Role" onClick={() => onRemove()} />
    </Tooltip>
  );
  return <Chip end={remove}>{label}</Chip>;
}

/** Something that somebody may do in a room. */
export function PermissionChip({ label }: { readonly label: string }) {
  return <Chip muted>{label}</Chip>;
}

interface RolePlusButtonProps {
  readonly ref: Ref<HTMLButtonElement>;
  readonly expanded: boolean;
  readonly onClick: () => void;
}

/** Opens the roles to choose from. */
export function RolePlusButton({ ref, expanded, onClick }: RolePlusButtonProps) {
  // The tooltip is held shut for as long as the menu is open, as both belong to the same button.
  return (
    <Tooltip text="Change Role" placement="Above" shut={expanded}>
      <button
        ref={ref}
        type="button"
        aria-label="Change Role"
        {...menuStateOf(expanded)}
        onClick={() => onClick()}
        className={classNames(styles.plus, ring.ring)}
      >
        <Glyph name="Plus" />
      </button>
    </Tooltip>
  );
}
