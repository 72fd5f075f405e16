/*
 * Combines a search field, chips of those picked and a list of people into one control worked from
 * the keyboard. The picker passed in owns the words, rows and ticks; this component adds only
 * which row is lit and how much of the list is drawn. Keys pressed in the field move the light or
 * call the picker, whose new state then redraws chips and rows. The focus never has to leave the
 * field, because the lit row is announced through aria-activedescendant.
 */
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { NobodyLine } from "../nobody-line.tsx";
import { useGrowingRows } from "../use-growing-rows.ts";
import styles from "./people-picker.module.css";
import { PeoplePickerRow } from "./people-picker-row.tsx";
import { TickedChip } from "./person-chip.tsx";
import type { PeoplePicking } from "./use-people-picker.ts";

const HINT = "Add friends or server members to group DMs.";

/** The list is lower while a group's name and picture stand under it. */
type ListHeight = "Full" | "BesideGroupRow";

export interface PeoplePickerProps {
  readonly picker: PeoplePicking;
  readonly listHeight: ListHeight;
  readonly searchRef: RefObject<HTMLInputElement | null>;
  readonly besideSearch?: ReactNode;
}

/** Searches people and picks them. The focus stays in the words; the arrow keys and Enter pick from there. */
export function PeoplePicker({ picker, listHeight, searchRef, besideSearch }: PeoplePickerProps) {
  // Prefixes the element IDs, so two pickers on one page don't collide and the field can point at
  // its list and rows.
  const id = useId();
  const frame = useRef<HTMLLabelElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const { term, rows, chips } = picker;
  // Remembers the person rather than a position, so the light stays on them if the rows are
  // reordered or others arrive above.
  const [litPerson, setLitPerson] = useState<UserId>();
  const [litTerm, setLitTerm] = useState(term);
  // Other words make another list, in which the arrow keys have reached nobody yet.
  if (litTerm !== term) {
    // Setting state while rendering makes React start over before it draws the children, so the
    // old light never shows in the new list. Storing the term makes the condition false the next
    // time, which ends the loop.
    setLitTerm(term);
    setLitPerson(undefined);
  }
  const growing = useGrowingRows(term, list);
  // May be -1, and rows[-1] is undefined: then no row is lit and Enter has nothing to toggle.
  const litIndex = litIndexOf(rows, litPerson, term);
  const lit = rows[litIndex];
  const rowId = (userId: UserId): string => `${id}${userId}`;
  // Undefined without chips. Taking a chip from the middle leaves it as it was, so the frame
  // doesn't jump then.
  const lastPicked = chips.at(-1)?.person.userId;

  // biome-ignore lint/correctness/useExhaustiveDependencies(lastPicked): the words stand behind the last chip.
  useEffect(() => {
    // Scrolls the frame to its end, so the field comes back into view when a new last chip pushes
    // it down.
    if (frame.current) frame.current.scrollTop = frame.current.scrollHeight;
  }, [lastPicked]);

  useEffect(() => {
    // Follows only the arrow keys. The first row, lit merely because words were typed, sets no
    // litPerson and causes no scrolling.
    if (litPerson !== undefined) document.getElementById(`${id}${litPerson}`)?.scrollIntoView({ block: "nearest" });
  }, [id, litPerson]);

  // With 3 rows, ArrowDown on the last gives min(3, 2) = 2 and stays there. From -1 either arrow
  // lights row 0, and in an empty list min(0, -1) = -1 finds nobody.
  const light = (index: number): void => {
    // Only part of the rows is drawn, so the list is told how far the light goes; the effect above
    // can scroll only to a row that exists in the page.
    growing.reach(index);
    setLitPerson(rows[index]?.userId);
  };
  const pressed = (event: KeyboardEvent): void => {
    // While an input method composes a character, Enter and the arrows belong to it and must not
    // pick anyone.
    if (event.nativeEvent.isComposing) return;
    // Only with empty words does Backspace go to the picker. Otherwise it falls through to the
    // return below and deletes a letter as usual.
    if (event.key === "Backspace" && term === "") picker.backspace();
    else if (event.key === "ArrowDown") light(Math.min(litIndex + 1, rows.length - 1));
    else if (event.key === "ArrowUp") light(Math.max(litIndex - 1, 0));
    else if (event.key === "Enter" && lit) picker.toggle(lit);
    else return;
    // Reached only by keys handled above: it keeps the arrows from moving the text cursor and
    // Enter from submitting a form around the field.
    event.preventDefault();
  };
  return (
    <>
      <div className={styles.searchRow}>
        <label ref={frame} htmlFor={`${id}words`} className={styles.frame}>
          {/* Always there: what comes together with its region may not be read out. */}
          <ul aria-label="Ticked" aria-live="polite" className={styles.chips}>
            {chips.map((chip) => (
              <TickedChip key={chip.person.userId} chip={chip} onRemove={picker.untick} />
            ))}
          </ul>
          <input
            ref={searchRef}
            id={`${id}words`}
            type="text"
            aria-label="Search"
            aria-controls={`${id}people`}
            aria-activedescendant={lit && rowId(lit.userId)}
            autoComplete="off"
            spellCheck={false}
            placeholder={chips.length === 0 ? "Search" : ""}
            value={term}
            onChange={(event) => picker.setTerm(event.target.value)}
            onKeyDown={pressed}
            className={styles.words}
          />
        </label>
        {besideSearch}
      </div>
      <p className={styles.hint}>{HINT}</p>
      <ScrollArea
        ref={list}
        bar="Regular"
        onScroll={growing.scrolled}
        className={classNames(styles.list, listHeight === "BesideGroupRow" && styles.besideGroupRow)}
      >
        <NobodyLine text={picker.nobody} isSearching={picker.isSearching} />
        <ul id={`${id}people`} aria-label="People" className={styles.rows}>
          {rows.slice(0, growing.count).map((person) => (
            <PeoplePickerRow
              key={person.userId}
              id={rowId(person.userId)}
              person={person}
              lit={person === lit}
              ticked={picker.isTicked(person.userId)}
              fixed={picker.isFixed(person.userId)}
              dot={picker.dotOf(person.userId)}
              onToggle={picker.toggle}
            />
          ))}
        </ul>
      </ScrollArea>
    </>
  );
}

/** The row that Enter ticks: the one that the arrow keys reached, else the first that the words found. */
function litIndexOf(rows: readonly { readonly userId: UserId }[], litPerson: UserId | undefined, term: string): number {
  // Also -1 when the person reached is no longer among the rows, which is then treated like nobody
  // reached.
  const reached = litPerson === undefined ? -1 : rows.findIndex(({ userId }) => userId === litPerson);
  // With nobody reached, "le" lights row 0, so typing and Enter picks the first match. Empty or
  // blank words light none, so a stray Enter picks nobody.
  return reached < 0 && term.trim() !== "" && rows.length > 0 ? 0 : reached;
}
