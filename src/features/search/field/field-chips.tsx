/*
 * Draws the chips of the search field as a list and lets the pointer take each of them out. The
 * list component reads the shared field state and turns each chip into a key and a value, with a
 * person's display name once the members hold it. The item component gets just these words and a
 * callback, so a removal goes back through the shared state and is drawn from there.
 */
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { Chip, ChipRemoveButton } from "../../../common/controls/marks/chip.tsx";
import { useStore } from "../../../common/core/use-store.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import styles from "./field-chips.module.css";
import { withoutChip } from "./field-value.ts";
import { type ChipFace, chipFace, chipWord } from "./search-chips.ts";
import type { SearchFieldState } from "./use-search-field-state.ts";

const REMOVE = "Remove filter";

/** Of a filter, with the gap after it: its first letters and its button. They are narrower before any scrolls away. */
const LEAST_WIDTH = 62;

interface FieldChipsProps {
  readonly search: SearchFieldState;
  readonly members: readonly PersonFace[];
  /** Puts the focus back where the reader types. */
  readonly refocus: () => void;
}

/** The filters that stand before the text. */
export function FieldChips({ search, members, refocus }: FieldChipsProps) {
  // The list keeps room for its chips by their number: three give a minimum width of 186 pixels.
  const field = useStore(search);
  return (
    <ul aria-label="Filters" className={styles.chips} style={{ minWidth: field.chips.length * LEAST_WIDTH }}>
      {field.chips.map((chip, position) => (
        <FilterChip
          key={chipWord(chip)}
          face={chipFace(chip, members)}
          onRemove={() => {
            // The position counts in the field value that was drawn, so both must come from the
            // same render. The focus is put back because the pressed button leaves together with
            // its chip.
            search.set(withoutChip(field, position));
            refocus();
          }}
        />
      ))}
    </ul>
  );
}

interface FilterChipProps {
  readonly face: ChipFace;
  readonly onRemove: () => void;
}

function FilterChip({ face: { key, value }, onRemove }: FilterChipProps) {
  return (
    <li className={styles.chip}>
      <Chip
        end={
          <Tooltip text={REMOVE} placement="Above">
            <ChipRemoveButton label={REMOVE} keepsFocusAway onClick={onRemove} />
          </Tooltip>
        }
      >
        <Tooltip text={`${key} ${value}`} placement="Above">
          <span className={styles.words}>
            <span className={styles.key}>{key}</span>
            <span className={styles.value}>{value}</span>
          </span>
        </Tooltip>
      </Chip>
    </li>
  );
}
