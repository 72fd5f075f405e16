import type { KeyboardEvent, ReactNode } from "react";
import { tabStopsOf } from "../dialogs/tab-stops.ts";
import type { GlyphName } from "../glyphs/icons.ts";
import { CardHead } from "./card-head.tsx";
import { FloatingCard } from "./floating-card.tsx";
import styles from "./header-card.module.css";
import { heightOnLine } from "./placing.ts";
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

/**
 * The card stands behind everything else in the page, but Tab leads from it to where its button stands: forwards to the
 * next one, backwards to the button itself.
 */
function leaveToOpener(event: KeyboardEvent, opener: CardOpening["opener"]): void {
  const { currentTarget, target, key, shiftKey } = event;
  if (key !== "Tab" || !(target instanceof Node && currentTarget.contains(target))) return;
  const stops = tabStopsOf(currentTarget);
  const index = stops.indexOf(target as HTMLElement);
  if (shiftKey ? index > 0 : index < stops.length - 1) return;
  if (shiftKey) event.preventDefault();
  opener.current?.focus();
}

/** A card that hangs from a header button and reaches down to the window's edge at most. */
export function HeaderCard({ glyph, title, width, opening, children }: HeaderCardProps) {
  const { under, opener, close } = opening;
  const tileFocus = useTileFocus();
  return (
    <FloatingCard
      anchor={{ kind: "OnLineRightEdge", target: under }}
      role="dialog"
      label={title}
      width={width}
      opener={opener}
      onClose={close}
      onKeyDown={(event) => leaveToOpener(event, opener)}
      className={styles.card}
    >
      <div
        ref={tileFocus}
        className={styles.column}
        style={{ maxHeight: `calc(${heightOnLine(under)} - 2 * var(--size-line))` }}
      >
        <CardHead glyph={glyph} title={title} />
        {children}
      </div>
    </FloatingCard>
  );
}
