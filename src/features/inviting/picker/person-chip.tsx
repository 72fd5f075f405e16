import type { ReactNode } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { useAvatarContent } from "../../../common/controls/people/avatar-content.ts";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import styles from "./person-chip.module.css";
import type { PickerChip } from "./picker-state.ts";

interface PersonChipProps {
  readonly name: string;
  readonly avatar: ReactNode;
  readonly onRemove?: (() => void) | undefined;
}

/** A person in a line of text. */
export function PersonChip({ name, avatar, onRemove }: PersonChipProps) {
  return (
    <span className={styles.chip}>
      {avatar}
      <span className={styles.name}>{name}</span>
      {onRemove && (
        <IconButton
          label={`Remove ${name}`}
          icon="X"
          keepsFocusAway
          onClick={() => onRemove()}
          className={styles.remove}
        />
      )}
    </span>
  );
}

interface TickedChipProps {
  readonly chip: PickerChip;
  readonly avatars: AvatarImages;
  readonly onRemove: (userId: UserId) => void;
}

/** A picked person among the words of the search. */
export function TickedChip({ chip: { person, removable }, avatars, onRemove }: TickedChipProps) {
  const content = useAvatarContent(avatars, person, AVATAR_SIZES.Chip);
  return (
    <li aria-label={person.displayName} className={styles.item}>
      <PersonChip
        name={person.displayName}
        avatar={<Avatar content={content} size={AVATAR_SIZES.Chip} shape="Circle" />}
        onRemove={removable ? () => onRemove(person.userId) : undefined}
      />
    </li>
  );
}
