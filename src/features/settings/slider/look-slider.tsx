import { useMemo } from "react";
import { SettingText, type SettingTextProps } from "../rows/setting-text.tsx";
import styles from "./look-slider.module.css";
import { SettingsSlider } from "./settings-slider.tsx";

interface LookSliderProps extends SettingTextProps {
  /** Absent until the core has told them, like the value. */
  readonly marks: readonly number[] | undefined;
  readonly value: number | undefined;
  /** Follows the number of every mark. */
  readonly unit?: string | undefined;
  readonly settles?: boolean | undefined;
  readonly onChange: (value: number) => void;
}

/** One number of the reader's look: what it sets, and a slider for it once it is known. */
export function LookSlider({ marks, value, unit = "", settles, onChange, ...text }: LookSliderProps) {
  const labelled = useMemo(() => marks?.map((mark) => ({ value: mark, label: `${mark}${unit}` })), [marks, unit]);
  const isKnown = labelled && value !== undefined;
  return (
    <>
      <SettingText {...text} />
      <div data-unread={!isKnown || undefined} className={styles.box}>
        {isKnown && (
          <SettingsSlider name={text.row.label} marks={labelled} value={value} settles={settles} onChange={onChange} />
        )}
      </div>
    </>
  );
}
