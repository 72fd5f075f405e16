import type { StartLook } from "../core-host-messages.ts";
import type {
  AppIconChoice,
  DarkThemeChoice,
  LookSettings,
  LookSheetRequest,
  SettingFlag,
  ThemeChoice,
} from "../core-port/settings.ts";
import { colourThemeOf } from "./colour-themes.ts";
import { type ColourRules, lookSheet } from "./look-sheet.ts";

/** What keeps the reader's look: the Matrix core's app. */
interface LookKeeper {
  theme(): Promise<ThemeChoice>;
  deviceDarkTheme(): Promise<DarkThemeChoice>;
  colourTheme(): Promise<string | undefined>;
  lookSettings(): Promise<LookSettings>;
  settingFlag(flag: SettingFlag): Promise<boolean>;
  appIcon(): Promise<AppIconChoice>;
}

/** Reads the look that every window paints first. A kept colour theme that the table no longer has counts as none. */
export async function readStartLook(app: LookKeeper, rules: ColourRules): Promise<StartLook> {
  const [theme, deviceDarkTheme, colourThemeId, settings, saturateCustomColours, syncContrast, appIcon] =
    await Promise.all([
      app.theme(),
      app.deviceDarkTheme(),
      app.colourTheme(),
      app.lookSettings(),
      app.settingFlag("SaturateCustomColours"),
      app.settingFlag("SyncContrast"),
      app.appIcon(),
    ]);
  const colourTheme = colourThemeOf(colourThemeId);
  const chosen = colourTheme ? { colourTheme } : {};
  const sheetWith = (colours: LookSheetRequest["colours"]): string =>
    lookSheet({ settings, saturateCustomColours, colours, ...chosen }, rules);
  return {
    theme,
    deviceDarkTheme,
    ...chosen,
    syncContrast,
    lookSheet: sheetWith("Written"),
    measuresSheet: sheetWith("LeftOut"),
    zoom: settings.zoom,
    appIcon,
  };
}
