/*
 * Works out from the field's text what the card offers. A pattern looks for a filter at the very
 * end of the text; its key chooses between people and kinds of content, and what follows the colon
 * narrows them. The same pattern cuts the filter out once a pick replaces it, so what is
 * recognised and what is removed stay alike.
 */
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import type { MemberFace } from "../../../shared/core-port/people.ts";
import type { SearchContent } from "../../../shared/core-port/reading.ts";
import { nearest } from "../../../shared/name-distance.ts";
import { personNearness, searchTermOf } from "../../../shared/search-term.ts";
import { CONTENT_WORDS, type PersonKey, SEARCH_CONTENTS } from "./search-chips.ts";

/** What the card under the search field offers. */
export type SearchSuggestions =
  | { readonly kind: "Filters" }
  | { readonly kind: "People"; readonly key: PersonKey; readonly people: readonly MemberFace[] }
  | { readonly kind: "Contents"; readonly contents: readonly SearchContent[] };

export type FilterPick = PersonKey | "has" | "More";

interface FilterRow {
  readonly pick: FilterPick;
  readonly glyph: GlyphName;
  readonly title: string;
  /** What the reader would type; none for the row that opens the filters' dialogue. */
  readonly key?: string;
  readonly hint: string;
}

export const FILTERS: readonly FilterRow[] = [
  { pick: "from", glyph: "User", title: "From a specific user", key: "from:", hint: "user" },
  {
    pick: "has",
    glyph: "Paperclip",
    title: "Includes a specific type of data",
    key: "has:",
    hint: "link, file, picture or video",
  },
  { pick: "mentions", glyph: "At", title: "Mentions a specific user", key: "mentions:", hint: "user" },
  { pick: "More", glyph: "SlidersHorizontal", title: "More filters", hint: "dates, author type and more" },
];

const MOST_PEOPLE = 8;

interface TypedFilter {
  readonly key: PersonKey | "has";
  readonly value: string;
}

/** The filter that is being typed at the end of the text. People's names may have several words. */
const TYPED_FILTER = /(?:^|\s)(?:(has):(\S*)|(from|mentions):((?:(?!\s(?:from|mentions|has):).)*\S)?)$/i;

function typedFilter(text: string): TypedFilter | undefined {
  // The defaults join the pattern's two branches: `has:li` gives the key `has` with the value
  // `li`, and `from:` gives an empty value. Without a match the key stays undefined. `from:a b`
  // takes both words, but a space at the very end matches neither branch.
  const [, has, content, key = has, value = content ?? ""] = TYPED_FILTER.exec(text) ?? [];
  return key === undefined ? undefined : { key: key.toLowerCase() as TypedFilter["key"], value };
}

export const withoutTypedFilter = (text: string): string => text.replace(TYPED_FILTER, "").trimEnd();

/** What could come next in the field; nothing while the reader types free words. */
export function suggestionsOf(text: string, members: readonly MemberFace[]): SearchSuggestions | undefined {
  // Text of spaces alone counts as blank, and chips before it make no difference.
  if (text.trim() === "") return { kind: "Filters" };
  const typed = typedFilter(text);
  if (!typed) return undefined;
  const { key } = typed;
  const term = searchTermOf(typed.value);
  if (key === "has") {
    // A term of `pi` leaves `picture`, and an empty one leaves all four.
    const contents = SEARCH_CONTENTS.filter((content) => CONTENT_WORDS[content].startsWith(term));
    return contents.length > 0 ? { kind: "Contents", contents } : undefined;
  }
  // Quotation marks are dropped so that they are not compared with the letters of names.
  const name = term.replaceAll('"', "");
  const people = nearest(members, personNearness(name)).slice(0, MOST_PEOPLE);
  return people.length > 0 ? { kind: "People", key, people } : undefined;
}
