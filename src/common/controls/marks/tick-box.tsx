import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./tick-box.module.css";

interface TickBoxProps {
  readonly kind: "Checked" | "Unchecked";
  /** Without one the box is hidden from assistive technology: the row round it speaks for it. */
  readonly label?: string | undefined;
  readonly className?: string | undefined;
}

/** The picture of a check box. The press is its owner's. */
export function TickBox({ kind, label, className }: TickBoxProps) {
  const isChecked = kind === "Checked";
  const spoken = label ? { role: "checkbox", "aria-checked": isChecked, "aria-label": label } : { "aria-hidden": true };
  return (
    <span {...spoken} data-tick-box={kind} className={classNames(styles.box, isChecked && styles.checked, className)}>
      {isChecked && <Glyph name="Check" />}
    </span>
  );
}
