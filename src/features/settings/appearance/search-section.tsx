/*
 * Offers two scopes for a new search. The choice row is given the setting's name and the core to
 * read and write it with. Room and Place are the setting's values, and the sentences beside them
 * are just labels.
 */
import type { Core } from "../../../common/core/core.ts";
import { SEARCH_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { ChoiceRow } from "../rows/choice-row.tsx";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

/** Where a new search looks. */
export function SearchSection({ core }: { readonly core: Pick<Core, "setting" | "setSetting"> }) {
  return (
    <>
      <SubsectionHeading subsection={subsections.search} />
      <ChoiceRow
        core={core}
        setting="searchScope"
        row={rows.searchScope}
        choices={{
          Room: "Searches only in the selected DM or channel",
          Place: "Searches across all my DMs, or all of a space's channels",
        }}
        words={SEARCH_WORDS}
      />
    </>
  );
}
