/*
 * Draws one person in the picker as a row that can be ticked. Being lit and being ticked are
 * separate: lit marks where the arrow keys stand, ticked marks who is picked. The row keeps
 * neither; both come from the picker, and a click only hands the person to onToggle.
 */
import { memo } from "react";
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { TickBox } from "../../../common/controls/marks/tick-box.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { StatusPresence } from "../../../common/controls/people/status-dot.tsx";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import styles from "./people-picker.module.css";

interface PeoplePickerRowProps {
  /**
   * Must be the ID that the search field names in aria-activedescendant, and by which the list
   * finds the row to scroll to.
   */
  readonly id: string;
  readonly person: PersonFace;
  /** The keys of the search field stand on the row. */
  readonly lit: boolean;
  readonly ticked: boolean;
  /**
   * A fixed person's row is disabled, whether ticked or not.
   */
  readonly fixed: boolean;
  /**
   * Undefined draws the picture without a status dot.
   */
  readonly dot: StatusPresence | undefined;
  readonly onToggle: (person: PersonFace) => void;
}

/**
 * Moving the light changes lit on just two rows, so the others skip drawing as long as their
 * person, dot and onToggle keep their identity.
 */
export const PeoplePickerRow = memo(function PeoplePickerRow(props: PeoplePickerRowProps) {
  const { id, person, lit, ticked, fixed, dot, onToggle } = props;
  const { displayName, userId } = person;
  return (
    <li>
      <RowButton
        id={id}
        label={displayName}
        selected={lit}
        checked={ticked}
        disabled={fixed || undefined}
        keepsFocusAway
        inCard
        onClick={() => onToggle(person)}
        className={styles.row}
      >
        <FacePicture
          face={person}
          size={AVATAR_SIZES.List}
          statusDot={dot && { presence: dot, size: "Small" }}
          className={styles.face}
        />
        <span className={styles.names}>
          <span className={styles.name}>{displayName}</span>
          <span className={styles.userId}>{userId}</span>
        </span>
        <TickBox kind={ticked ? "Checked" : "Unchecked"} />
      </RowButton>
    </li>
  );
});
