import { RadioList } from "../../../common/controls/marks/radio-list.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { DEFAULT_SEARCH_SCOPE } from "../../../shared/core-port/settings.ts";
import { SEARCH_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { SettingLead } from "../rows/setting-text.tsx";
import { useKept } from "../rows/use-kept.ts";

const { subsections, rows } = APPEARANCE_SECTION_WORDS;

const CHOICES = [
  { key: "Room", content: "Searches only in the selected DM or channel" },
  { key: "Place", content: "Searches across all my DMs, or all of a space's channels" },
] as const;

/** Where a new search looks. */
export function SearchSection({ core }: { readonly core: Pick<Core, "searchScope" | "setSearchScope"> }) {
  const scope = useStore(core.searchScope) ?? DEFAULT_SEARCH_SCOPE;
  const keep = useKept();
  return (
    <>
      <SubsectionHeading subsection={subsections.search} />
      <SettingLead row={rows.searchScope} />
      <RadioList
        label={rows.searchScope.label}
        choices={CHOICES}
        chosen={scope}
        onChoose={(next) => keep(core.setSearchScope(next), SEARCH_WORDS)}
      />
    </>
  );
}
