import {
  type ColourTheme,
  type DarkThemeChoice,
  SETTING_CHOICES,
  type ThemeChoice,
} from "../../shared/core-port/settings.ts";
import { colourThemeOf } from "../../shared/look/colour-themes.ts";
import type { Theme } from "../../shared/look/token-values.ts";

export const COLOUR_SCHEME_QUERY = "(prefers-color-scheme: dark)";

/** Before the reader chooses. */
const [DEFAULT_THEME] = SETTING_CHOICES.theme;
const [DEFAULT_DARK_THEME] = SETTING_CHOICES.deviceDarkTheme;

const DARK_MODE_THEMES = { Ash: "ash", Dark: "dark", Onyx: "onyx" } as const;
const THEME_SETTINGS = { System: "system", Light: "light", ...DARK_MODE_THEMES } as const;

/** What the root's theme is written from. A field is absent until it is known. */
export interface ThemeChoices {
  readonly theme?: ThemeChoice | undefined;
  readonly deviceDarkTheme?: DarkThemeChoice | undefined;
  readonly colourThemeId?: string | undefined;
}

/** Writes the reader's theme on the root, for the style sheets to select by. Gives the colour theme in force, if any. */
export function writeRootTheme(
  root: HTMLElement,
  colourScheme: MediaQueryList,
  { theme = DEFAULT_THEME, deviceDarkTheme = DEFAULT_DARK_THEME, colourThemeId }: ThemeChoices,
): ColourTheme | undefined {
  const colourTheme = colourThemeOf(colourThemeId);
  const inForce = themeInForce(THEME_SETTINGS[theme], DARK_MODE_THEMES[deviceDarkTheme], colourScheme.matches);
  writeTheme(root, inForce, colourTheme?.id);
  return colourTheme;
}

function themeInForce(theme: Theme | "system", darkTheme: Theme, isDeviceDark: boolean): Theme {
  if (theme !== "system") return theme;
  return isDeviceDark ? darkTheme : "light";
}

function writeTheme(root: HTMLElement, theme: Theme, colourThemeId: string | undefined): void {
  root.dataset.theme = theme;
  if (colourThemeId === undefined) delete root.dataset.colourTheme;
  else root.dataset.colourTheme = colourThemeId;
}

/**
 * Keeps the root in the theme that was chosen last, or else in the system's light or dark, until the reader's look is
 * known. Gives what stops it.
 */
export function followSystemTheme(root: HTMLElement, colourScheme: MediaQueryList, last?: ThemeChoices): () => void {
  const write = (): void => {
    if (last) writeRootTheme(root, colourScheme, last);
    else root.dataset.theme = colourScheme.matches ? "ash" : "light";
  };
  write();
  colourScheme.addEventListener("change", write);
  return () => colourScheme.removeEventListener("change", write);
}
