import { present } from "../../shared/core-port/present.ts";
import type {
  ParsedSearch,
  SearchAuthorType,
  SearchChip,
  SearchContent,
  SearchFilters,
} from "../../shared/core-port/reading.ts";

const CONTENTS: ReadonlyMap<string, SearchContent> = new Map([
  ["link", "Link"],
  ["file", "File"],
  ["picture", "Picture"],
  ["image", "Picture"],
  ["video", "Video"],
]);
const AUTHORS: ReadonlyMap<string, SearchAuthorType> = new Map([
  ["user", "Person"],
  ["bot", "Bot"],
]);

/** Somebody whom words after "from:" or "mentions:" name, and how many of the words are theirs. */
export interface NamedPerson {
  readonly userId: string;
  readonly words: number;
}

type PersonNamed = (words: readonly string[]) => NamedPerson | undefined;

/**
 * Takes typed words apart: those of the form `key:value` that mean something are filters, all others are searched for.
 * A filter that says nothing we know stays a word, so that the reader sees it was not understood.
 */
export function searchQueryOf(text: string, personNamed: PersonNamed): ParsedSearch {
  const typed = text.split(/\s+/).filter(Boolean);
  const words: string[] = [];
  const chips: SearchChip[] = [];
  for (let at = 0; at < typed.length; at += 1) {
    const word = typed[at] ?? "";
    const [, key = "", value = ""] = /^(from|mentions):(.*)$/is.exec(word) ?? [];
    const person = key === "" ? undefined : personNamed([value, ...typed.slice(at + 1)].filter(Boolean));
    if (person) at += person.words - (value === "" ? 0 : 1);
    const chip: SearchChip | undefined = person
      ? { kind: "Person", key: key.toLowerCase() as "from" | "mentions", userId: person.userId }
      : chipOf(word);
    if (chip) chips.push(chip);
    else words.push(word);
  }
  return { words: words.join(" "), filters: filtersOf(chips), chips };
}

/** The filter that a word by itself stands for. */
function chipOf(word: string): SearchChip | undefined {
  const colon = word.indexOf(":");
  const key = word.slice(0, Math.max(0, colon)).toLowerCase();
  const value = word.slice(colon + 1);
  const wanted = value.toLowerCase();
  switch (key) {
    case "has": {
      const [, content] = [...CONTENTS].find(([name]) => wanted !== "" && name.startsWith(wanted)) ?? [];
      return content && { kind: "Content", content };
    }
    case "authortype": {
      const authorType = AUTHORS.get(wanted);
      return authorType && { kind: "AuthorType", authorType };
    }
    case "pinned":
      return wanted === "true" || wanted === "false" ? { kind: "Pinned", pinned: wanted === "true" } : undefined;
    case "before":
    case "after":
    case "on":
      return dayOf(value) && { kind: "Day", key, day: value };
    default:
      return undefined;
  }
}

/** What messages must pass. Of several days each counts, of all else one is enough. */
function filtersOf(chips: readonly SearchChip[]): SearchFilters {
  const each = <Value>(read: (chip: SearchChip) => Value | undefined): readonly Value[] => [
    ...new Set(chips.map(read).filter((value) => value !== undefined)),
  ];
  const people = (key: string) =>
    each((chip) => (chip.kind === "Person" && chip.key === key ? chip.userId : undefined));
  const from: number[] = [];
  const until: number[] = [];
  for (const chip of chips) {
    const day = chip.kind === "Day" ? dayOf(chip.day) : undefined;
    if (chip.kind !== "Day" || !day) continue;
    if (chip.key !== "before") from.push(chip.key === "after" ? day.end : day.start);
    if (chip.key !== "after") until.push(chip.key === "before" ? day.start : day.end);
  }
  return present({
    from: people("from"),
    mentions: people("mentions"),
    has: each((chip) => (chip.kind === "Content" ? chip.content : undefined)),
    authorTypes: each((chip) => (chip.kind === "AuthorType" ? chip.authorType : undefined)),
    pinned: each((chip) => (chip.kind === "Pinned" ? chip.pinned : undefined)).at(-1),
    fromMs: from.length > 0 ? Math.max(...from) : undefined,
    untilMs: until.length > 0 ? Math.min(...until) : undefined,
  });
}

/** A day as the reader's clock counts it, from a date like 2026-05-31. */
function dayOf(value: string): { readonly start: number; readonly end: number } | undefined {
  const [, year = "", month = "", day = ""] = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(value) ?? [];
  const start = new Date(Number(year), Number(month) - 1, Number(day));
  if (year === "" || start.getMonth() !== Number(month) - 1 || start.getDate() !== Number(day)) return undefined;
  const end = new Date(start);
  end.setDate(end.getDate() + 1);
  return { start: start.getTime(), end: end.getTime() };
}
