/*
 * Puts the quick switcher's questions to the core and folds the answers into one `SwitcherSearch`.
 * Each change of the text begins a round: the core answers first, and the term it read from the
 * text then goes to the directory of people. `SwitcherAsking` counts the rounds outside React's
 * state, so that an answer can be held against the current one on arrival, and the hook ends the
 * asking when its component goes.
 */
import { useEffect, useState } from "react";
import type { Core } from "../../common/core/core.ts";
import { DirectorySearch } from "../../common/core/people/directory-search.ts";
import { Logger } from "../../shared/log.ts";
import {
  directoryTermOf,
  peopleArrived,
  previousArrived,
  resultsArrived,
  SWITCHER_START,
  type SwitcherSearch,
  typed,
} from "./switcher-search.ts";

const logger = new Logger("features/quick-switcher/use-switcher-search");

type SearchedCore = Pick<Core, "switchResults" | "previousChannels" | "searchPeople">;
type Change = (change: (search: SwitcherSearch) => SwitcherSearch) => void;

/** Asks for one showing of the quick switcher, and drops every answer that comes too late. */
class SwitcherAsking {
  readonly #core: SearchedCore;
  readonly #change: Change;
  readonly #directory: DirectorySearch;
  #round = 0;

  constructor(core: SearchedCore, change: Change) {
    this.#core = core;
    this.#change = change;
    this.#directory = new DirectorySearch((term) => core.searchPeople(term), {
      // The answers to earlier texts are dropped already.
      found: (_, people) => change((search) => peopleArrived(search, this.#round, people)),
      failed: (error) => {
        logger.warn("the directory of people could not be searched", { error });
        // A failed search counts as one that found nobody. With `people` left undefined, the list
        // would go on as if an answer were still to come.
        change((search) => peopleArrived(search, this.#round, []));
      },
    });
  }

  async readPrevious(): Promise<void> {
    try {
      const previous = await this.#core.previousChannels();
      this.#change((search) => previousArrived(search, previous));
    } catch (error) {
      logger.warn("the previous channels could not be read", { error });
    }
  }

  /** Takes the whole text of the field, at each of its changes. */
  readonly type = (text: string): void => {
    this.#round += 1;
    const round = this.#round;
    // Must come before the new question: people are filed under the current `#round`, so those
    // found for the former term would pass as an answer to the new text.
    this.#directory.type("");
    this.#change((search) => typed(search, text, round));
    if (text !== "") void this.#ask(text, round);
  };

  close(): void {
    // Makes an answer of the core that is still out fail the check in `#ask`, so it starts no
    // directory search after the closing.
    this.#round += 1;
    this.#directory.close();
  }

  async #ask(text: string, round: number): Promise<void> {
    try {
      const results = await this.#core.switchResults(text);
      // `resultsArrived` would ignore a late answer too, but its outdated term would still reach
      // the directory below.
      if (round !== this.#round) return;
      // The results go in before the directory is asked, since `peopleArrived` drops people while
      // there are no results.
      this.#change((search) => resultsArrived(search, round, results));
      this.#directory.type(directoryTermOf(results) ?? "");
    } catch (error) {
      logger.warn("the switcher's results could not be read", { error });
    }
  }
}

/** What the quick switcher knows, from its opening to its closing. */
export function useSwitcherSearch(core: SearchedCore): {
  readonly search: SwitcherSearch;
  readonly type: (text: string) => void;
} {
  const [search, setSearch] = useState(SWITCHER_START);
  // The initialiser runs for the first render only, so one asking with its round lasts through
  // later renders, and it stays with the `core` it was given then.
  const [asking] = useState(() => new SwitcherAsking(core, setSearch));
  useEffect(() => {
    void asking.readPrevious();
    return () => asking.close();
  }, [asking]);
  return { search, type: asking.type };
}
