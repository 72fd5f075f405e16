import type { ReactNode } from "react";
import { OtherPage } from "../../common/controls/kept-view/kept-view.tsx";
import styles from "./frame.module.css";

interface FrameProps {
  readonly band: ReactNode;
  readonly page: ReactNode;
  /** Whether the page is one that no window is left with. */
  readonly isOther?: boolean;
  /** The session is still being restored, which is said if it takes a moment. */
  readonly restoring?: boolean;
}

/** The window's band over one page. */
export function Frame({ band, page, isOther = false, restoring = false }: FrameProps) {
  return (
    <>
      {isOther && <OtherPage />}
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
