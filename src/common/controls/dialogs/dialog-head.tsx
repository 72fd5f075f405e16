import { IconButton } from "../buttons/icon-button.tsx";
import { classNames } from "../class-names.ts";
import styles from "./dialog-head.module.css";

interface DialogHeadProps {
  readonly title: string;
  readonly onClose: () => void;
  /** A long title runs on over more lines instead of ending in an ellipsis. */
  readonly wraps?: boolean | undefined;
}

/** A dialogue's title and its close button. */
export function DialogHead({ title, onClose, wraps = false }: DialogHeadProps) {
  return (
    <div className={styles.head}>
      <h2 className={classNames(styles.title, wraps ? styles.wrapping : styles.trimmed)}>{title}</h2>
      <IconButton label="Close (Escape)" icon="XRegular" onClick={onClose} className={styles.close} />
    </div>
  );
}
