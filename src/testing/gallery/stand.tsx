import type { ReactNode } from "react";
import styles from "./stand.module.css";

interface StandProps {
  /** What the stand shows, for the developer who looks. */
  readonly title: string;
  /** Under one another instead of side by side. */
  readonly stacked?: boolean;
  readonly width?: number;
  readonly children: ReactNode;
}

/** One titled group of controls on a gallery page. */
export function Stand({ title, stacked = false, width, children }: StandProps) {
  return (
    <section className={styles.stand} aria-label={title}>
      <h2 className={styles.title}>{title}</h2>
      <div className={stacked ? styles.stack : styles.row} style={{ width }}>
        {children}
      </div>
    </section>
  );
}
