import type { ComponentPropsWithRef } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import { menuStateOf } from "./button.tsx";
import styles from "./choice-button.module.css";

interface ChoiceButtonProps extends Omit<ComponentPropsWithRef<"button">, "type"> {
  /** Whether the menu of the choices is open. */
  readonly expanded: boolean;
}

/** Says what is chosen, and opens the menu of what else there is. */
export function ChoiceButton({ expanded, className, children, ...others }: ChoiceButtonProps) {
  return (
    <button {...others} {...menuStateOf(expanded)} type="button" className={classNames(styles.choice, className)}>
      <span className={styles.words}>{children}</span>
      <Glyph name="CaretDown" className={styles.caret} />
    </button>
  );
}
