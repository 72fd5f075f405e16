import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** The folder of the versions, below the home. */
export const VERSIONS = "versions";

/** The stable path by which every version is started. */
export const LAUNCHER = "Talvero";

/** The home of the copy that runs from a folder; none when that is no installed version's. */
export function homeOf(appFolder: string): string | undefined {
  const versions = dirname(appFolder);
  const home = dirname(versions);
  return basename(versions) === VERSIONS && existsSync(join(home, LAUNCHER)) ? home : undefined;
}
