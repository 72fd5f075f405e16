import type { ReactNode } from "react";
import styles from "./section-heading.module.css";

/** The words over one part of Home's list. */
export function SectionHeading({ words, children }: { readonly words: string; readonly children?: ReactNode }) {
  return (
    <div className={styles.heading}>
      <h3 className={styles.words}>{words}</h3>
      {children}
    </div>
  );
}
