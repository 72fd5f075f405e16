import { Button } from "../buttons/button.tsx";
import { classNames } from "../class-names.ts";
import styles from "./changes-bar.module.css";

interface ChangesBarProps {
  readonly canSave: boolean;
  /** What is on its way can't be taken back. */
  readonly saving: boolean;
  /** Grows with each refused attempt to leave; the bar then shakes. */
  readonly nudges: number;
  readonly onReset: () => void;
  readonly onSave: () => void;
  readonly className?: string | undefined;
}

/** Two marks with an animation each: another mark starts the motion afresh while the one before still runs. */
function nudgeOf(nudges: number): "A" | "B" | undefined {
  if (nudges <= 0) return undefined;
  return nudges % 2 === 1 ? "A" : "B";
}

/** Stands over an editor's foot as long as it holds changes that are not saved. */
export function ChangesBar({ canSave, saving, nudges, onReset, onSave, className }: ChangesBarProps) {
  return (
    <section aria-label="Unsaved changes" data-nudge={nudgeOf(nudges)} className={classNames(styles.bar, className)}>
      <p role="status" className={classNames(styles.words, styles.sentence)}>
        {saving ? "Saving your changes..." : "Careful, you have unsaved changes!"}
      </p>
      <Button
        kind="Row"
        type="button"
        onClick={() => onReset()}
        className={classNames(styles.words, saving && styles.withheld)}
      >
        Reset
      </Button>
      {/* It keeps the focus while it saves. */}
      <Button
        kind="Success"
        size="Large"
        type="button"
        aria-disabled={!canSave}
        onClick={() => {
          if (canSave) onSave();
        }}
      >
        Save Changes
      </Button>
    </section>
  );
}
