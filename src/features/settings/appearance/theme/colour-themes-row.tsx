/*
 * Shows a swatch for each colour theme, painted with that theme's gradient, and sets the one that
 * is picked. The mark of the chosen swatch comes from the colourTheme setting, so none is marked
 * while the setting is unknown or names no theme of the list. The promise of each write goes to
 * keep, together with the words for a failure.
 */
import { useId } from "react";
import { Swatch, SwatchGroup } from "../../../../common/controls/marks/swatch.tsx";
import type { Core } from "../../../../common/core/core.ts";
import { useStore } from "../../../../common/core/use-store.ts";
import { COLOUR_THEMES, colourThemeGradient } from "../../../../shared/look/colour-themes.ts";
import { THEME_WORDS } from "../../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { SettingText } from "../../rows/setting-text.tsx";
import { useKept } from "../../rows/use-kept.ts";
import styles from "./theme-section.module.css";

/**
 * The list of colour themes names its base in lower case, and the core is given the capitalised
 * name. The base travels in the same call as the theme's id.
 */
const BASE_THEMES = { light: "Light", dark: "Dark" } as const;

/** The themes that lay a gradient over a light or a dark one. */
export function ColourThemesRow({ core }: { readonly core: Pick<Core, "setting" | "setColourTheme"> }) {
  const headingId = useId();
  const chosen = useStore(core.setting("colourTheme"));
  const keep = useKept();
  return (
    <div className={styles.card}>
      <SettingText row={APPEARANCE_SECTION_WORDS.rows.colourThemes} as="h3" id={headingId} />
      <SwatchGroup labelledBy={headingId} className={styles.swatches}>
        {COLOUR_THEMES.map((theme) => (
          <Swatch
            key={theme.id}
            kind="Theme"
            line="None"
            name={theme.name}
            face={colourThemeGradient(theme)}
            chosen={theme.id === chosen}
            onChoose={() =>
              keep(core.setColourTheme({ id: theme.id, baseTheme: BASE_THEMES[theme.baseTheme] }), THEME_WORDS)
            }
          />
        ))}
      </SwatchGroup>
    </div>
  );
}
