/*
 * Draws one picked person as a chip with picture and name. The remove button exists only where the
 * chip is removable, and it keeps the focus away from itself so that typing can go on in the
 * search field.
 */
import { Chip, ChipRemoveButton } from "../../../common/controls/marks/chip.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import styles from "./person-chip.module.css";
import type { PickerChip } from "./picker-state.ts";

interface TickedChipProps {
  readonly chip: PickerChip;
  /**
   * Gets just the user ID, unlike the rows' onToggle, which gets the person; this lets the
   * picker's untick be passed in directly.
   */
  readonly onRemove: (userId: UserId) => void;
}

/** A picked person among the words of the search. */
export function TickedChip({ chip: { person, removable }, onRemove }: TickedChipProps) {
  const { displayName, userId } = person;
  return (
    <li aria-label={displayName} className={styles.item}>
      <Chip
        lead={<FacePicture face={person} size={AVATAR_SIZES.Chip} />}
        end={
          removable && (
            <ChipRemoveButton label={`Remove ${displayName}`} keepsFocusAway onClick={() => onRemove(userId)} />
          )
        }
      >
        {displayName}
      </Chip>
    </li>
  );
}
