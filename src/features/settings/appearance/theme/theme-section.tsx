/*
 * Stacks the rows that set the window's theme, accent and corners. The rows pass nothing to each
 * other: each works on the core's settings, and a change made in one reaches the others through
 * the stores. Importing a theme file, for instance, can move the accent and the roundness shown
 * above it. The system is handed on to the file row alone.
 */
import type { Core } from "../../../../common/core/core.ts";
import type { System } from "../../../../common/core/system.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { SubsectionHeading } from "../../pane/subsection-heading.tsx";
import { AccentColourRow } from "./accent-colour-row.tsx";
import { ColourThemesRow } from "./colour-themes-row.tsx";
import { CornerRoundnessRow } from "./corner-roundness-row.tsx";
import { DefaultThemesRow } from "./default-themes-row.tsx";
import { DeviceThemeRow } from "./device-theme-row.tsx";
import { ThemeFileRow } from "./theme-file-row.tsx";
import styles from "./theme-section.module.css";

interface ThemeSectionProps {
  readonly core: Core;
  readonly system: System;
}

/** The colours and corners of the whole window. */
export function ThemeSection({ core, system }: ThemeSectionProps) {
  return (
    <>
      <SubsectionHeading subsection={APPEARANCE_SECTION_WORDS.subsections.theme} />
      <div className={styles.rows}>
        <DeviceThemeRow core={core} />
        <DefaultThemesRow core={core} />
        <ColourThemesRow core={core} />
        <AccentColourRow core={core} />
        <CornerRoundnessRow core={core} />
        <ThemeFileRow core={core} system={system} />
      </div>
    </>
  );
}
