/*
 * Shows the switch that ties the theme to the device. It is on exactly when the theme setting is
 * System, and disabled until that setting is known.
 */
import type { Core } from "../../../../common/core/core.ts";
import { useSetting } from "../../../../common/core/settings/use-setting.ts";
import { useStore } from "../../../../common/core/use-store.ts";
import { THEME_WORDS } from "../../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { rowAnchor } from "../../pane/anchors.ts";
import { SwitchRow } from "../../rows/switch-row.tsx";
import { useKept } from "../../rows/use-kept.ts";
import { useDeviceDark } from "./use-device-dark.ts";

const { deviceTheme } = APPEARANCE_SECTION_WORDS.rows;

/** Whether the theme follows the device. Turned off, the window keeps the look that it has. */
export function DeviceThemeRow({ core }: { readonly core: Pick<Core, "setting" | "setTheme"> }) {
  const theme = useStore(core.setting("theme"));
  const darkTheme = useSetting(core, "deviceDarkTheme");
  const isDark = useDeviceDark();
  const keep = useKept();
  // The theme that fits the device now, stored when the switch is turned off. If the reader's dark
  // theme is Onyx and the device is dark, the setting goes from System to Onyx; on a light device
  // it goes to Light.
  const shown = isDark ? darkTheme : "Light";
  return (
    <SwitchRow
      plain
      title={deviceTheme.label}
      sentence="Match your device's light or dark mode."
      checked={theme === "System"}
      disabled={theme === undefined}
      onToggle={(follows) => keep(core.setTheme(follows ? "System" : shown), THEME_WORDS)}
      dataAttributes={rowAnchor(deviceTheme)}
    />
  );
}
