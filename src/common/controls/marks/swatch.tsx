import type { ReactNode } from "react";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./swatch.module.css";

interface SwatchProps {
  /** A theme (or a picture), or a smaller accent colour. */
  readonly kind: "Theme" | "Accent";
  readonly name: string;
  /** A colour, a gradient or a picture, as a style sheet's background. */
  readonly face: string;
  readonly chosen: boolean;
  /** The line round a theme's face: a stronger one, or none. */
  readonly line?: "Subtle" | "None" | undefined;
  readonly onChoose: () => void;
}

/** A choice that is shown by its colour. */
export function Swatch({ kind, name, face, chosen, line, onChoose }: SwatchProps) {
  const isTheme = kind === "Theme";
  return (
    <Tooltip text={name} placement="Above">
      <button
        type="button"
        aria-label={name}
        aria-pressed={chosen}
        data-swatch={kind}
        onClick={() => onChoose()}
        className={classNames(styles.swatch, isTheme ? styles.theme : styles.accent)}
      >
        <span
          className={classNames(styles.face, line === "Subtle" && styles.subtle, line === "None" && styles.bare)}
          style={{ background: face }}
        />
        {chosen && <span data-swatch-ring="" className={styles.ring} />}
        {chosen && isTheme && (
          <span data-swatch-badge="" className={styles.badge}>
            <Glyph name="Check" />
          </span>
        )}
        {chosen && !isTheme && <Glyph name="Check" className={styles.tick} />}
      </button>
    </Tooltip>
  );
}

interface SwatchGroupProps {
  /** The id of the heading that names the group. */
  readonly labelledBy: string;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

export function SwatchGroup({ labelledBy, className, children }: SwatchGroupProps) {
  return (
    <div role="group" aria-labelledby={labelledBy} className={className}>
      {children}
    </div>
  );
}
