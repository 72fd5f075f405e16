import { ELLIPSIS } from "../progress-lines.ts";
import styles from "./progress-line.module.css";

/**
 * Says what a dialogue waits for, once that takes longer than a moment. A live region, always drawn, so that its words
 * are read out.
 */
export function ProgressLine({ text }: { readonly text: string | undefined }) {
  return (
    <div role="status">
      {text !== undefined && (
        <p className={styles.line}>
          {text}
          {ELLIPSIS}
        </p>
      )}
    </div>
  );
}
