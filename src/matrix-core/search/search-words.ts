import type { SearchAuthorType, SearchContent, SearchFilters, SearchQuery } from "../../shared/core-port/reading.ts";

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

/** Finds whom a word after "from:" or "mentions:" names. */
type PersonNamed = (name: string) => string | undefined;

/**
 * Takes typed words apart: those of the form `key:value` that mean something are filters, all others are searched for.
 * A filter that says nothing we know stays a word, so that the reader sees it was not understood.
 */
export function searchQueryOf(text: string, personNamed: PersonNamed): SearchQuery {
  const filters = { from: [] as string[], mentions: [] as string[], has: [] as SearchContent[] };
  const authorTypes: SearchAuthorType[] = [];
  const rest: { pinned?: boolean; fromMs?: number; untilMs?: number } = {};

  const isFilter = (word: string): boolean => {
    const colon = word.indexOf(":");
    if (colon <= 0) return false;
    const key = word.slice(0, colon).toLowerCase();
    const value = word.slice(colon + 1);
    const day = key === "before" || key === "after" || key === "on" ? dayOf(value) : undefined;
    switch (key) {
      case "from":
      case "mentions":
        return added(filters[key], personNamed(value));
      case "has":
        return added(filters.has, CONTENTS.get(value.toLowerCase()));
      case "authortype":
        return added(authorTypes, AUTHORS.get(value.toLowerCase()));
      case "pinned":
        if (!/^(?:true|false)$/i.test(value)) return false;
        rest.pinned = value.toLowerCase() === "true";
        return true;
      case "before":
      case "after":
      case "on":
        if (!day) return false;
        if (key !== "before") rest.fromMs = Math.max(rest.fromMs ?? 0, key === "after" ? day.end : day.start);
        if (key !== "after") {
          rest.untilMs = Math.min(rest.untilMs ?? Number.POSITIVE_INFINITY, key === "before" ? day.start : day.end);
        }
        return true;
      default:
        return false;
    }
  };

  const words = text.split(/\s+/).filter((word) => word !== "" && !isFilter(word));
  return { words: words.join(" "), filters: { ...filters, authorTypes, ...rest } satisfies SearchFilters };
}

function added<Value>(list: Value[], value: Value | undefined): boolean {
  if (value === undefined) return false;
  if (!list.includes(value)) list.push(value);
  return true;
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
