import type { ReactNode } from "react";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import styles from "./card-head.module.css";

interface CardHeadProps {
  readonly glyph: GlyphName;
  readonly title: string;
  /** The card's own buttons. */
  readonly children?: ReactNode;
}

/** Heads a card that hangs from a header button, with the button's glyph. */
export function CardHead({ glyph, title, children }: CardHeadProps) {
  return (
    <header className={styles.head}>
      <Glyph name={glyph} className={styles.glyph} />
      <h2 className={styles.title}>{title}</h2>
      {children}
    </header>
  );
}
