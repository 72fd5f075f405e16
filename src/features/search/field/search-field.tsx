/*
 * Joins the text input, the chips, the suggestion card and the filters' dialogue around one shared
 * field state. Typing, picking and clearing write into that state, and each new value is drawn
 * afresh, with the suggestions worked out again from its text. Enter hands the state on to be
 * parsed, which may turn typed filters into chips before the query reaches the caller. Whether the
 * card may stand depends on the focus and on a shut flag, both kept here.
 */
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { lateView } from "../../../common/controls/late-view.tsx";
import { type RoomDrawing, roomAddress } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SearchChip, SearchQuery } from "../../../shared/core-port/reading.ts";
import { FieldChips } from "./field-chips.tsx";
import { holdsNothing, withChip, withoutLastChip } from "./field-value.ts";
import { SearchCard } from "./search-card.tsx";
import { searchField } from "./search-enter.ts";
import styles from "./search-field.module.css";
import type { SuggestionPicks } from "./suggestion-rows.tsx";
import { type SearchSuggestions, suggestionsOf, withoutTypedFilter } from "./suggestions.ts";
import { useRoomMembers } from "./use-room-members.ts";
import type { SearchFieldState } from "./use-search-field-state.ts";

const FiltersDialog = lateView(async () => (await import("../filters/filters-dialog.tsx")).FiltersDialog);

/** More than anybody searches for. What is pasted is cut there. */
const MOST_LETTERS = 1000;

interface SearchFieldProps {
  readonly core: Core;
  readonly room: RoomSummary;
  readonly drawing: RoomDrawing;
  readonly search: SearchFieldState;
  readonly resultsOpen: boolean;
  readonly onSearch: (query: SearchQuery) => void;
  readonly onCloseResults: () => void;
  /** The reader has pressed into the field. */
  readonly onPress: () => void;
}

/** Searches the messages of the open room: words and filters, with what could come next under them. */
export function SearchField(props: SearchFieldProps) {
  const { core, room, drawing, search, resultsOpen, onCloseResults, onPress } = props;
  const { roomId } = room;
  // These two can be taken off the object because they are arrow functions held in fields;
  // revision and settle are methods and need their object.
  const { set, empty } = search;
  const field = useStore(search);
  const frame = useRef<HTMLDivElement>(null);
  const line = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const [isFocused, setIsFocused] = useState(false);
  /** Shut once a search begins, until the reader types or comes back. */
  const [isCardShut, setIsCardShut] = useState(false);
  const [filtersOpen, setFiltersOpen] = useState(false);
  const namesPeople = field.chips.some(({ kind }) => kind === "Person");
  // A person's chip needs the members for its display name, so they are followed without the focus
  // too while such a chip stands.
  const members = useRoomMembers(core, roomId, isFocused || namesPeople);
  const suggestions = isFocused && !isCardShut ? suggestionsOf(field.text, members) : undefined;
  const placeholder = `Search ${roomAddress(room, drawing)}`;
  // The dialogue gets this wrapper as well, so a search reported from there shuts the card too.
  const onSearch = (query: SearchQuery): void => {
    setIsCardShut(true);
    props.onSearch(query);
  };

  // What is typed goes on after the last chip, which must not push it out of the field.
  const chipCount = field.chips.length;
  // The browser holds the offset at its greatest possible value, so the full scroll width is
  // enough to reach the end. This runs before painting, and when the number of chips changes
  // rather than with each letter.
  useLayoutEffect(() => {
    if (chipCount > 0 && line.current) line.current.scrollLeft = line.current.scrollWidth;
  }, [chipCount]);

  const refocus = (): void => input.current?.focus();
  const pressedBeside = (event: MouseEvent): void => {
    // Presses on the children bubble up to here, and through React's tree so do those on the card
    // in its portal. The comparison leaves just the presses on the frame itself.
    if (event.button !== 0 || event.target !== event.currentTarget) return;
    // Otherwise the browser's own handling of the press would move the focus away again after it
    // was set.
    event.preventDefault();
    refocus();
    onPress();
  };
  const clear = (): void => {
    // Emptying counts as a change, so a parse still under way finds a newer revision and neither
    // refills the field nor searches.
    empty();
    onCloseResults();
  };
  const keyPressed = (event: KeyboardEvent): void => {
    // While an input method is composing, Enter and Escape belong to it, for instance to accept a
    // word.
    if (event.nativeEvent.isComposing) return;
    // With text left, Backspace is the input's own affair. With none it takes the last chip, and
    // without chips the value stays as it is.
    if (event.key === "Backspace" && field.text === "") set(withoutLastChip(field));
    if (event.key !== "Enter" && event.key !== "Escape") return;
    event.preventDefault();
    // A held key clears or searches once, while the default action stays prevented for its repeats
    // too.
    if (event.repeat) return;
    if (event.key === "Escape") {
      clear();
      return;
    }
    // Shut at once, since the wrapper above runs only after the parse has succeeded. Typing
    // meanwhile opens the card again and makes that parse's result void.
    setIsCardShut(true);
    searchField({ core, roomId, search, onSearch });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it takes the presses that just miss the field.
    <div ref={frame} className={styles.frame} onMouseDown={pressedBeside}>
      <div ref={line} className={styles.line}>
        {chipCount > 0 && <FieldChips search={search} members={members} refocus={refocus} />}
        <input
          ref={input}
          type="text"
          aria-label={placeholder}
          placeholder={holdsNothing(field) ? placeholder : undefined}
          value={field.text}
          maxLength={MOST_LETTERS}
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => {
            set({ ...field, text: target.value });
            setIsCardShut(false);
          }}
          onFocus={() => {
            setIsFocused(true);
            setIsCardShut(false);
          }}
          onBlur={() => setIsFocused(false)}
          onClick={() => onPress()}
          onKeyDown={keyPressed}
          className={classNames(styles.input, field.text !== "" && styles.written)}
        />
      </div>
      {resultsOpen || !holdsNothing(field) ? (
        <Tooltip text="Clear" placement="Above">
          <IconButton label="Clear" icon="X" onClick={clear} className={styles.end} />
        </Tooltip>
      ) : (
        <Glyph name="MagnifyingGlassRegular" className={classNames(styles.end, styles.magnifier)} />
      )}
      {suggestions && (
        <SearchCard
          suggestions={suggestions}
          frame={frame}
          picks={picksOf(search, suggestions, () => setFiltersOpen(true))}
        />
      )}
      {filtersOpen && <FiltersDialog {...{ core, roomId, search, onSearch }} onClose={() => setFiltersOpen(false)} />}
    </div>
  );
}

/** What the rows of the card do with the field. A picked filter takes the place of the word that was being typed. */
function picksOf(
  { snapshot, set }: SearchFieldState,
  suggestions: SearchSuggestions,
  openFilters: () => void,
): SuggestionPicks {
  const add = (chip: SearchChip): void => {
    // Read at the moment of the pick, not from the last drawing. With `hi from:an` in the field,
    // picking a person leaves the text `hi` and adds the chip; if the field already has that chip,
    // the text is still cut.
    const field = snapshot();
    set(withChip(field, chip, withoutTypedFilter(field.text)));
  };
  return {
    // These rows are offered while the text is blank, so it can be replaced whole; the chips stay.
    // Picking `from` writes `from:`, for which the card then offers people.
    filter: (pick) => (pick === "More" ? openFilters() : set({ ...snapshot(), text: `${pick}:` })),
    person: ({ userId }) => {
      if (suggestions.kind === "People") add({ kind: "Person", key: suggestions.key, userId });
    },
    content: (content) => add({ kind: "Content", content }),
  };
}
