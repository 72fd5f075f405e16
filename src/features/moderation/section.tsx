import type { ReactNode } from "react";
import styles from "./section.module.css";

interface SectionProps {
  readonly title: string;
  /** Stands at the right of the title. */
  readonly end?: ReactNode;
  readonly children?: ReactNode;
}

/** A titled part of the moderator's view. */
export function Section({ title, end, children }: SectionProps) {
  return (
    <section aria-label={title} className={styles.section}>
      <div className={styles.head}>
        <h3 className={styles.title}>{title}</h3>
        {end}
      </div>
      {children}
    </section>
  );
}
