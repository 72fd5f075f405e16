/*
 * Draws the button that starts a film and passes its press on. It keeps no state, so whoever shows
 * it decides when it goes.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import styles from "./play-disc.module.css";

interface PlayDiscProps {
  /**
   * Called without the click event.
   */
  readonly onPlay: () => void;
  readonly className?: string | undefined;
}

/** Stands in the middle of a film's picture. */
export function PlayDisc({ onPlay, className }: PlayDiscProps) {
  return (
    <button
      type="button"
      aria-label="Play"
      className={classNames(styles.disc, ring.ring, className)}
      onClick={() => onPlay()}
    >
      <Glyph name="Play" className={styles.glyph} />
    </button>
  );
}
