/*
 * Draws a caption and one wide button that leads to the Appearance settings. It does not navigate
 * by itself: the click calls the callback that the accessibility section passes down through the
 * contrast subsection. The button is never marked as selected, because it leads elsewhere and
 * holds no choice.
 */
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { ACCESSIBILITY_SECTION_WORDS } from "../navigation/section-words.ts";
import { SettingText } from "../rows/setting-text.tsx";
import styles from "./related-settings.module.css";

/** Leads to the settings of the app's look. */
export function RelatedSettings({ onOpenAppearance }: { readonly onOpenAppearance: () => void }) {
  return (
    <div className={styles.related}>
      <SettingText row={ACCESSIBILITY_SECTION_WORDS.rows.relatedSettings} />
      <RowButton selected={false} label="Appearance" onClick={onOpenAppearance} className={styles.row}>
        <span className={styles.tile}>
          <Glyph name="Palette" />
        </span>
        <span className={styles.words}>
          <span className={styles.title}>Appearance</span>
          <span className={styles.description}>Change your app theme</span>
        </span>
        <Glyph name="CaretRight" className={styles.caret} />
      </RowButton>
    </div>
  );
}
