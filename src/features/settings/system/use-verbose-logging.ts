/*
 * Ties the verbose logging switch to the core's setting. `toggle` starts the write and returns at
 * once; it never touches `on`, which follows the core's store alone, so a refused write leads only
 * to a log line and a toast.
 */
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/settings/system/use-verbose-logging");

const NOT_KEPT = "The verbose logging setting could not be saved for the next start.";

/** Whether the core writes its details into its log; none until that has been read. */
export function useVerboseLogging(core: Pick<Core, "setting" | "setSetting">) {
  const on = useStore(core.setting("verboseLogging"));
  const toast = useToast();
  const toggle = (next: boolean): void => {
    core.setSetting("verboseLogging", next).catch((error: unknown) => {
      logger.warn("the verbose logging setting could not be kept", { error });
      toast({ kind: "Failure", text: NOT_KEPT });
    });
  };
  return { on, toggle };
}
