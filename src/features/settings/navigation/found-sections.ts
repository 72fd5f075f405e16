import { holdsTerm, searchTermOf } from "../../../shared/search-term.ts";
import type { SectionWords, Subsection } from "./section-words.ts";
import { bySection, subEntriesOf } from "./sections.ts";

/** What a search has found of a section. */
interface SectionFinding {
  /** The headings that the navigation lists under the section. */
  readonly subEntries: readonly Subsection[];
  /** The marks of the headings and rows that were found; none where the section as a whole was. */
  readonly landing: readonly string[];
}

/** What a section holds of what the reader typed; nothing when that is not in it. */
function findInSection(words: SectionWords, term: string): SectionFinding | undefined {
  const wanted = searchTermOf(term);
  const subsections = subEntriesOf(words);
  if (holdsTerm(words.name, wanted)) return { subEntries: subsections, landing: [] };
  const subEntries = subsections.filter(({ title }) => holdsTerm(title, wanted));
  const rows = Object.values(words.rows).filter(({ label }) => holdsTerm(label, wanted));
  const landing = [...subEntries.map(({ id }) => id), ...rows.map(({ anchor }) => anchor)];
  return landing.length > 0 ? { subEntries, landing } : undefined;
}

export const foundSections = (term: string) => bySection((words) => findInSection(words, term));
