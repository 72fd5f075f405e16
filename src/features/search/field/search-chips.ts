import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SearchAuthorType, SearchChip, SearchContent } from "../../../shared/core-port/reading.ts";

export type PersonKey = (SearchChip & { readonly kind: "Person" })["key"];
export type DayKey = (SearchChip & { readonly kind: "Day" })["key"];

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
