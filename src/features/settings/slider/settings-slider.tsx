import { useMemo, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import styles from "./settings-slider.module.css";
import { SliderLabels } from "./slider-labels.tsx";
import { markIndexOf, markShares, percentage, type SliderMark, type StepDirection } from "./slider-marks.ts";
import { useSliderInput } from "./use-slider-input.ts";

interface SettingsSliderProps {
  readonly name: string;
  /** Rising. */
  readonly marks: readonly SliderMark[];
  /** Shown on the nearest mark. */
  readonly value: number;
  /** A drag reports its mark once, when it ends, and not each one that it reaches. */
  readonly settles?: boolean | undefined;
  readonly onChange: (value: number) => void;
}

/** The track to both sides of the thumb, which assistive technology can press. */
const HALVES: readonly {
  readonly label: string;
  readonly direction: StepDirection;
  readonly side: string | undefined;
}[] = [
  { label: "Previous mark", direction: -1, side: styles.before },
  { label: "Next mark", direction: 1, side: styles.after },
];

/** A slider that rests on marks alone. */
export function SettingsSlider({ name, marks, value, settles = false, onChange }: SettingsSliderProps) {
  const box = useRef<HTMLDivElement>(null);
  const thumb = useRef<HTMLDivElement>(null);
  const shares = useMemo(() => markShares(marks), [marks]);
  const chosen = markIndexOf(marks, value);
  const input = { box, thumb, marks, shares, chosen, settles, onChange };
  const { shown, step, onKeyDown, ...pointer } = useSliderInput(input);
  const place = percentage(shares[shown] ?? 0);
  return (
    <div data-settings-slider="" className={styles.slider}>
      <SliderLabels marks={marks} shares={shares} shown={shown} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the thumb is the slider for the keyboard. */}
      <div className={styles.area} onMouseDown={(event) => event.preventDefault()} {...pointer}>
        <div ref={box} data-slider-marks="" className={styles.marks}>
          {marks.map((mark, index) => (
            <span key={mark.value} className={styles.tick} style={{ left: percentage(shares[index] ?? 0) }} />
          ))}
          <div className={styles.track} />
          <div className={styles.fill} style={{ width: `calc(${place} + var(--inset))` }} />
          {HALVES.map(({ label, direction, side }) => (
            <button
              key={label}
              type="button"
              tabIndex={-1}
              aria-label={label}
              className={classNames(styles.half, side)}
              style={direction < 0 ? { width: `calc(${place} + var(--inset))` } : { left: place }}
              onClick={({ detail }) => {
                // A pointer's click has moved the slider as it was pressed; one without a count comes from elsewhere.
                if (detail === 0) step(direction);
              }}
            />
          ))}
          <div
            ref={thumb}
            role="slider"
            tabIndex={0}
            aria-label={name}
            aria-valuemin={marks[0]?.value ?? value}
            aria-valuemax={marks.at(-1)?.value ?? value}
            aria-valuenow={marks[shown]?.value ?? value}
            aria-valuetext={marks[shown]?.label}
            className={classNames(ring.ring, styles.thumb)}
            style={{ left: place }}
            onKeyDown={onKeyDown}
          />
        </div>
      </div>
    </div>
  );
}
