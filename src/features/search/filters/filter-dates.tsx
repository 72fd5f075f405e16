/*
 * Draws the date filters as editable rows, with a button that adds another. It keeps no state of
 * its own: each action derives new sections from the ones it was given and passes them to the
 * caller, who has to hand them back for the change to show.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { Picker } from "../../../common/controls/fields/picker.tsx";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { DayKey } from "../field/search-chips.ts";
import { DATE_KINDS, type FilterSections, withDateAdded, withDateChanged, withDateRemoved } from "./filter-sections.ts";
import styles from "./filters-dialog.module.css";

/**
 * The record type obliges whoever adds a kind of day to give it a label; the order on offer comes
 * from the list of kinds instead.
 */
const KIND_LABELS: Readonly<Record<DayKey, string>> = { before: "Before", after: "After", on: "On" };
const DATE_KIND_OPTIONS = DATE_KINDS.map((key) => ({ key, label: KIND_LABELS[key] }));

const REMOVE = "Remove date";

interface FilterDatesProps {
  readonly sections: FilterSections;
  readonly onChange: (sections: FilterSections) => void;
}

/**
 * Rows are changed and removed by their key, while the index serves just for the labels. When the
 * first of two rows goes, the second becomes `Date 1` but keeps its key and its input's id. The
 * picker's options are made from the kinds of day, which is what the cast of the picked key relies
 * on. The day is passed on exactly as typed. The add button has the type `button` so that it does
 * not submit a form around it.
 */
export function FilterDates({ sections, onChange }: FilterDatesProps) {
  return (
    <>
      {sections.dates.map(({ key, kind, day }, index) => (
        <div key={key} className={styles.date}>
          <div className={styles.dateKind}>
            <Picker
              label={`Date ${index + 1} kind`}
              kind="ExactlyOne"
              options={DATE_KIND_OPTIONS}
              chosen={kind}
              onChoose={(picked) => onChange(withDateChanged(sections, key, { kind: picked as DayKey }))}
            />
          </div>
          <Tooltip text="YYYY-MM-DD" placement="Above">
            <TextField
              id={`search-filters-date-${key}`}
              kind="Text"
              label={`Date ${index + 1} day`}
              autoComplete="off"
              value={day}
              onChange={(typed) => onChange(withDateChanged(sections, key, { day: typed }))}
            />
          </Tooltip>
          <Tooltip text={REMOVE} placement="Above">
            <IconButton label={REMOVE} icon="X" onClick={() => onChange(withDateRemoved(sections, key))} />
          </Tooltip>
        </div>
      ))}
      <Button kind="Secondary" type="button" onClick={() => onChange(withDateAdded(sections))} className={styles.add}>
        <Glyph name="Plus" />
        Add date
      </Button>
    </>
  );
}
