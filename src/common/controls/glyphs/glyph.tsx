import { memo } from "react";
import { classNames } from "../class-names.ts";
import styles from "./glyph.module.css";
import { type GlyphName, ICONS } from "./icons.ts";

/**
 * A cut refers to the first element of its name in the page, and the engine draws none that stands in a hidden box.
 * So the page begins with a copy of every cut that is never hidden.
 */
if (typeof document !== "undefined") {
  const cuts = document.createElement("div");
  cuts.setAttribute("aria-hidden", "true");
  cuts.className = styles.cuts ?? "";
  const masks = Object.values(ICONS).flatMap((drawing) => drawing.match(/<mask.*?<\/mask>/g) ?? []);
  cuts.innerHTML = `<svg width="0" height="0">${masks.join("")}</svg>`;
  document.body.prepend(cuts);
}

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
