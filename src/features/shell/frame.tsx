import type { ReactNode } from "react";
import styles from "./frame.module.css";

interface FrameProps {
  readonly band: ReactNode;
  readonly page: ReactNode;
  /** The session is still being restored, which is said if it takes a moment. */
  readonly restoring?: boolean;
}

/** The window's band over one page. */
export function Frame({ band, page, restoring = false }: FrameProps) {
  return (
    <>
      {band}
      <main className={styles.body}>
        <div className={styles.page}>{page}</div>
        {restoring && (
          <p role="status" className={styles.restoring}>
            Restoring the session...
          </p>
        )}
      </main>
    </>
  );
}
