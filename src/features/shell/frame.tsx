import type { ReactNode } from "react";
import { OtherPage } from "../../common/controls/kept-view/kept-view.tsx";
import styles from "./frame.module.css";

interface FrameProps {
  readonly band: ReactNode;
  readonly page: ReactNode;
  /** Whether the page is one that no window is left with. */
  readonly isOther?: boolean;
  /** What the window waits for, which is said if it takes a moment. */
  readonly wait?: string | undefined;
}

/** The window's band over one page. */
export function Frame({ band, page, isOther = false, wait }: FrameProps) {
  return (
    <>
      {isOther && <OtherPage />}
      {band}
      <main className={styles.body}>
        <div className={styles.page}>{page}</div>
        {wait && (
          <p role="status" className={styles.wait}>
            {wait}
          </p>
        )}
      </main>
    </>
  );
}
