import type { SettingRow } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import styles from "./setting-text.module.css";

export interface SettingTextProps {
  readonly row: SettingRow;
  readonly sentence?: string | undefined;
  /** "h3" where several controls stand under the subsection's heading, each with one of its own. */
  readonly as?: "p" | "h3";
  /** For a control that is named by the label. */
  readonly id?: string | undefined;
}

/** Says over a control what it sets: for sliders, choices and whatever else is no switch. */
export function SettingText({ row, sentence, as: Title = "p", id }: SettingTextProps) {
  return (
    <>
      <Title id={id} {...rowAnchor(row)} className={styles.title}>
        {row.label}
      </Title>
      {sentence && <p className={styles.sentence}>{sentence}</p>}
    </>
  );
}

/** Begins a sentence that each of the controls under it ends. */
export function SettingLead({ row }: Pick<SettingTextProps, "row">) {
  return (
    <p {...rowAnchor(row)} className={styles.lead}>
      {row.label}...
    </p>
  );
}
