import {
  type ChoiceName,
  SETTING_CHOICES,
  SETTING_FLAGS,
  type SettingFlag,
  type SettingValue,
} from "../../../shared/core-port/settings.ts";
import type { Core } from "../core.ts";
import { useStore } from "../use-store.ts";

/** A setting's value. Until the core has told it, that is the one that the setting begins with. */
export const useSetting = <Name extends ChoiceName>(core: Pick<Core, "setting">, name: Name): SettingValue<Name> =>
  useStore(core.setting(name)) ?? (SETTING_CHOICES[name][0] as SettingValue<Name>);

/** Whether a switch is on. Until the core has told it, that is as the switch begins. */
export const useSettingFlag = (core: Pick<Core, "settingFlag">, flag: SettingFlag): boolean =>
  useStore(core.settingFlag(flag)) ?? SETTING_FLAGS[flag];
