import type { EmojiCategory, EmojiEntry, EmojiSection } from "../../../shared/core-port/emoji.ts";

const GRID_COLUMNS = 9;
const ROW_HEIGHT = 40;
export const HEADING_HEIGHT = 32;
/** The height of the part of the grid that the reader sees; a low window leaves it less. */
export const LIST_HEIGHT = 336;

interface HeadingRow {
  readonly kind: "Heading";
  readonly top: number;
  readonly category: EmojiCategory;
}

interface EmojiRow {
  readonly kind: "Emoji";
  readonly top: number;
  /** The place of the row's first emoji among all emoji of the grid. */
  readonly first: number;
  readonly emoji: readonly EmojiEntry[];
  readonly category?: EmojiCategory;
}

export type GridRow = HeadingRow | EmojiRow;

/** The picker's emoji laid out in rows, each at its distance from the top. */
export interface EmojiGrid {
  readonly rows: readonly GridRow[];
  readonly emoji: readonly EmojiEntry[];
  readonly height: number;
}

interface EmojiGroup {
  readonly category?: EmojiCategory;
  readonly emoji: readonly EmojiEntry[];
}

export const EMPTY_GRID: EmojiGrid = { rows: [], emoji: [], height: 0 };

function gridOf(groups: readonly EmojiGroup[]): EmojiGrid {
  const rows: GridRow[] = [];
  const emoji: EmojiEntry[] = [];
  let top = 0;
  for (const { category, emoji: entries } of groups) {
    if (category) {
      rows.push({ kind: "Heading", top, category });
      top += HEADING_HEIGHT;
    }
    for (let start = 0; start < entries.length; start += GRID_COLUMNS) {
      const row = entries.slice(start, start + GRID_COLUMNS);
      rows.push({ kind: "Emoji", top, first: emoji.length, emoji: row, ...(category && { category }) });
      emoji.push(...row);
      top += ROW_HEIGHT;
    }
  }
  return { rows, emoji, height: top };
}

export function sectionsGrid(sections: readonly EmojiSection[]): EmojiGrid {
  return gridOf(sections);
}

/** The emoji that a search found, without headings. */
export function resultsGrid(emoji: readonly EmojiEntry[]): EmojiGrid {
  return gridOf([{ emoji }]);
}

function emojiRows(grid: EmojiGrid): readonly EmojiRow[] {
  return grid.rows.filter((row) => row.kind === "Emoji");
}

const holds = (row: EmojiRow, index: number): boolean => row.first + row.emoji.length > index;

/** The emoji to which an arrow key leads from another; none for any other key. */
export function steppedSelection(grid: EmojiGrid, index: number, key: string): number | undefined {
  switch (key) {
    case "ArrowLeft":
      return Math.max(0, index - 1);
    case "ArrowRight":
      return Math.max(0, Math.min(grid.emoji.length - 1, index + 1));
    case "ArrowUp":
      return selectionInRow(grid, index, -1);
    case "ArrowDown":
      return selectionInRow(grid, index, 1);
    default:
      return undefined;
  }
}

/** The emoji in the same column some rows away, or the row's last one. */
function selectionInRow(grid: EmojiGrid, index: number, distance: 1 | -1): number {
  const rows = emojiRows(grid);
  const place = rows.findIndex((row) => holds(row, index));
  const from = rows[place];
  const to = rows[place + distance];
  if (!from || !to) return index;
  return to.first + Math.min(index - from.first, to.emoji.length - 1);
}

/** Where the list scrolls so that an emoji shows in full, below what covers the list's top. */
export function scrollShowing(
  grid: EmojiGrid,
  index: number,
  scrollTop: number,
  viewHeight: number,
  cover: number,
): number {
  const row = emojiRows(grid).find((each) => holds(each, index));
  if (!row) return scrollTop;
  if (row.top < scrollTop + cover) return Math.max(0, row.top - cover);
  return Math.max(scrollTop, row.top + ROW_HEIGHT - viewHeight);
}

/** The category that stands at a place of the list. */
export function sectionAt(grid: EmojiGrid, offset: number): EmojiCategory | undefined {
  return (grid.rows.findLast(({ top }) => top <= offset) ?? grid.rows[0])?.category;
}

export function headingOffset(grid: EmojiGrid, category: EmojiCategory): number | undefined {
  return grid.rows.find((row) => row.kind === "Heading" && row.category === category)?.top;
}

/** The place of a category's first emoji. */
export function firstIn(grid: EmojiGrid, category: EmojiCategory): number {
  const row = emojiRows(grid).find((each) => each.category === category);
  return row?.first ?? 0;
}

/** The rows in view and up to one view's height above and below it: only they are drawn. */
export function rowsNear(grid: EmojiGrid, scrollTop: number, viewHeight: number): readonly GridRow[] {
  const from = scrollTop - viewHeight;
  const to = scrollTop + 2 * viewHeight;
  return grid.rows.filter((row) => {
    const height = row.kind === "Heading" ? HEADING_HEIGHT : ROW_HEIGHT;
    return row.top < to && row.top + height > from;
  });
}
