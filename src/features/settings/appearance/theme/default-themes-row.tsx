/*
 * Shows the plain themes as swatches and sets the one that is picked. Two settings decide the
 * mark: the theme has to name the swatch, and no colour theme may be on. While the theme follows
 * the device its value is System, which matches no swatch, so none is marked.
 */
import { useId } from "react";
import { Swatch, SwatchGroup } from "../../../../common/controls/marks/swatch.tsx";
import type { Core } from "../../../../common/core/core.ts";
import { useStore } from "../../../../common/core/use-store.ts";
import { THEME_WORDS } from "../../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { SettingText } from "../../rows/setting-text.tsx";
import { useKept } from "../../rows/use-kept.ts";
import styles from "./theme-section.module.css";

/** Each with its own ground, for which there is no token that a colour theme doesn't tint. */
const DEFAULT_THEMES = [
  { choice: "Light", face: "#ffffff" },
  { choice: "Ash", face: "#323339" },
  { choice: "Dark", face: "#1a1a1e" },
  { choice: "Onyx", face: "#000000" },
] as const;

/** The themes of one colour. */
export function DefaultThemesRow({ core }: { readonly core: Pick<Core, "setting" | "setTheme"> }) {
  const headingId = useId();
  const theme = useStore(core.setting("theme"));
  // The theme setting alone doesn't tell whether a gradient lies over it. An unknown colour theme
  // isn't "None" either, so no swatch is marked before that setting has arrived.
  const isPlain = useStore(core.setting("colourTheme")) === "None";
  const keep = useKept();
  return (
    <div>
      <SettingText row={APPEARANCE_SECTION_WORDS.rows.defaultThemes} as="h3" id={headingId} />
      <SwatchGroup labelledBy={headingId} className={styles.swatches}>
        {DEFAULT_THEMES.map(({ choice, face }) => (
          <Swatch
            key={choice}
            kind="Theme"
            line="Subtle"
            name={choice}
            face={face}
            chosen={isPlain && theme === choice}
            onChoose={() => keep(core.setTheme(choice), THEME_WORDS)}
          />
        ))}
      </SwatchGroup>
    </div>
  );
}
