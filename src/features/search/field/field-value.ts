import type { SearchChip } from "../../../shared/core-port/reading.ts";
import { chipWord } from "./search-chips.ts";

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

export const withoutChip = ({ text, chips }: SearchFieldValue, position: number): SearchFieldValue => ({
  text,
  chips: chips.toSpliced(position, 1),
});

export const withoutLastChip = (value: SearchFieldValue): SearchFieldValue =>
  value.chips.length === 0 ? value : withoutChip(value, value.chips.length - 1);

export const holdsNothing = ({ text, chips }: SearchFieldValue): boolean => text === "" && chips.length === 0;

/** Whether there is anything to search for. */
export const searchable = ({ text, chips }: SearchFieldValue): boolean => chips.length > 0 || text.trim() !== "";
