import type { LookSettings, MessageDisplay } from "../../../shared/core-port/settings.ts";

/** The part of a look that a theme file carries; a file may hold less. */
export interface ThemeFileValues {
  readonly accent?: string | undefined;
  readonly chatTextSize?: number | undefined;
  readonly roundness?: number | undefined;
  readonly messageDisplay?: MessageDisplay | undefined;
}

export const themeFileValuesOf = ({
  accent,
  fontSize,
  roundness,
  messageDisplay,
}: LookSettings): Required<ThemeFileValues> => ({ accent, chatTextSize: fontSize, roundness, messageDisplay });

/** The look with what a theme file holds in place of its own. */
export function lookWith(look: LookSettings, values: ThemeFileValues): LookSettings {
  return {
    ...look,
    accent: values.accent ?? look.accent,
    fontSize: values.chatTextSize ?? look.fontSize,
    roundness: values.roundness ?? look.roundness,
    messageDisplay: values.messageDisplay ?? look.messageDisplay,
  };
}
