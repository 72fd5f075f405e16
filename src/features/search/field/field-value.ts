import { chipWord, type SearchChip } from "./search-chips.ts";

/** What stands in the search field: the text exactly as typed, and the filters before it, no two of them the same. */
export interface SearchFieldValue {
  readonly text: string;
  readonly chips: readonly SearchChip[];
}

export const EMPTY_FIELD: SearchFieldValue = { text: "", chips: [] };

export const typedWords = (text: string): readonly string[] => text.split(/\s+/).filter(Boolean);

/** The whole field as words: those of the chips first. */
export const fieldWords = ({ text, chips }: SearchFieldValue): readonly string[] => [
  ...chips.map(chipWord),
  ...typedWords(text),
];

/** Adds the chip, unless the field has it, and takes the text. */
export function withChip({ chips }: SearchFieldValue, chip: SearchChip, text: string): SearchFieldValue {
  const isHeld = chips.some((held) => chipWord(held) === chipWord(chip));
  return { text, chips: isHeld ? chips : [...chips, chip] };
}

export const withChips = (value: SearchFieldValue, chips: readonly SearchChip[]): SearchFieldValue =>
  chips.reduce((held, chip) => withChip(held, chip, value.text), value);

export const withoutChip = ({ text, chips }: SearchFieldValue, position: number): SearchFieldValue => ({
  text,
  chips: chips.toSpliced(position, 1),
});

export const withoutLastChip = (value: SearchFieldValue): SearchFieldValue =>
  value.chips.length === 0 ? value : withoutChip(value, value.chips.length - 1);

/** The text without the word that is being typed at its end. */
export const withoutTypedWord = (text: string): string => text.replace(/\S+$/, "").trimEnd();

export const holdsNothing = ({ text, chips }: SearchFieldValue): boolean => text === "" && chips.length === 0;

/** Whether there is anything to search for. */
export const searchable = ({ text, chips }: SearchFieldValue): boolean => chips.length > 0 || text.trim() !== "";

/** What the core's parse of the whole field says of its parts. */
interface ParsedField {
  /** The chips that still are filters. A chip whose word came back free is text again. */
  readonly chips: readonly SearchChip[];
  /** The typed words that are filters. */
  readonly filterWords: readonly string[];
}

/** Tells the field's filters from its free words, which the core gives back in the order in which it got them. */
export function parsedField(value: SearchFieldValue, freeWords: string): ParsedField {
  const free = typedWords(freeWords);
  let next = 0;
  const isFilter = (word: string): boolean => {
    if (word !== free[next]) return true;
    next += 1;
    return false;
  };
  // The chips' words come first, as in `fieldWords`.
  const chips = value.chips.filter((chip) => isFilter(chipWord(chip)));
  return { chips, filterWords: typedWords(value.text).filter(isFilter) };
}
