import { classNames } from "../class-names.ts";
import styles from "./new-tag.module.css";

interface NewTagProps {
  readonly className?: string | undefined;
}

/** Marks what the reader has not seen. */
export function NewTag({ className }: NewTagProps) {
  return <span className={classNames(styles.tag, className)}>NEW</span>;
}
