import type { OnPage } from "../../common/core/page-records.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { SwitchEntry, SwitchResults } from "../../shared/core-port/rooms.ts";

/** An entry as the page has it. */
export type SwitcherEntry = OnPage<SwitchEntry>;

/**
 * What the quick switcher knows. Every change of the text begins a new round, and an answer counts in its own only. The
 * results of the text before stay until those of the new one are there.
 */
export interface SwitcherSearch {
  readonly round: number;
  readonly text: string;
  /** The round whose answer the results are. */
  readonly answered?: number;
  readonly results?: OnPage<SwitchResults>;
  /** Whom the homeserver's directory found for the text; none while its answer is out. */
  readonly people?: readonly PersonFace[] | undefined;
  /** Where the reader was before. */
  readonly previous?: readonly SwitcherEntry[];
}

export const SWITCHER_START: SwitcherSearch = { round: 0, text: "" };

export const typed = (search: SwitcherSearch, text: string, round: number): SwitcherSearch =>
  text === ""
    ? { ...SWITCHER_START, round, ...(search.previous && { previous: search.previous }) }
    : { ...search, text, round };

export const resultsArrived = (
  search: SwitcherSearch,
  round: number,
  results: OnPage<SwitchResults>,
): SwitcherSearch =>
  round === search.round && search.text !== ""
    ? { ...search, results, answered: round, people: directoryTermOf(results) === undefined ? [] : undefined }
    : search;

export const peopleArrived = (search: SwitcherSearch, round: number, people: readonly PersonFace[]): SwitcherSearch =>
  round === search.round && search.results ? { ...search, people } : search;

export const previousArrived = (search: SwitcherSearch, previous: readonly SwitcherEntry[]): SwitcherSearch => ({
  ...search,
  previous,
});

/** Whether what is there answers the text. */
export const isAnswered = ({ round, text, answered, previous }: SwitcherSearch): boolean =>
  text === "" ? previous !== undefined : answered === round;

/** What to ask the homeserver's directory of people for; nothing where the reader looks for something else. */
export const directoryTermOf = ({ scope, term }: OnPage<SwitchResults>): string | undefined =>
  (scope === "Everything" || scope === "People") && term !== "" ? term : undefined;
