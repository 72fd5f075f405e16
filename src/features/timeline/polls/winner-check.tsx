/*
 * Draws a check glyph in its own style and adds the class that the caller hands in, if there is
 * one.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import styles from "./winner-check.module.css";

/** Stands beside the answers that have won. */
export function WinnerCheck({ className }: { readonly className?: string | undefined }) {
  return <Glyph name="CheckCircle" className={classNames(styles.check, className)} />;
}
