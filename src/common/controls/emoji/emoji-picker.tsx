/*
 * Draws the card for finding one emoji and turns its keys into moves, picks and closing. The
 * emoji, the search and the selection live in useEmojiPicker and the scroll place in
 * useListScrolling; the card itself holds only whether the tones are open. Typing, choosing a
 * category and stepping by key each change the picker's state and then call scrollTo, so that the
 * list follows the selection. Keys pressed in the search field or on the tone button bubble up to
 * one handler on the card, unless the tone button keeps them.
 */
import { type KeyboardEvent, type RefObject, useId, useLayoutEffect, useRef, useState } from "react";
import type { EmojiCategory, EmojiEntry } from "../../../shared/core-port/emoji.ts";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { FloatingCard } from "../cards/floating-card.tsx";
import type { CardAnchor } from "../cards/placing.ts";
import { TextField } from "../fields/text-field.tsx";
import { Glyph } from "../glyphs/glyph.tsx";
import {
  firstIn,
  HEADING_HEIGHT,
  headingOffset,
  LIST_HEIGHT,
  scrollShowing,
  sectionAt,
  sectionsGrid,
  steppedSelection,
} from "./emoji-grid.ts";
import styles from "./emoji-picker.module.css";
import { EmojiPickerList, optionIdOf } from "./emoji-picker-list.tsx";
import { EmojiPickerTabs } from "./emoji-picker-tabs.tsx";
import { EmojiToneButton } from "./emoji-tone-button.tsx";
import { type EmojiRequests, useEmojiPicker } from "./use-emoji-picker.ts";
import { useListScrolling } from "./use-list-scrolling.ts";

/**
 * The mode changes only the name of the dialog here; what becomes of the emoji is up to onPick.
 */
const LABELS = { Insert: "Emoji", React: "Add Reaction" } as const;

const SEARCH_WORDS = "Find the perfect emoji";

interface PickerSearchProps {
  readonly field: RefObject<HTMLInputElement | null>;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly listId: string;
  /** The id of the selected emoji: the arrow keys move it while the focus stays here. */
  readonly selectedId: string | undefined;
}

function PickerSearch({ field, value, onChange, listId, selectedId }: PickerSearchProps) {
  // A layout effect runs before the browser paints, so the field has the focus from the first
  // frame. preventScroll keeps the page from jumping to the card.
  useLayoutEffect(() => field.current?.focus({ preventScroll: true }), [field]);
  return (
    <div className={styles.search}>
      <TextField
        ref={field}
        kind="Text"
        value={value}
        onChange={onChange}
        label={SEARCH_WORDS}
        placeholder={SEARCH_WORDS}
        autoComplete="off"
        role="combobox"
        aria-expanded
        aria-autocomplete="list"
        aria-controls={listId}
        aria-activedescendant={selectedId}
        className={styles.field}
      />
      <Glyph name="MagnifyingGlassRegular" className={styles.searchGlyph} />
    </div>
  );
}

/**
 * The outer box is drawn without an emoji too, as when a search finds nothing and no place in the
 * grid can be selected.
 */
function PickerFooter({ emoji }: { readonly emoji: EmojiEntry | undefined }) {
  return (
    <div className={styles.footer}>
      {emoji && (
        <>
          <span aria-hidden="true" className={styles.footerEmoji}>
            {emoji.emoji}
          </span>
          <div className={styles.names}>
            <div className={styles.name}>{emoji.name}</div>
            {emoji.shortcode && <div className={styles.shortcode}>:{emoji.shortcode}:</div>}
          </div>
        </>
      )}
    </div>
  );
}

interface EmojiPickerProps {
  readonly core: EmojiRequests;
  /** Whether the emoji goes into a text or becomes a reaction. */
  readonly mode: "Insert" | "React";
  readonly anchor: CardAnchor;
  /** Takes the picked emoji; the picker stays until its site takes it away. */
  readonly onPick: (emoji: string) => void;
  readonly onClose: () => void;
  readonly opener?: RefObject<Element | null> | undefined;
}

