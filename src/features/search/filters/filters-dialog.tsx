/*
 * Lets the reader edit a search's filters in a draft and writes them to the search only when they
 * are applied. The draft starts from the field's chips and is edited through FilterSectionList.
 * Applying first has the core parse the typed dates; if one is not taken, the dialogue stays open
 * with a message. Otherwise it closes, and the filters and the field's typed words go to
 * searchText as one line. Cancelling drops the draft.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { quietCard } from "../../../common/controls/dialogs/quiet-card.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import { useIsShown } from "../../../common/controls/use-is-shown.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { typedWords } from "../field/field-value.ts";
import { type SearchSources, searchText } from "../field/search-enter.ts";
import { useRoomMembers } from "../field/use-room-members.ts";
import { FilterSectionList } from "./filter-section-list.tsx";
import {
  dateWords,
  type FilterSections,
  holdsNoFilter,
  NO_FILTERS,
  sectionsOfChips,
  sectionWords,
} from "./filter-sections.ts";
import styles from "./filters-dialog.module.css";

const logger = new Logger("features/search/filters/filters-dialog");

const FILTERS = "Filters";
const DATE_PROBLEM = "Enter each date as YYYY-MM-DD.";

interface FiltersDialogProps extends SearchSources {
  readonly core: Core;
  readonly onClose: () => void;
}

/** Chooses the filters of a search by pickers. The field is changed, and searched for, once they are applied. */
export function FiltersDialog({ core, roomId, search, onSearch, onClose }: FiltersDialogProps) {
  const field = useStore(search);
  // Read from the chips on the first render only. Chips that change in the field while the
  // dialogue is open do not overwrite what the reader is choosing.
  const [sections, setSections] = useState(() => sectionsOfChips(field.chips));
  const [hasProblem, setHasProblem] = useState(false);
  const [isChecking, setIsChecking] = useState(false);
  const members = useRoomMembers(core, roomId, true);
  const problem = useRef<HTMLParagraphElement>(null);
  const isShown = useIsShown();
  useFocusBack(isChecking);
  // It stands under the last section, and the reader may be at the first.
  useEffect(() => {
    // Waits for the check to end. Because isChecking is also a dependency, a second failed check
    // scrolls to the message again, although hasProblem was true all along.
    if (hasProblem && !isChecking) problem.current?.scrollIntoView({ block: "nearest" });
  }, [hasProblem, isChecking]);

  const apply = async (): Promise<void> => {
    setIsChecking(true);
    try {
      const areDays = await takesEveryDay(core, roomId, sections);
      // The dialogue may have been closed while the core was parsing. Going on would then run a
      // search that the reader has called off.
      if (!isShown()) return;
      setHasProblem(!areDays);
      if (!areDays) return;
      onClose();
      // The filters come first, then the words typed in the field. The field's old chips are not
      // added: they were copied into the sections at the start, so one that was removed there is
      // gone from the new search.
      const words = [...sectionWords(sections), ...typedWords(field.text)];
      searchText({ core, roomId, search, onSearch }, words.join(" "));
    } catch (error) {
      // A failed parse is only logged: the dialogue stays open with the draft as it was, and the
      // reader can apply again.
      logger.warn("the Filters dialogue's days could not be parsed", { roomId, error });
    } finally {
      // Runs after the early returns too, so the Apply button is released when a date was refused.
      setIsChecking(false);
    }
  };
  // Empty sections alone do not disable Apply: if the field still has chips, applying is how they
  // are taken away. It is disabled when both are empty, as there is nothing to change.
  const isEmpty = holdsNoFilter(sections);
  return (
    <DialogOverlay label={FILTERS} onClose={onClose} onBackdrop={onClose}>
      <div {...quietCard(FILTERS)} className={styles.card}>
        <div className={styles.head}>
          <DialogHead title={FILTERS} onClose={onClose} />
        </div>
        <ScrollArea bar="Thin" className={styles.body} contentClassName={styles.sections}>
          <FilterSectionList sections={sections} members={members} onChange={setSections} />
          {hasProblem && (
            <p ref={problem} role="alert" className={styles.problem}>
              {DATE_PROBLEM}
            </p>
          )}
        </ScrollArea>
        <footer className={styles.foot}>
          <Button
            kind="Row"
            size="Large"
            type="button"
            // Its own press empties them: a disabled button would lose the keyboard.
            aria-disabled={isEmpty || undefined}
            onClick={() => {
              // Empties the draft only; the field keeps its chips until the filters are applied.
              setSections(NO_FILTERS);
              setHasProblem(false);
            }}
            className={styles.clear}
          >
            Clear Filters
          </Button>
          <Button kind="Secondary" size="Large" type="button" onClick={() => onClose()}>
            Cancel
          </Button>
          <Button
            kind="Primary"
            size="Large"
            type="button"
            disabled={isChecking || (isEmpty && field.chips.length === 0)}
            onClick={() => void apply()}
          >
            Apply Filters
          </Button>
        </footer>
      </div>
    </DialogOverlay>
  );
}

/** Whether the core knows each of the days. */
async function takesEveryDay(
  core: Pick<Core, "parseSearchWords">,
  roomId: RoomId,
  sections: FilterSections,
): Promise<boolean> {
  const words = dateWords(sections);
  // Without dates the core is not asked. Otherwise all date words are parsed together, and they
  // pass only if the core leaves no plain words over; a single word left over refuses the whole
  // set.
  return words.length === 0 || (await core.parseSearchWords(roomId, words.join(" "))).words === "";
}
