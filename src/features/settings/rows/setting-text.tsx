import type { SettingRow } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import styles from "./setting-text.module.css";

interface SettingTextProps {
  readonly row: SettingRow;
  readonly sentence?: string | undefined;
  /** Makes the row's label a heading, which names the control under it by this id. */
  readonly headingId?: string | undefined;
}

/** Says over a control what it sets. */
export function SettingText({ row, sentence, headingId }: SettingTextProps) {
  const Title = headingId === undefined ? "p" : "h3";
  return (
    <>
      <Title id={headingId} {...rowAnchor(row)} className={styles.title}>
        {row.label}
      </Title>
      {sentence && <p className={styles.sentence}>{sentence}</p>}
    </>
  );
}

/** Leads into the controls that end the sentence which the row's label begins. */
export function SettingLead({ row }: Pick<SettingTextProps, "row">) {
  return (
    <p {...rowAnchor(row)} className={styles.title}>
      {row.label}...
    </p>
  );
}
