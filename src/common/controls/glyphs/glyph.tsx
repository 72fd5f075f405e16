import { memo } from "react";
import { classNames } from "../class-names.ts";
import styles from "./glyph.module.css";
import { type GlyphName, ICONS } from "./icons.ts";

interface GlyphProps {
  readonly name: GlyphName;
  readonly className?: string | undefined;
}

/**
 * A small picture in the colour of the text round it, as large as its font size unless the class says otherwise. It is
 * hidden from assistive technology: the control that shows it names itself in words.
 */
export const Glyph = memo(function Glyph({ name, className }: GlyphProps) {
  return (
    <span
      className={classNames(styles.glyph, className)}
      aria-hidden="true"
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the drawings are constants of the table.
      dangerouslySetInnerHTML={{ __html: ICONS[name] ?? "" }}
    />
  );
});
