import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { SwitcherEntry } from "./switcher-search.ts";
import { type SwitcherSelection, selectedIndexOf, selectionAt, steppedSelection } from "./switcher-selection.ts";

const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowUp: -1 };

/** The text that the rows should answer, by its round, whether they do, and which row it means by itself. */
interface Asked {
  readonly round: number;
  readonly isAnswered: boolean;
  readonly firstChoice: number;
}

/**
 * The selected row and the keys of the field that move and choose it. `rows` is the list whose items are the rows.
 * Whoever types quickly presses Enter before the answer to their last letter is there: what they typed is chosen then,
 * not what an earlier letter found.
 */
export function useSwitcherSelection(
  entries: readonly SwitcherEntry[],
  rows: RefObject<HTMLElement | null>,
  choose: (entry: SwitcherEntry) => void,
  { round, isAnswered, firstChoice }: Asked,
): {
  readonly selected: number;
  readonly point: (index: number) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
} {
  const [selection, setSelection] = useState<SwitcherSelection>();
  const selected = selectedIndexOf(selection, entries, firstChoice);
  /** The rounds in which the reader last moved the selection, and pressed Enter too early. */
  const movedIn = useRef<number>(undefined);
  const waitingIn = useRef<number>(undefined);

  const chooseSelected = (): void => {
    const entry = entries[selected];
    if (entry) choose(entry);
  };
  const answered = useEffectEvent(() => {
    if (waitingIn.current === round) chooseSelected();
    waitingIn.current = undefined;
  });
  useEffect(() => {
    if (isAnswered) answered();
  }, [isAnswered]);

  const move = (next: SwitcherSelection): void => {
    movedIn.current = round;
    setSelection(next);
  };
  return {
    selected,
    point: (index) => {
      if (index !== selected) move(selectionAt(entries, index));
    },
    onKeyDown: (event) => {
      const step = STEPS[event.key];
      if (event.nativeEvent.isComposing || (step === undefined && event.key !== "Enter")) return;
      event.preventDefault();
      if (step !== undefined) {
        const next = steppedSelection(entries, selected, step);
        move(next);
        rows.current?.children[next.index]?.scrollIntoView({ block: "nearest" });
      } else if (isAnswered || movedIn.current === round) {
        chooseSelected();
      } else {
        waitingIn.current = round;
      }
    },
  };
}
