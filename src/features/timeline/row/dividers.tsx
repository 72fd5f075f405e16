import { NewTag } from "../../../common/controls/marks/new-tag.tsx";
import { dayText } from "../../../common/controls/time-texts.ts";
import styles from "./dividers.module.css";

/** Stands over the first row of a day. */
export function DateDivider({ dayMs }: { readonly dayMs: number }) {
  const day = dayText(dayMs);
  return (
    <li className={styles.item}>
      <div role="separator" aria-label={day} className={styles.date}>
        <span className={styles.line} />
        <span>{day}</span>
        <span className={styles.line} />
      </div>
    </li>
  );
}

/** Stands over the first message that the reader had not seen when the room was opened. */
export function NewDivider() {
  return (
    <li className={styles.newItem}>
      <div role="separator" aria-label="New messages" data-new-divider="" className={styles.unread}>
        <NewTag className={styles.tag} />
      </div>
    </li>
  );
}
