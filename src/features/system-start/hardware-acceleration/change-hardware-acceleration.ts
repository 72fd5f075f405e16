/*
 * Stores the choice for hardware acceleration, then arranges a new start and quits, in that order,
 * because the arranged start waits for this process to end.
 */
import type { StartSettingOutcome } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import type { StartSettingsStore } from "../start-settings/start-settings-store.ts";
import { arrangeRestart, type RestartParts } from "./restart-talvero.ts";

const logger = new Logger("features/system-start/hardware-acceleration/change-hardware-acceleration");

interface HardwareAccelerationParts extends RestartParts {
  readonly settings: StartSettingsStore;
  readonly quit: () => Promise<void>;
}

/** Keeps the choice and starts the app again, since only a start can follow it. */
export async function changeHardwareAcceleration(
  parts: HardwareAccelerationParts,
  on: boolean,
): Promise<StartSettingOutcome> {
  const outcome = await parts.settings.set("hardwareAcceleration", on);
  if (outcome === "HeldForRun") return outcome;
  logger.info("hardware acceleration changes, Talvero restarts", { on });
  // If no restart can be arranged, the app keeps running with the choice already stored. The quit
  // isn't awaited, so the caller gets its outcome without waiting for it.
  if (await arrangeRestart(parts)) void parts.quit();
  return outcome;
}
