import { useMemo } from "react";
import type { SettingRow } from "../navigation/section-words.ts";
import styles from "./look-slider.module.css";
import { SettingsSlider } from "./settings-slider.tsx";

interface LookSliderProps {
  readonly row: SettingRow;
  /** Absent until the core has told them, like the value. */
  readonly marks: readonly number[] | undefined;
  readonly value: number | undefined;
  /** Follows the number of every mark. */
  readonly unit?: string | undefined;
  readonly settles?: boolean | undefined;
  readonly onChange: (value: number) => void;
}

/** The slider of one number of the reader's look, once it is known. */
export function LookSlider({ row, marks, value, unit = "", settles, onChange }: LookSliderProps) {
  const labelled = useMemo(() => marks?.map((mark) => ({ value: mark, label: `${mark}${unit}` })), [marks, unit]);
  return (
    <div className={styles.box}>
      {labelled && value !== undefined && (
        <SettingsSlider name={row.label} marks={labelled} value={value} settles={settles} onChange={onChange} />
      )}
    </div>
  );
}
