/*
 * Draws the top of the results: the title, the button for the filters, and two menus for the order
 * and the scope of the search. It holds no state of its own. What is chosen comes in by props and
 * goes out by callbacks, so a menu's mark moves only once the owner has changed the value.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { SearchSort } from "../../../shared/core-port/reading.ts";
import type { SearchScope } from "../../../shared/core-port/settings.ts";
import { ChoiceMenu, MenuButton } from "./menu-button.tsx";
import styles from "./results-panel.module.css";

/**
 * Both the words on the button and the label of its menu.
 */
const SORT = "Sort";
/**
 * The gear has no words, so this names the button as its tooltip, and its menu as well.
 */
const SEARCH_OPTIONS = "Search options";

/**
 * The menu lists them in this order. The key goes to onSort, while the label is only shown.
 */
const SORT_CHOICES: readonly { readonly key: SearchSort; readonly label: string }[] = [
  { key: "Newest", label: "Newest" },
  { key: "Oldest", label: "Oldest" },
  { key: "MostRelevant", label: "Most Relevant" },
];

interface ResultsHeaderProps {
  readonly title: string;
  readonly onFilters: () => void;
  readonly sort: SearchSort;
  readonly onSort: (sort: SearchSort) => void;
  /**
   * Comes from the caller, as the scopes on offer depend on where the search was started, unlike
   * the fixed choices of order.
   */
  readonly scopeChoices: readonly { readonly key: SearchScope; readonly label: string }[];
  readonly scope: SearchScope;
  readonly onScope: (scope: SearchScope) => void;
}

/** Says how much was found, and holds what changes the search. */
export function ResultsHeader(props: ResultsHeaderProps) {
  const { title, onFilters, sort, onSort, scopeChoices, scope, onScope } = props;
  return (
    <header className={styles.header}>
      {/* Read out when the results are there: the focus is in the field. */}
      <h2 aria-live="polite" className={styles.title}>
        {title}
      </h2>
      <Button kind="Secondary" type="button" onClick={() => onFilters()} className={styles.button}>
        <Glyph name="SlidersHorizontal" />
        Filters
      </Button>
      <MenuButton
        glyph="ArrowsDownUp"
        words={SORT}
        className={styles.button}
        menu={(open) => <ChoiceMenu open={open} label={SORT} choices={SORT_CHOICES} chosen={sort} onChoose={onSort} />}
      />
      <MenuButton
        glyph="Gear"
        tooltip={SEARCH_OPTIONS}
        className={styles.button}
        menu={(open) => (
          <ChoiceMenu
            open={open}
            label={SEARCH_OPTIONS}
            lead="By default..."
            choices={scopeChoices}
            chosen={scope}
            onChoose={onScope}
          />
        )}
      />
    </header>
  );
}
