/*
 * Draws the quick switcher and joins the parts that do its work. Typing goes to the search hook;
 * its state and the open room are turned into a heading and entries; the selection hook then
 * handles keys and pointer over these entries and reports the chosen one through `onChoose`. The
 * focus stays in the text field, and the lit row is made known through `aria-activedescendant`.
 * The help opens as a second layer beside this dialog, not inside it.
 */
import { useId, useRef, useState } from "react";
import { RowButton } from "../../common/controls/buttons/row-button.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import styles from "./quick-switcher-dialog.module.css";
import { SwitcherFoot } from "./switcher-foot.tsx";
import { SwitcherHelp } from "./switcher-help.tsx";
import { entryKeyOf, entryNameOf, firstChoiceOf, switcherListOf } from "./switcher-list.ts";
import { SwitcherRow } from "./switcher-row.tsx";
import { isAnswered, type SwitcherEntry } from "./switcher-search.ts";
import { useSwitcherSearch } from "./use-switcher-search.ts";
import { useSwitcherSelection } from "./use-switcher-selection.ts";

const QUICK_SWITCHER = "Quick switcher";
const WATERMARK = "Where would you like to go?";
const NO_RESULTS = "No results found";

interface QuickSwitcherDialogProps {
  readonly core: Core;
  readonly openRoomId: RoomId | undefined;
  readonly onClose: () => void;
  readonly onChoose: (entry: SwitcherEntry) => void;
}

/** Takes the reader to a room, a person or a space by a few letters. The keyboard stays in its field. */
export function QuickSwitcherDialog({ core, openRoomId, onClose, onChoose }: QuickSwitcherDialogProps) {
  // Prefix for the ids of the list, its heading and its rows, so they stay unique on the page.
  const id = useId();
  // Gets the focus when the dialog opens, and again just before the help does.
  const field = useRef<HTMLInputElement>(null);
  const rows = useRef<HTMLUListElement>(null);
  const [helpOpen, setHelpOpen] = useState(false);
  const { search, type } = useSwitcherSearch(core);
  // The open room may be a direct conversation, and then its full record is used. Any other room
  // is passed on as its bare ID, and with no room open `open` is undefined.
  const conversation = useStore(core.directMessages).find(({ roomId }) => roomId === openRoomId);
  const open = conversation ?? (openRoomId === undefined ? undefined : { roomId: openRoomId });
  const { heading, entries, noResults } = switcherListOf(search, open);
  // What the selection needs to judge an Enter that comes before the answer: which round of the
  // search is running, whether it has been answered, and which entry would be first. The first
  // choice is worked out from the term of the results, not from the text in the field, since the
  // two differ while an answer is on its way. Before there are results the term is empty.
  const asked = {
    round: search.round,
    isAnswered: isAnswered(search),
    firstChoice: firstChoiceOf(entries, search.results?.term ?? ""),
  };
  const { selected, point, onKeyDown } = useSwitcherSelection(entries, rows, onChoose, asked);
  // Undefined when the list is empty; `aria-activedescendant` is then left out instead of naming a
  // row that doesn't exist.
  const lit = entries[selected];
  // An id mustn't contain white space, so the space in the key becomes a hyphen. `replace` with a
  // string changes the first one only, so a key may hold at most one. The field and the row must
  // both take the id from here, or the lit row would not be announced.
  const rowId = (entry: SwitcherEntry): string => `${id}${entryKeyOf(entry).replace(" ", "-")}`;

  return (
    <>
      <DialogOverlay label={QUICK_SWITCHER} initialFocus={field} onClose={onClose} onBackdrop={onClose}>
        <div className={styles.card}>
          <TextField
            ref={field}
            kind="Text"
            value={search.text}
            onChange={type}
            onKeyDown={onKeyDown}
            label={WATERMARK}
            placeholder={WATERMARK}
            autoComplete="off"
            aria-controls={`${id}rows`}
            aria-activedescendant={lit && rowId(lit)}
            className={styles.field}
          />
          <ScrollArea bar="Thin" className={styles.list} contentClassName={styles.content}>
            {heading && (
              <h2 id={`${id}heading`} className={styles.heading}>
                {heading}
              </h2>
            )}
            {/* Always there: what comes together with its region may not be read out. */}
            <p role="status" className={styles.nothing}>
              {noResults && NO_RESULTS}
            </p>
            <ul
              ref={rows}
              id={`${id}rows`}
              {...(heading ? { "aria-labelledby": `${id}heading` } : { "aria-label": QUICK_SWITCHER })}
              className={styles.rows}
            >
              {entries.map((entry, index) => (
                <li
                  key={entryKeyOf(entry)}
                  aria-label={entryNameOf(entry)}
                  data-kind={entry.kind}
                  onPointerMove={() => point(index)}
                >
                  <RowButton
                    id={rowId(entry)}
                    selected={entry === lit}
                    litBySelection
                    keepsFocusAway
                    inCard
                    onClick={() => onChoose(entry)}
                    className={styles.row}
                  >
                    <SwitcherRow entry={entry} />
                  </RowButton>
                </li>
              ))}
            </ul>
          </ScrollArea>
          <SwitcherFoot
            onLearnMore={() => {
              // The help gives the focus back to where it was.
              field.current?.focus();
              setHelpOpen(true);
            }}
          />
        </div>
      </DialogOverlay>
      {helpOpen && <SwitcherHelp onClose={() => setHelpOpen(false)} />}
    </>
  );
}
