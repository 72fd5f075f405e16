import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import { closeOpenCards } from "./floating-card.tsx";
import styles from "./header-button.module.css";
import { columnToBarFoot, type TargetBox } from "./placing.ts";
import { Tooltip } from "./tooltip.tsx";

/** What a card needs that hangs from a header button. */
export interface CardOpening {
  /** The button's column within its bar. */
  readonly under: TargetBox;
  readonly opener: RefObject<HTMLButtonElement | null>;
  readonly close: () => void;
}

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
  const button = useRef<HTMLButtonElement>(null);
  const [under, setUnder] = useState<TargetBox>();
  const turn = (): void => setUnder(under ? undefined : columnToBarFoot(button.current));
  const close = (): void => setUnder(undefined);

  const hasShortcut = shortcut !== undefined;
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    // Under a dialogue the button can't be pressed, and its card would lie over the dialogue.
    if (button.current?.closest("[inert]") || !shortcut?.(event)) return;
    event.preventDefault();
    if (event.repeat) return;
    if (!under) closeOpenCards();
    turn();
  });
  useEffect(() => {
    if (!hasShortcut) return;
    const listen = (event: KeyboardEvent): void => pressed(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, [hasShortcut]);

  return (
    <>
      <Tooltip text={words} placement="Above" shut={under !== undefined}>
        <button
          ref={button}
          type="button"
          aria-label={words}
          aria-haspopup={popup}
          aria-expanded={under !== undefined}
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
      {under && card({ under, opener: button, close })}
    </>
  );
}
