/*
 * Lays out notices: a strip holds any number of lines, and each line has a glyph, its words and,
 * if given, its buttons. The strip knows nothing of its lines, which callers pass as children.
 */
import type { ReactNode } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import styles from "./notice-strip.module.css";

interface NoticeLineProps {
  readonly icon: GlyphName;
  /**
   * Only a warning adds a class to the glyph; an accent keeps the glyph's base look.
   */
  readonly tone: "Warning" | "Accent";
  readonly children: ReactNode;
  /** The buttons at the line's end. */
  readonly actions?: ReactNode;
}

export function NoticeLine({ icon, tone, children, actions }: NoticeLineProps) {
  return (
    <div className={styles.line}>
      <Glyph name={icon} className={classNames(styles.glyph, tone === "Warning" && styles.warning)} />
      <p className={styles.text}>{children}</p>
      {actions && <div className={styles.actions}>{actions}</div>}
    </div>
  );
}

/** The band of notices above the content. */
export function NoticeStrip({ children }: { readonly children: ReactNode }) {
  return (
    <div className={styles.strip}>
      <div className={styles.lines}>{children}</div>
    </div>
  );
}
