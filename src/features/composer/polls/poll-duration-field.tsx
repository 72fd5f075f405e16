/*
 * Shows the chosen duration on a button that opens a menu of all durations. The only state is
 * `target`, the button's box as measured at the click: the menu is open while it is set. The
 * choice itself belongs to the parent, which hears of it through `onChoose` and passes it back as
 * `duration`.
 */
import { useId, useRef, useState } from "react";
import { menuStateOf } from "../../../common/controls/buttons/button.tsx";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { menuItem } from "../../../common/controls/menus/menu-entries.ts";
import type { PollDuration } from "../../../shared/core-port/composing.ts";
import styles from "./create-poll-dialog.module.css";
import { DURATION_WORDS, POLL_DURATIONS } from "./poll-draft.ts";

const DURATION = "Duration";

interface PollDurationFieldProps {
  readonly duration: PollDuration;
  readonly onChoose: (duration: PollDuration) => void;
}

/** Says how long the poll runs, and lets the reader choose. */
export function PollDurationField({ duration, onChoose }: PollDurationFieldProps) {
  // One id with two suffixes names the label and the button. The button is labelled by both, so
  // its name holds the word "Duration" as well as the chosen value.
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const [target, setTarget] = useState<TargetBox>();
  // An entry just reports its key. Closing is separate: `target` is cleared by the menu's
  // `onClose` or by another press of the button.
  const entries = POLL_DURATIONS.map((key) =>
    menuItem(key, DURATION_WORDS[key], () => onChoose(key), { checked: key === duration }),
  );
  return (
    <>
      <span id={`${id}label`} className={styles.label}>
        {DURATION}
      </span>
      <button
        ref={button}
        type="button"
        id={`${id}button`}
        aria-labelledby={`${id}label ${id}button`}
        {...menuStateOf(target !== undefined)}
        onClick={() => setTarget(target ? undefined : button.current?.getBoundingClientRect())}
        className={styles.duration}
      >
        <span className={styles.chosen}>{DURATION_WORDS[duration]}</span>
        <Glyph name="CaretDown" />
      </button>
      {target && (
        <Menu
          entries={entries}
          anchor={{ kind: "UnderLeftEdge", target }}
          label={DURATION}
          width="Field"
          opener={button}
          onClose={() => setTarget(undefined)}
        />
      )}
    </>
  );
}
