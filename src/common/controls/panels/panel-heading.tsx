/*
 * Draws a panel's header: a glyph, the title and a button that closes the panel. The panel's state
 * stays with the caller, who is merely told of the press.
 */
import { IconButton } from "../buttons/icon-button.tsx";
import { Tooltip } from "../cards/tooltip.tsx";
import { Glyph } from "../glyphs/glyph.tsx";
import type { GlyphName } from "../glyphs/icons.ts";
import styles from "./panel-heading.module.css";

/**
 * Both the button's label and its tooltip, so that the two can't drift apart.
 */
const CLOSE = "Close";

interface PanelHeadingProps {
  readonly glyph: GlyphName;
  readonly title: string;
  /** Shown over the title, where that may be cut short. */
  readonly tooltip?: string | undefined;
  readonly onClose: () => void;
}

/** Heads a panel of the right column. */
export function PanelHeading({ glyph, title, tooltip, onClose }: PanelHeadingProps) {
  // Made once and placed either bare or inside the tooltip, so the title is the same heading both
  // ways.
  const heading = <h2 className={styles.title}>{title}</h2>;
  return (
    <header className={styles.heading}>
      <Glyph name={glyph} className={styles.glyph} />
      {tooltip === undefined ? (
        heading
      ) : (
        <Tooltip text={tooltip} placement="Above">
          {heading}
        </Tooltip>
      )}
      <Tooltip text={CLOSE} placement="Above">
        <IconButton label={CLOSE} icon="X" onClick={() => onClose()} />
      </Tooltip>
    </header>
  );
}
