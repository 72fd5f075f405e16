import type { ReactNode } from "react";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import styles from "./header-button.module.css";
import { Tooltip } from "./tooltip.tsx";
import { type CardOpening, useCardOpening } from "./use-card-opening.ts";

interface CardToggleProps {
  readonly glyph: GlyphName;
  /** The button's name and its tooltip. */
  readonly words: string;
  readonly popup: "menu" | "dialog";
  readonly card: (opening: CardOpening) => ReactNode;
  /** Drawn on the glyph, placed against its box. */
  readonly mark?: ReactNode;
  /** Whether a key press anywhere in the page turns the card. */
  readonly shortcut?: ((event: KeyboardEvent) => boolean) | undefined;
}

/** A header button that opens a card hanging from the bar's foot, and closes it. */
export function CardToggle({ glyph, words, popup, card, mark, shortcut }: CardToggleProps) {
  const { button, turn, opening } = useCardOpening(shortcut);
  return (
    <>
      <Tooltip text={words} placement="Above" shut={opening !== undefined}>
        <button
          ref={button}
          type="button"
          aria-label={words}
          aria-haspopup={popup}
          aria-expanded={opening !== undefined}
          data-glyph={glyph}
          onClick={turn}
          className={styles.button}
        >
          <span className={styles.glyph}>
            <Glyph name={glyph} />
            {mark}
          </span>
        </button>
      </Tooltip>
      {opening && card(opening)}
    </>
  );
}
