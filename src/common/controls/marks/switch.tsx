import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./switch.module.css";

interface SwitchProps {
  readonly checked: boolean;
  readonly disabled?: boolean | undefined;
  /** The id of the element whose text names the switch. */
  readonly labelledBy: string;
  /** The id of what is read out after the name. */
  readonly describedBy?: string | undefined;
  /** Shows the sign in the knob whatever the reader's setting. */
  readonly showsIndicator?: boolean | undefined;
  /** Takes the opposite of `checked`; the switch shows it once its owner passes it. */
  readonly onToggle: (next: boolean) => void;
}

export function Switch({ checked, disabled, labelledBy, describedBy, showsIndicator = false, onToggle }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-labelledby={labelledBy}
      aria-describedby={describedBy}
      disabled={disabled}
      onClick={() => onToggle(!checked)}
      className={classNames(styles.track, checked && styles.on, showsIndicator && styles.indicated)}
    >
      <span className={styles.knob}>
        <Glyph name={checked ? "Check" : "XBold"} className={styles.indicator} />
      </span>
    </button>
  );
}
