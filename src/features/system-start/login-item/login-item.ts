import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { type EntryFiles, linuxLoginItem } from "./linux-login-item.ts";
import { macosLoginItem } from "./macos-login-item.ts";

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
  /** The running program, with the script that it was started with. */
  readonly program: readonly string[];
  /** The folder of what the desktop starts at login. */
  readonly autostartFolder: string;
  readonly files: EntryFiles;
}

/** The login item of this run; none where the system can't start this copy by itself. */
export function createLoginItem(environment: LoginItemEnvironment): LoginItem | undefined {
  const { platform, packed, appImage, program, autostartFolder, files } = environment;
  if (!packed) return undefined;
  if (platform === "Linux" && appImage) return linuxLoginItem(autostartFolder, appImage, files);
  if (platform === "macOS") return macosLoginItem(autostartFolder, program, files);
  return undefined;
}
