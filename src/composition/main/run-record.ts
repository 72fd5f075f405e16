import { homedir } from "node:os";
import { join } from "node:path";
import type { UpdateSettings } from "../../installation/interface.ts";
import { homeOf } from "../../installation/linux/home.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";

/** What a run is told of itself: everything else of the start follows from it. */
export interface RunRecord {
  readonly platform: DesktopPlatform;
  /** A packed copy is an installed one; a clone of the source is not. */
  readonly packed: boolean;
  readonly version: string;
  /** Where newer versions come from; none for a copy that doesn't update itself. */
  readonly updates: UpdateSettings | undefined;
  /** The folder of the built app, which holds "main", "bridge", "renderer" and "matrix-core". */
  readonly appFolder: string;
  /** The folder of the icon pictures, which only a packed copy has. */
  readonly resourcesFolder: string | undefined;
  /** The running packaged image on Linux. */
  readonly appImage: string | undefined;
  /** The program that runs, with the script that it was started with. */
  readonly program: readonly string[];
  readonly args: readonly string[];
  readonly environment: NodeJS.ProcessEnv;
}

/** A run that a test drives; it keeps everything in the test's folder. */
export interface TestMode {
  readonly userData: string;
}

/** The test mode that the environment asks for; none outside a test. */
export function testModeOf({ TALVERO_E2E, TALVERO_E2E_USER_DATA }: NodeJS.ProcessEnv): TestMode | undefined {
  if (TALVERO_E2E !== "1") return undefined;
  if (!TALVERO_E2E_USER_DATA) throw new Error("the test mode TALVERO_E2E=1 needs TALVERO_E2E_USER_DATA");
  return { userData: TALVERO_E2E_USER_DATA };
}

const RUN_NAMES = { packed: "Talvero", source: "Talvero-dev" } as const;

interface RunPlace {
  readonly userData: string;
  /** The name under which the core keeps its secrets in the system's secret service. */
  readonly secretService: string;
}

/** Where a run keeps its data. A packed copy and a run from source never share it. */
export function runPlaceOf({ packed, platform, environment }: RunRecord, testMode: TestMode | undefined): RunPlace {
  const name = RUN_NAMES[packed ? "packed" : "source"];
  const userData = testMode?.userData ?? join(applicationDataFolder(platform, environment), name);
  return { userData, secretService: name };
}

/** Whether the run is an installed copy's that has a feed of newer versions. */
export const updatesItself = ({ platform, updates, appImage, appFolder }: RunRecord): boolean =>
  platform === "Linux" && updates !== undefined && appImage !== undefined && homeOf(appFolder) !== undefined;

/** The system's folder for the data of applications. */
function applicationDataFolder(platform: DesktopPlatform, environment: NodeJS.ProcessEnv): string {
  if (platform === "macOS") return join(homedir(), "Library", "Application Support");
  if (platform === "Windows") return environment.APPDATA || join(homedir(), "AppData", "Roaming");
  return environment.XDG_CONFIG_HOME || join(homedir(), ".config");
}

/** The folder of what the desktop starts once its reader has logged in. */
export const autostartFolder = (platform: DesktopPlatform, environment: NodeJS.ProcessEnv): string =>
  platform === "macOS"
    ? join(homedir(), "Library", "LaunchAgents")
    : join(applicationDataFolder(platform, environment), "autostart");
