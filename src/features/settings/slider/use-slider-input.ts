/*
 * Turns presses, drags and keys into mark indexes and reports the chosen mark's value. While a
 * drag is on, its index overrides the one that follows from the setting; once it ends, the
 * setting's own index shows again. A drag is kept both in state, for drawing, and in a ref, for
 * the handlers.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useRef, useState } from "react";
import { keyDirection, nearestMark, type SliderMark, type StepDirection, steppedMark } from "./slider-marks.ts";

interface SliderInput {
  /** The box in which the marks stand. */
  readonly box: RefObject<HTMLElement | null>;
  readonly thumb: RefObject<HTMLElement | null>;
  readonly marks: readonly SliderMark[];
  readonly shares: readonly number[];
  readonly chosen: number;
  readonly settles: boolean;
  readonly onChange: (value: number) => void;
}

/** What pointer and keys do to a slider, and the mark on which it stands meanwhile. */
export function useSliderInput({ box, thumb, marks, shares, chosen, settles, onChange }: SliderInput) {
  const [dragged, setDragged] = useState<number>();
  /** The mark as of this moment: the pointer can move again before the slider is drawn. */
  const latest = useRef<number>(undefined);
  // Needs ?? and not ||, because index 0 is a real mark.
  const shown = dragged ?? chosen;

  const drag = (index: number | undefined): void => {
    latest.current = index;
    setDragged(index);
  };
  const choose = (index: number): void => {
    const mark = marks[index];
    // With no marks the index is 0 but finds nothing, so nothing is reported.
    if (mark) onChange(mark.value);
  };
  const landingOf = ({ clientX }: PointerEvent): number => {
    const { left, width } = box.current?.getBoundingClientRect() ?? { left: 0, width: 0 };
    // With left 100 and width 200, a pointer at 160 gives 0.3, which among shares 0, 0.25, 0.5 and
    // 1 lands on index 1.
    return width > 0 ? nearestMark(shares, (clientX - left) / width) : shown;
  };
  const dragTo = (index: number, from: number): void => {
    drag(index);
    if (!settles && index !== from) choose(index);
  };
  const step = (direction: StepDirection): void => {
    const next = steppedMark(shown, direction, marks.length);
    if (next !== shown) choose(next);
  };

  return {
    shown,
    step,
    onPointerDown: (event: PointerEvent): void => {
      if (event.button !== 0) return;
      // Capture keeps the moves and the release coming here after the pointer leaves the slider.
      event.currentTarget.setPointerCapture(event.pointerId);
      thumb.current?.focus({ preventScroll: true });
      dragTo(landingOf(event), shown);
    },
    onPointerMove: (event: PointerEvent): void => {
      const from = latest.current;
      if (from === undefined) return;
      const landing = landingOf(event);
      if (landing !== from) dragTo(landing, from);
    },
    onPointerUp: (): void => {
      const index = latest.current;
      if (index === undefined) return;
      // A settling drag that returns to where it began reports nothing.
      if (settles && index !== chosen) choose(index);
      drag(undefined);
    },
    // Drops a settling drag unreported; without settles, marks already passed stay reported.
    onPointerCancel: (): void => drag(undefined),
    onKeyDown: (event: KeyboardEvent): void => {
      const direction = keyDirection(event.key);
      if (direction === undefined) return;
      event.preventDefault();
      step(direction);
    },
  };
}
