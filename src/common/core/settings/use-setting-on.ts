import type { SettingFlag } from "../../../shared/core-port/settings.ts";
import type { Core } from "../core.ts";
import { useStore } from "../use-store.ts";

/** Whether a switch among the reader's settings is on; until it has been read it counts as on. */
export const useSettingOn = (core: Pick<Core, "settingFlag">, flag: SettingFlag): boolean =>
  useStore(core.settingFlag(flag)) !== false;
