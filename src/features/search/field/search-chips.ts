import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SearchAuthorType, SearchContent, SearchQuery } from "../../../shared/core-port/reading.ts";

export type PersonKey = "from" | "mentions";
export type DayKey = "before" | "after" | "on";

/** A filter that stands in the search field. Its day is what the reader wrote: the core says whether it is one. */
export type SearchChip =
  | { readonly kind: "Person"; readonly key: PersonKey; readonly userId: UserId }
  | { readonly kind: "Content"; readonly content: SearchContent }
  | { readonly kind: "Day"; readonly key: DayKey; readonly day: string }
  | { readonly kind: "AuthorType"; readonly authorType: SearchAuthorType }
  | { readonly kind: "Pinned"; readonly pinned: boolean };

/** In the order of every list of them. */
export const SEARCH_CONTENTS: readonly SearchContent[] = ["Link", "File", "Picture", "Video"];

export const CONTENT_WORDS: Readonly<Record<SearchContent, string>> = {
  Link: "link",
  File: "file",
  Picture: "picture",
  Video: "video",
};

export const AUTHOR_TYPES: readonly SearchAuthorType[] = ["Person", "Bot"];

export const AUTHOR_WORDS: Readonly<Record<SearchAuthorType, string>> = { Person: "user", Bot: "bot" };

/** A chip's two parts as the reader sees them. */
export interface ChipFace {
  readonly key: string;
  readonly value: string;
}

function partsOf(chip: SearchChip): ChipFace {
  switch (chip.kind) {
    case "Person":
      return { key: `${chip.key}:`, value: chip.userId };
    case "Content":
      return { key: "has:", value: CONTENT_WORDS[chip.content] };
    case "Day":
      return { key: `${chip.key}:`, value: chip.day };
    case "AuthorType":
      return { key: "authorType:", value: AUTHOR_WORDS[chip.authorType] };
    case "Pinned":
      return { key: "pinned:", value: String(chip.pinned) };
  }
}

/** The word that the chip stands for in a typed search. It tells the chip from all others. */
export function chipWord(chip: SearchChip): string {
  const { key, value } = partsOf(chip);
  return `${key}${value}`;
}

/** A person is shown by name once the room's members are known. */
export function chipFace(chip: SearchChip, members: readonly PersonFace[]): ChipFace {
  const parts = partsOf(chip);
  const person = chip.kind === "Person" && members.find(({ userId }) => userId === chip.userId);
  return person ? { ...parts, value: person.displayName } : parts;
}

/** The part of a word before its first colon, in lower case; none for a word without one. */
function keyOf(word: string): string | undefined {
  const colon = word.indexOf(":");
  return colon < 0 ? undefined : word.slice(0, colon).toLowerCase();
}

/** The chip of a typed word, given what the core made of that word alone; none where it is no filter that has a chip. */
export function chipOfWord(word: string, { words, filters }: SearchQuery): SearchChip | undefined {
  if (words !== "") return undefined;
  const key = keyOf(word);
  switch (key) {
    case "from":
    case "mentions": {
      const [userId] = filters[key];
      return userId === undefined ? undefined : { kind: "Person", key, userId };
    }
    case "has": {
      const [content] = filters.has;
      return content && { kind: "Content", content };
    }
    case "before":
    case "after":
    case "on":
      return { kind: "Day", key, day: word.slice(key.length + 1) };
    case "authortype": {
      const [authorType] = filters.authorTypes;
      return authorType && { kind: "AuthorType", authorType };
    }
    case "pinned":
      return filters.pinned === undefined ? undefined : { kind: "Pinned", pinned: filters.pinned };
    default:
      return undefined;
  }
}
