/*
 * Draws a glyph above a sentence, and a button below them if there is something the reader can do.
 * The role lies on the outermost element, so an alert takes in the sentence and the button alike;
 * left out, the element carries no role.
 */
import { Button } from "../buttons/button.tsx";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import styles from "./empty-state.module.css";

interface EmptyStateProps {
  readonly icon: GlyphName;
  readonly text: string;
  /**
   * Label and effect come as one, so a button can't lack either.
   */
  readonly action?: { readonly label: string; readonly run: () => void } | undefined;
  /** Read out as it comes. */
  readonly role?: "alert" | undefined;
  readonly className?: string | undefined;
}

/** Stands where a list is empty or could not be read. */
export function EmptyState({ icon, text, action, role, className }: EmptyStateProps) {
  return (
    <div role={role} className={classNames(styles.state, className)}>
      <Glyph name={icon} className={styles.glyph} />
      <p className={styles.text}>{text}</p>
      {action && (
        <Button kind="Primary" type="button" className={styles.action} onClick={() => action.run()}>
          {action.label}
        </Button>
      )}
    </div>
  );
}
