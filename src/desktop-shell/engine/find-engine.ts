import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** Browsers of the Chromium family by their command names, the most likely to be ours alone first. */
const COMMANDS = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge-stable"];

/** Debian's command is a script that adds the machine's own switches; the program behind it takes only ours. */
const PROGRAM_BEHIND = new Map([["/usr/bin/chromium", "/usr/lib/chromium/chromium"]]);

const ELSEWHERE: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: [
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  ],
  win32: [
    "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
    "C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe",
    "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  ],
};

/** No engine is installed: Talvero has nothing to draw its windows with. */
class MissingEngineError extends Error {
  override readonly name = "MissingEngineError";

  constructor(chosen: string | undefined) {
    super(
      chosen === undefined
        ? "Talvero draws its windows with an installed browser and found none: please install Chromium (on Debian and Ubuntu, the package chromium)."
        : `The browser that TALVERO_ENGINE names can't be started: ${chosen}`,
    );
  }
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The path of the installed browser that draws the windows; `TALVERO_ENGINE` names another. */
export function findEngine(environment: NodeJS.ProcessEnv): string {
  const chosen = environment.TALVERO_ENGINE;
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new MissingEngineError(chosen);
  }
  const folders = (environment.PATH ?? "").split(delimiter).filter((folder) => folder !== "");
  const places =
    ELSEWHERE[process.platform] ?? COMMANDS.flatMap((command) => folders.map((folder) => join(folder, command)));
  const found = places.find(isProgram);
  if (found === undefined) throw new MissingEngineError(undefined);
  const behind = PROGRAM_BEHIND.get(found);
  return behind !== undefined && isProgram(behind) ? behind : found;
}