/** The card in which the reader finds one emoji. The keyboard steps through it while the search field has the focus. */
export function EmojiPicker({ core, mode, anchor, onPick, onClose, opener }: EmojiPickerProps) {
  const picker = useEmojiPicker(core);
  const { grid, selected, isSearching, sections } = picker;
  const { scroller, scrollTop, scrollTo, scrolled } = useListScrolling(grid);
  const [isChoosingTone, setIsChoosingTone] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const toneButton = useRef<HTMLButtonElement>(null);
  // Shared by the search field and the list: aria-controls names the list by it, and optionIdOf
  // builds the selected option's id from it.
  const listId = useId();

  // The focused choice may be about to vanish with the tones. Without moving the focus to the
  // search field, later keys would no longer reach the card.
  const closeTones = (): void => {
    setIsChoosingTone(false);
    field.current?.focus({ preventScroll: true });
  };

  const changeSearch = (text: string): void => {
    picker.changeSearch(text);
    // A changed search selects the first place again, so the list goes back to the top with it.
    scrollTo(0);
  };

  const showCategory = (category: EmojiCategory): void => {
    // Measured on the sections and not on `grid`, which still holds the search results during this
    // call if the reader was searching.
    const all = sectionsGrid(sections ?? []);
    // Has to come before the select below: changing the search sets the selection back to 0 and
    // would undo it.
    picker.changeSearch("");
    // Enter and the arrow keys go on from there.
    picker.select(firstIn(all, category));
    // A category without a heading in the grid leads to the top of the list.
    scrollTo(headingOffset(all, category) ?? 0);
  };

  const answerKey = (event: KeyboardEvent): void => {
    // While an input method composes a word, Enter, Escape and the arrows belong to it; an Enter
    // that confirms the word must not pick an emoji.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") {
      event.preventDefault();
      event.stopPropagation();
      // Escape undoes one layer at a time: the first press closes open tones, the next one the
      // card.
      if (isChoosingTone) closeTones();
      else onClose();
      return;
    }
    if (event.key === "Tab") {
      // The focus stays in the card: Tab goes between the search field and the skin tone.
      event.preventDefault();
      // With two stops, Tab and Shift+Tab lead to the same place, so Shift is not looked at. From
      // a tone choice, as from the tone button, the way goes to the field.
      (document.activeElement === field.current ? toneButton : field).current?.focus();
      return;
    }
    if (event.key === "Enter") {
      event.preventDefault();
      // This may not pick at once: while the answer to the typed text is pending and the selection
      // has not been moved, the hook keeps onPick until the answer comes.
      picker.choose(onPick);
      return;
    }
    const next = steppedSelection(grid, selected, event.key);
    // Leaves before preventDefault, so that a key which moves no selection, such as a letter,
    // still does its usual work in the field.
    if (next === undefined || grid.emoji.length === 0) return;
    event.preventDefault();
    picker.select(next);
    // The constant stands in for the measured height while the list has no element.
    const height = scroller.current?.clientHeight ?? LIST_HEIGHT;
    scrollTo(scrollShowing(grid, next, scrollTop, height, isSearching ? 0 : HEADING_HEIGHT));
  };

  return (
    <FloatingCard
      anchor={anchor}
      role="dialog"
      label={LABELS[mode]}
      onClose={onClose}
      onKeyDown={answerKey}
      opener={opener}
      className={styles.card}
    >
      <div className={styles.header}>
        <PickerSearch
          field={field}
          value={picker.search}
          onChange={changeSearch}
          listId={listId}
          selectedId={picker.selectedEmoji && optionIdOf(listId, selected)}
        />
        <EmojiToneButton
          ref={toneButton}
          tone={picker.tone}
          isChoosing={isChoosingTone}
          onToggle={() => setIsChoosingTone(!isChoosingTone)}
          onChoose={(tone) => {
            // The tones close without waiting for the setting to be saved; a failure is told later
            // by a toast from the hook.
            closeTones();
            picker.chooseTone(tone);
          }}
        />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press, on the scroll bar too, leaves the keys to the search. */}
      <div className={styles.middle} onMouseDown={FOCUS_AWAY.onMouseDown}>
        <EmojiPickerTabs
          categories={sections?.map(({ category }) => category) ?? []}
          current={isSearching ? undefined : sectionAt(grid, scrollTop)}
          onChoose={showCategory}
        />
        <EmojiPickerList
          id={listId}
          grid={grid}
          scroller={scroller}
          scrollTop={scrollTop}
          onScroll={scrolled}
          isSearching={isSearching}
          noMatch={picker.noMatch}
          selected={selected}
          onSelect={picker.select}
          onPick={onPick}
        />
      </div>
      <PickerFooter emoji={picker.selectedEmoji} />
    </FloatingCard>
  );
}
