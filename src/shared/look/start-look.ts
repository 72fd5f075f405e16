import type { StartLook } from "../core-host-messages.ts";
import type { LookSheetRequest, SettingFlag, SettingName, SettingValue } from "../core-port/settings.ts";
import { colourThemeOf } from "./colour-themes.ts";
import { lookSheet } from "./look-sheet.ts";

/** What keeps the reader's look: the Matrix core's app. */
interface LookKeeper {
  setting<Name extends SettingName>(name: Name): Promise<SettingValue<Name>>;
  settingFlag(flag: SettingFlag): Promise<boolean>;
}

/** Reads the look that every window paints first. A kept colour theme that the table no longer has counts as none. */
export async function readStartLook(app: LookKeeper): Promise<StartLook> {
  const [theme, deviceDarkTheme, colourThemeId, settings, saturateCustomColours, syncContrast, appIcon] =
    await Promise.all([
      app.setting("theme"),
      app.setting("deviceDarkTheme"),
      app.setting("colourTheme"),
      app.setting("lookSettings"),
      app.settingFlag("SaturateCustomColours"),
      app.settingFlag("SyncContrast"),
      app.setting("appIcon"),
    ]);
  const colourTheme = colourThemeOf(colourThemeId);
  const chosen = colourTheme ? { colourTheme } : {};
  const sheetWith = (colours: LookSheetRequest["colours"]): string =>
    lookSheet({ settings, saturateCustomColours, colours, ...chosen });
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
