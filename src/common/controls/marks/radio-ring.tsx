import { classNames } from "../class-names.ts";
import styles from "./radio-ring.module.css";

interface RadioRingProps {
  readonly kind: "Chosen" | "Unchosen";
  readonly size: "List" | "Menu";
  readonly className?: string | undefined;
}

/** The ring of a choice. Its owner speaks for it: it is hidden from assistive technology. */
export function RadioRing({ kind, size, className }: RadioRingProps) {
  return (
    <span
      aria-hidden="true"
      data-radio-ring={kind}
      className={classNames(
        styles.ring,
        size === "Menu" && styles.inMenu,
        kind === "Chosen" && styles.chosen,
        className,
      )}
    />
  );
}
