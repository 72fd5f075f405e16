/** The reader's colour theme, by the id of one of `COLOUR_THEMES`. */
export type ColourThemeSetting = { readonly kind: "None" } | { readonly kind: "Chosen"; readonly id: string };

/** The setting as the page holds it, from the id that the core keeps. */
export function colourThemeSettingOf(id: string | undefined): ColourThemeSetting {
  return id === undefined ? { kind: "None" } : { kind: "Chosen", id };
}

export function colourThemeIdOf(setting: ColourThemeSetting): string | undefined {
  return setting.kind === "Chosen" ? setting.id : undefined;
}
