import type { ComponentPropsWithRef } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import { menuStateOf } from "./button.tsx";
import { FOCUS_AWAY } from "./focus-away.ts";
import styles from "./icon-button.module.css";

interface GlyphButtonProps extends Omit<ComponentPropsWithRef<"button">, "children" | "type"> {
  /** The button's name for assistive technology: a glyph says nothing there. */
  readonly label: string;
  readonly icon: GlyphName;
}

interface IconButtonProps extends GlyphButtonProps {
  readonly expanded?: boolean | undefined;
  /** Out of the Tab order; a pointer press still gives it the focus. */
  readonly pointerOnly?: boolean | undefined;
  /** Never takes the focus, neither from Tab nor from a press. */
  readonly keepsFocusAway?: boolean | undefined;
}

/** A button that is only a glyph. */
export function IconButton({
  label,
  icon,
  expanded,
  pointerOnly = false,
  keepsFocusAway = false,
  disabled,
  className,
  onClick,
  ...others
}: IconButtonProps) {
  // The engine tells a disabled button of no press, which could then not be kept from taking the focus away.
  const off = keepsFocusAway ? { "aria-disabled": disabled || undefined } : { disabled };
  return (
    <button
      {...menuStateOf(expanded)}
      {...others}
      {...off}
      onClick={disabled ? undefined : onClick}
      {...(pointerOnly && { tabIndex: -1 })}
      {...(keepsFocusAway && FOCUS_AWAY)}
      type="button"
      aria-label={label}
      className={classNames(styles.icon, className)}
    >
      <Glyph name={icon} />
    </button>
  );
}

/** A glyph in a small framed square. */
export function SecondaryIconButton({ label, icon, className, ...others }: GlyphButtonProps) {
  return (
    <button {...others} type="button" aria-label={label} className={classNames(styles.framed, className)}>
      <Glyph name={icon} />
    </button>
  );
}
