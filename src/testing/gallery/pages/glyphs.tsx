import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { type GlyphName, ICONS } from "../../../common/controls/glyphs/icons.ts";
import styles from "./glyphs.module.css";

/** Every glyph enlarged over a fine grid, and at the three sizes at which most of them stand. */
export function Page() {
  return (
    <div className={styles.sheet}>
      {(Object.keys(ICONS) as GlyphName[]).map((name) => (
        <figure key={name} className={styles.glyph} data-name={name}>
          <Glyph name={name} className={styles.large} />
          <div className={styles.sizes}>
            {[16, 20, 24].map((size) => (
              <span key={size} style={{ fontSize: size }}>
                <Glyph name={name} />
              </span>
            ))}
          </div>
          <figcaption>{name}</figcaption>
        </figure>
      ))}
    </div>
  );
}
