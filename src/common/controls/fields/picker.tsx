/*
 * Draws a button that shows the chosen labels and opens a floating list of options below itself.
 * The component holds only the open list's place and width. What is chosen comes in through the
 * props, so a pick goes out through onChoose and shows once the owner passes the new choice back.
 * The rules of the three kinds lie in picker-choice.ts, and this code asks them what to show, what
 * to report and whether to close.
 */
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { FloatingCard } from "../cards/floating-card.tsx";
import type { CardAnchor } from "../cards/placing.ts";
import { classNames } from "../class-names.ts";
import { tabStopsOf } from "../dialogs/tab-stops.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import { GrowingRows } from "../growing-rows.tsx";
import styles from "./picker.module.css";
import {
  choose,
  chosenKeys,
  chosenLabels,
  closesOnPick,
  type PickerChoice,
  type PickerOption,
} from "./picker-choice.ts";

type PickerProps = PickerChoice & {
  /** The name of the field and of its list. */
  readonly label: string;
  readonly options: readonly PickerOption[];
  readonly disabled?: boolean | undefined;
  /** Shown while nothing is chosen. */
  readonly placeholder?: string | undefined;
};

/**
 * Measured once, when the list opens. That this value exists is also what marks the list as open.
 */
interface OpenList {
  readonly anchor: CardAnchor;
  readonly width: number;
}

/** A field that opens a list of options under itself: one of them, at most one, or any number. */
export function Picker(props: PickerProps) {
  // The props stay whole beside these four, since chosenKeys and choose need `kind`, `chosen` and
  // `onChoose` together as one choice.
  const { label, options, disabled, placeholder } = props;
  const listId = useId();
  const field = useRef<HTMLButtonElement>(null);
  const [list, setList] = useState<OpenList>();
  const close = (): void => setList(undefined);
  const chosen = chosenKeys(props);
  // Chosen keys that match no option add no words. If none are left, the placeholder shows, except
  // for ExactlyOne, which stays blank.
  const words = chosenLabels(options, chosen);

  const toggle = (): void => {
    const target = field.current?.getBoundingClientRect();
    // A click on the field while the list is open closes it again.
    if (list || !target) close();
    else setList({ anchor: { kind: "UnderLeftEdge", target }, width: target.width });
  };
  const pick = (key: string): void => {
    // For Many the list stays open, so that several options can be picked in a row.
    if (closesOnPick(props.kind)) close();
    choose(props, options, key);
  };
  const keyPressed = (event: KeyboardEvent<HTMLElement>): void => {
    // Tab between two options is left to the browser; it is taken over only where it would step
    // out of the list.
    const leaves = event.key === "Tab" && isAtEnd(event.currentTarget, event.shiftKey);
    if (event.nativeEvent.isComposing || !(leaves || event.key === "Escape")) return;
    // The focus goes back to the field, and on from there.
    event.preventDefault();
    // Keeps the key from handlers further out, such as one that would close a surrounding dialog
    // on the same Escape.
    event.stopPropagation();
    close();
  };

  return (
    <>
      <button
        ref={field}
        type="button"
        role="combobox"
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={list !== undefined}
        aria-controls={list && listId}
        disabled={disabled}
        onClick={toggle}
        className={classNames(styles.field, list && styles.open)}
      >
        <span className={classNames(styles.words, !words && styles.placeholder)}>
          {words || (props.kind === "ExactlyOne" ? "" : placeholder)}
        </span>
        <Glyph name="CaretDown" className={styles.caret} />
      </button>
      {list && (
        <FloatingCard
          id={listId}
          anchor={list.anchor}
          role="listbox"
          label={label}
          multiselectable={props.kind === "Many"}
          onClose={close}
          onKeyDown={keyPressed}
          opener={field}
        >
          <div className={styles.options} style={{ width: `calc(${list.width}px - 2 * var(--size-line))` }}>
            <GrowingRows rows={options} as="div">
              {(option) => {
                const isChosen = chosen.includes(option.key);
                return (
                  <button
                    key={option.key}
                    type="button"
                    role="option"
                    aria-selected={isChosen}
                    onClick={() => pick(option.key)}
                    className={styles.option}
                  >
                    <span className={classNames(styles.box, isChosen && styles.chosen)} aria-hidden="true">
                      {isChosen && <Glyph name="Check" />}
                    </span>
                    <span className={styles.optionWords}>
                      <span className={styles.label}>{option.label}</span>
                      {option.hint && <span className={styles.hint}>{option.hint}</span>}
                    </span>
                  </button>
                );
              }}
            </GrowingRows>
          </div>
        </FloatingCard>
      )}
    </>
  );
}

/** Whether Tab leaves a list from where the focus is. */
function isAtEnd(list: Element, backwards: boolean): boolean {
  // The index is -1 while the focus is on none of the stops, as on the list itself.
  const stops = tabStopsOf(list);
  const index = stops.indexOf(document.activeElement as HTMLElement);
  // With six stops, Tab leaves from index 5 and Shift+Tab from 0 or -1. A list without stops is
  // left either way, since -1 is then also the last index.
  return backwards ? index <= 0 : index === stops.length - 1;
}
