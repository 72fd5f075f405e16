import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import styles from "./nobody-line.module.css";

interface NobodyLineProps {
  readonly text: string | undefined;
  /** The homeserver may yet find somebody: a person of another server takes it long. */
  readonly isSearching: boolean;
}

/** Stands in place of people where there are none. */
export function NobodyLine({ text, isSearching }: NobodyLineProps) {
  return (
    <div className={styles.nobody}>
      <p role="status" className={styles.text}>
        {text}
      </p>
      <ProgressLine text={isSearching ? "Searching" : undefined} />
    </div>
  );
}
