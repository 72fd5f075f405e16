import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import { type EntryFiles, linuxLoginItem } from "./linux-login-item.ts";

const logger = new Logger("features/system-start/login-item/login-item");

/** The system's start of Talvero at login. Neither operation fails. */
export interface LoginItem {
  isOn(): Promise<boolean>;
  set(on: boolean): Promise<"Changed" | "Refused">;
}

interface LoginItemEnvironment {
  readonly platform: DesktopPlatform;
  readonly packed: boolean;
  /** The running packaged image on Linux. */
  readonly appImage: string | undefined;
  /** The folder of the desktop's autostart entries. */
  readonly autostartFolder: string;
  readonly files: EntryFiles;
}

/** The login item of this run; none where the system can't start this copy by itself. */
export function createLoginItem(environment: LoginItemEnvironment): LoginItem | undefined {
  const { platform, packed, appImage, autostartFolder, files } = environment;
  if (!packed) return undefined;
  if (platform === "Linux" && appImage) return linuxLoginItem(autostartFolder, appImage, files);
  if (platform === "macOS") logger.info("starting at login can't be set on macOS yet");
  return undefined;
}
