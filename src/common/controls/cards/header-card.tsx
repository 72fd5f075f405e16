import { type ReactNode, useState } from "react";
import type { GlyphName } from "../glyphs/icons.ts";
import { CardHead } from "./card-head.tsx";
import { FloatingCard } from "./floating-card.tsx";
import styles from "./header-card.module.css";
import { clientSize, heightOnLine } from "./placing.ts";
import type { CardOpening } from "./use-card-opening.ts";
import { useTileFocus } from "./use-tile-focus.ts";

interface HeaderCardProps {
  readonly glyph: GlyphName;
  readonly title: string;
  readonly width: number;
  readonly opening: CardOpening;
  /** Stand one below the other. Only a scroll area among them gives way in a low window. */
  readonly children?: ReactNode;
}

/** A card that hangs from a header button and reaches down to the window's edge at most. */
export function HeaderCard({ glyph, title, width, opening, children }: HeaderCardProps) {
  const { under, opener, close } = opening;
  const tileFocus = useTileFocus();
  const [maxHeight] = useState(() => heightOnLine(under, clientSize().height));
  return (
    <FloatingCard
      anchor={{ kind: "OnLineRightEdge", target: under }}
      role="dialog"
      label={title}
      width={width}
      opener={opener}
      onClose={close}
      className={styles.card}
    >
      <div ref={tileFocus} className={styles.column} style={{ maxHeight }}>
        <CardHead glyph={glyph} title={title} />
        {children}
      </div>
    </FloatingCard>
  );
}
