import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./tick-box.module.css";

interface TickBoxProps {
  readonly kind: "Checked" | "Unchecked";
  readonly className?: string | undefined;
}

/** The picture of a check box. The press is its owner's, who also speaks for it. */
export function TickBox({ kind, className }: TickBoxProps) {
  const isChecked = kind === "Checked";
  return (
    <span
      aria-hidden="true"
      data-tick-box={kind}
      className={classNames(styles.box, isChecked && styles.checked, className)}
    >
      {isChecked && <Glyph name="Check" />}
    </span>
  );
}
