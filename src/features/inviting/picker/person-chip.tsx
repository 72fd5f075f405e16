import { Chip, ChipRemoveButton } from "../../../common/controls/marks/chip.tsx";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { useAvatarContent } from "../../../common/controls/people/avatar-content.ts";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import styles from "./person-chip.module.css";
import type { PickerChip } from "./picker-state.ts";

interface TickedChipProps {
  readonly chip: PickerChip;
  readonly onRemove: (userId: UserId) => void;
}

/** A picked person among the words of the search. */
export function TickedChip({ chip: { person, removable }, onRemove }: TickedChipProps) {
  const { displayName, userId } = person;
  const content = useAvatarContent(person, AVATAR_SIZES.Chip);
  return (
    <li aria-label={displayName} className={styles.item}>
      <Chip
        lead={<Avatar content={content} size={AVATAR_SIZES.Chip} shape="Circle" />}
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
