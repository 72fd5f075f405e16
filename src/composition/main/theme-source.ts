import type { ThemeSource } from "../../desktop-shell/interface.ts";
import type { ColourTheme, ThemeChoice } from "../../shared/core-port/settings.ts";

/** What "System" means for the shell during a test. */
export const TEST_MODE_THEME: ThemeSource = "light";

/** The shell's light or dark for a theme choice; a colour theme decides by the theme that it paints over. */
function themeSourceOf(choice: ThemeChoice, colourTheme: ColourTheme | undefined, system: ThemeSource): ThemeSource {
  if (colourTheme !== undefined) return colourTheme.baseTheme === "light" ? "light" : "dark";
  if (choice === "System") return system;
  return choice === "Light" ? "light" : "dark";
}

/** Sets the shell's theme source whenever the choice or the colour theme differs from the last. */
export function themeSourceSetter(
  set: (source: ThemeSource) => void,
  system: ThemeSource,
): (choice: ThemeChoice, colourTheme?: ColourTheme) => void {
  let last: string | undefined;
  return (choice, colourTheme) => {
    const key = `${choice}/${colourTheme?.id ?? ""}`;
    if (key === last) return;
    last = key;
    set(themeSourceOf(choice, colourTheme, system));
  };
}
