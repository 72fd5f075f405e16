import type { CSSProperties } from "react";
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import type { Subsection } from "./section-words.ts";
import styles from "./sub-entry-rows.module.css";

interface SettingsSubEntryRowsProps {
  readonly items: readonly Subsection[];
  /** The subsection that the reader is in. */
  readonly current: string | undefined;
  readonly open: boolean;
  readonly onChoose: (id: string) => void;
}

/** The subsections of the section on show, along a spine with a mark at the current one. */
export function SettingsSubEntryRows({ items, current, open, onChoose }: SettingsSubEntryRowsProps) {
  const marked = Math.max(
    0,
    items.findIndex(({ id }) => id === current),
  );
  return (
    <div
      inert={!open}
      onTransitionEnd={({ target, currentTarget }) => {
        // At the foot of a low window they would open out of view.
        if (open && target === currentTarget) currentTarget.scrollIntoView({ block: "nearest" });
      }}
      className={classNames(styles.fold, open && styles.open)}
    >
      <div className={styles.rows} style={{ "--marked-row": marked } as CSSProperties}>
        {items.map(({ id, title }) => (
          <RowButton key={id} selected={id === current} onClick={() => onChoose(id)} className={styles.row}>
            {title}
          </RowButton>
        ))}
      </div>
    </div>
  );
}
