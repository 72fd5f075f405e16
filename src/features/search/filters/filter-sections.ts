/*
 * Turns the chips of a search into editable sections for the dialogue of filters, and turns those
 * sections back into the words of a typed search. The path is a round trip: sectionsOfChips reads
 * the chips, the withDate functions give changed copies as the reader edits, and sectionWords
 * writes the result through chipWord. Nothing here mutates its input, so each edit gives a new
 * record that React state can compare.
 */
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { SearchAuthorType, SearchChip, SearchContent } from "../../../shared/core-port/reading.ts";
import { chipWord, type DayKey, type PersonKey } from "../field/search-chips.ts";

/** One date of the dialogue, with the day as it was typed. */
interface DateRow {
  /** Tells the row from the others as long as it is there. */
  readonly key: number;
  readonly kind: DayKey;
  readonly day: string;
}

/** What the dialogue of filters holds. */
export interface FilterSections {
  readonly from: readonly UserId[];
  readonly has: readonly SearchContent[];
  readonly mentions: readonly UserId[];
  readonly dates: readonly DateRow[];
  readonly authorTypes: readonly SearchAuthorType[];
  readonly pinned?: boolean | undefined;
}

/**
 * Leaves pinned out, so it reads as undefined and gives no word.
 */
export const NO_FILTERS: FilterSections = { from: [], has: [], mentions: [], dates: [], authorTypes: [] };

export const DATE_KINDS: readonly DayKey[] = ["before", "after", "on"];

export function sectionsOfChips(chips: readonly SearchChip[]): FilterSections {
  const ofKind = <Kind extends SearchChip["kind"]>(kind: Kind) =>
    chips.filter((chip): chip is SearchChip & { readonly kind: Kind } => chip.kind === kind);
  const people = (key: PersonKey) =>
    ofKind("Person")
      .filter((chip) => chip.key === key)
      .map(({ userId }) => userId);
  // A date's key is its place among the Day chips: two dates get 0 and 1. Repeated author types
  // are kept once, while the last Pinned chip wins.
  return {
    from: people("from"),
    has: ofKind("Content").map(({ content }) => content),
    mentions: people("mentions"),
    dates: ofKind("Day").map(({ key: kind, day }, key) => ({ key, kind, day })),
    authorTypes: [...new Set(ofKind("AuthorType").map(({ authorType }) => authorType))],
    pinned: ofKind("Pinned").at(-1)?.pinned,
  };
}

/**
 * A date row whose day is still blank also gives a word, so sections with such a row do not count
 * as empty.
 */
export const holdsNoFilter = (sections: FilterSections): boolean => sectionWords(sections).length === 0;

/** Begins a date of a kind that there is not yet. */
export function withDateAdded(sections: FilterSections): FilterSections {
  const { dates } = sections;
  // Takes the first kind in the order of DATE_KINDS that no row has: with "before" and "on" there,
  // the new row is "after". Once all three are in use it falls back to "before".
  const kind = DATE_KINDS.find((each) => dates.every((row) => row.kind !== each)) ?? "before";
  // One above the highest key in use, so it cannot clash with a row that is there: keys 0 and 2
  // give 3. Without rows, the -1 makes the first key 0.
  const key = Math.max(-1, ...dates.map((row) => row.key)) + 1;
  return { ...sections, dates: [...dates, { key, kind, day: "" }] };
}

export const withDateChanged = (
  sections: FilterSections,
  key: number,
  change: Partial<Pick<DateRow, "kind" | "day">>,
): FilterSections => ({
  ...sections,
  dates: sections.dates.map((row) => (row.key === key ? { ...row, ...change } : row)),
});

export const withDateRemoved = (sections: FilterSections, key: number): FilterSections => ({
  ...sections,
  dates: sections.dates.filter((row) => row.key !== key),
});

export const dateWords = ({ dates }: FilterSections): readonly string[] =>
  dates.map(({ kind, day }) => chipWord({ kind: "Day", key: kind, day: day.trim() }));

/** The sections as words of a typed search. */
export function sectionWords(sections: FilterSections): readonly string[] {
  // Only an undefined pinned is left out below; false is a filter too and gives its own word.
  const { from, has, mentions, authorTypes, pinned } = sections;
  const person = (key: PersonKey) => (userId: UserId) => chipWord({ kind: "Person", key, userId });
  return [
    ...from.map(person("from")),
    ...has.map((content) => chipWord({ kind: "Content", content })),
    ...mentions.map(person("mentions")),
    ...dateWords(sections),
    ...authorTypes.map((authorType) => chipWord({ kind: "AuthorType", authorType })),
    ...(pinned === undefined ? [] : [chipWord({ kind: "Pinned", pinned })]),
  ];
}
