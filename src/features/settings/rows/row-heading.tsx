import type { SettingRow } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import styles from "./row-heading.module.css";

interface RowHeadingProps {
  readonly row: SettingRow;
  /** "h3" where it stands under a subsection's heading. */
  readonly as?: "h2" | "h3";
}

/** Heads what one row of the search stands for. */
export function RowHeading({ row, as: Heading = "h2" }: RowHeadingProps) {
  return (
    <Heading {...rowAnchor(row)} className={styles.heading}>
      {row.label}
    </Heading>
  );
}
