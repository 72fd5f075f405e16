/*
 * Draws the picker's scrolling grid of emoji, the heading stuck to its top and the message for a
 * search without matches. The scroll position comes in as a prop and decides both which rows are
 * drawn and which heading sticks. Scrolling, pointer moves and clicks are only reported to the
 * owner, which holds the selection and hands it back as an index over the whole grid.
 */
import { memo, type RefObject } from "react";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { classNames } from "../class-names.ts";
import { ScrollArea } from "../focus/scroll-area.tsx";
import { CATEGORY_LOOKS } from "./emoji-categories.ts";
import { type EmojiGrid, type GridRow, LIST_HEIGHT, rowsNear, sectionAt } from "./emoji-grid.ts";
import styles from "./emoji-picker-list.module.css";

/** The id of the emoji at a place of the grid, by which the search field names the selected one. */
export function optionIdOf(listId: string, index: number): string {
  return `${listId}${index}`;
}

interface ListRowProps {
  readonly row: GridRow;
  readonly listId: string;
  readonly count: number;
  /** The column of the selected emoji, or none when it stands in another row. */
  readonly selectedColumn: number | undefined;
  readonly onSelect: (index: number) => void;
  readonly onPick: (emoji: string) => void;
}

/**
 * Memoised because each scroll or step of the selection redraws the list. A step within or between
 * rows changes `selectedColumn` for the rows concerned alone, so the others are skipped, provided
 * the owner keeps the grid and both callbacks the same between renders.
 */
const ListRow = memo(function ListRow({ row, listId, count, selectedColumn, onSelect, onPick }: ListRowProps) {
  if (row.kind === "Heading") {
    return (
      <div aria-hidden="true" className={classNames(styles.heading, styles.headingRow)} style={{ top: row.top }}>
        {CATEGORY_LOOKS[row.category].title}
      </div>
    );
  }
  return (
    <div role="presentation" className={styles.row} style={{ top: row.top }}>
      {row.emoji.map(({ emoji, name }, column) => {
        const index = row.first + column;
        // Only some options exist in the document, so each one states its position and the full
        // count for assistive technology.
        return (
          <button
            key={column}
            {...FOCUS_AWAY}
            id={optionIdOf(listId, index)}
            type="button"
            role="option"
            aria-label={name}
            aria-selected={column === selectedColumn}
            aria-posinset={index + 1}
            aria-setsize={count}
            className={styles.emoji}
            // Not on entering: an emoji that scrolls under a resting pointer does not take the selection.
            onPointerMove={() => onSelect(index)}
            onClick={() => onPick(emoji)}
          >
            {emoji}
          </button>
        );
      })}
    </div>
  );
});

interface EmojiPickerListProps {
  readonly id: string;
  readonly grid: EmojiGrid;
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly scrollTop: number;
  readonly onScroll: () => void;
  readonly isSearching: boolean;
  /**
   * Decided by the owner: an empty grid alone doesn't bring up the message.
   */
  readonly noMatch: boolean;
  readonly selected: number;
  readonly onSelect: (index: number) => void;
  readonly onPick: (emoji: string) => void;
}

/** The picker's emoji under their headings, of which only those near the view are drawn. */
export function EmojiPickerList({
  id,
  grid,
  scroller,
  scrollTop,
  onScroll,
  isSearching,
  noMatch,
  selected,
  onSelect,
  onPick,
}: EmojiPickerListProps) {
  // Search results have no headings, so none sticks while searching.
  const stuck = isSearching ? undefined : sectionAt(grid, scrollTop);
  const columnIn = (row: GridRow): number | undefined => {
    if (row.kind === "Heading") return undefined;
    // With 14 selected, a row starting at 9 gives column 5, while the next one, starting at 18,
    // gives -4 and so none.
    const column = selected - row.first;
    return column >= 0 && column < row.emoji.length ? column : undefined;
  };
  // The inner box takes the grid's full height, so the scroll bar also accounts for rows that
  // aren't drawn. The status paragraph stays mounted while empty, so that its text is announced
  // when it appears.
  return (
    <div className={styles.list}>
      <ScrollArea bar="Thin" ref={scroller} onScroll={onScroll} className={styles.scroller}>
        <div id={id} role="listbox" aria-label="Emoji" className={styles.rows} style={{ height: grid.height }}>
          {rowsNear(grid, scrollTop, LIST_HEIGHT).map((row) => (
            <ListRow
              key={row.kind === "Heading" ? `heading-${row.category}` : `row-${row.first}`}
              row={row}
              listId={id}
              count={grid.emoji.length}
              selectedColumn={columnIn(row)}
              onSelect={onSelect}
              onPick={onPick}
            />
          ))}
        </div>
      </ScrollArea>
      {stuck && (
        <div aria-hidden="true" className={classNames(styles.heading, styles.stuckHeading)}>
          {CATEGORY_LOOKS[stuck].title}
        </div>
      )}
      <p role="status" className={styles.noMatch}>
        {noMatch && "No emoji match your search."}
      </p>
    </div>
  );
}
