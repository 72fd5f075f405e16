/*
 * Draws each mark's text at the same share of the width as its tick, and flags the one the slider
 * stands on. Assistive technology skips it, since the thumb already carries the shown label as its
 * value text.
 */
import styles from "./settings-slider.module.css";
import { percentage, type SliderMark } from "./slider-marks.ts";

interface SliderLabelsProps {
  readonly marks: readonly SliderMark[];
  readonly shares: readonly number[];
  /** The mark on which the slider stands. */
  readonly shown: number;
}

/** Names the marks over the slider. */
export function SliderLabels({ marks, shares, shown }: SliderLabelsProps) {
  return (
    <div aria-hidden="true" className={styles.labels}>
      {marks.map(({ value, label }, index) => (
        <span
          key={value}
          data-shown={index === shown}
          className={styles.label}
          style={{ left: percentage(shares[index] ?? 0) }}
        >
          {label}
        </span>
      ))}
    </div>
  );
}
