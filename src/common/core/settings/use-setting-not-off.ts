import type { SettingFlag } from "../../../shared/core-port/settings.ts";
import type { Core } from "../core.ts";
import { useStore } from "../use-store.ts";

/** Whether a switch among the reader's settings is on, for one that starts so: until it has been read it counts as on. */
export const useSettingNotOff = (core: Pick<Core, "settingFlag">, flag: SettingFlag): boolean =>
  useStore(core.settingFlag(flag)) !== false;
