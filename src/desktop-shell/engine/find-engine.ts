import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

/** Browsers of the Chromium family by their command names, the most likely to be ours alone first. */
const COMMANDS = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge-stable"];

/** Debian's command is a script that adds the machine's own switches; the program behind it takes only ours. */
const PROGRAM_BEHIND = new Map([["/usr/bin/chromium", "/usr/lib/chromium/chromium"]]);

/** Ubuntu's commands are scripts that start the snap, or ask for it where it isn't installed. */
const SNAP = "/snap/bin/chromium";
const LONGEST_SCRIPT = 10_000;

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

/** Why an installed engine can't serve the app: its owner's policy. */
export const KEPT_FROM_PROGRAMS = "this computer's administrator doesn't let other programs use it";

/** No engine is installed: Talvero has nothing to draw its windows with. */
class MissingEngineError extends Error {
  override readonly name = "MissingEngineError";

  constructor(chosen: string | undefined) {
    super(
      chosen === undefined
        ? "Talvero draws its windows with an installed browser and found none: please install Google Chrome or Chromium (on Debian, the package chromium)."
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

/** What a browser's command runs in the end; none where it would only ask for a snap. */
function programOf(command: string): string | undefined {
  // "/bin" may be another name of "/usr/bin".
  const path = realpathSync(command);
  const behind = PROGRAM_BEHIND.get(path);
  if (behind !== undefined && isProgram(behind)) return behind;
  if (statSync(path).size > LONGEST_SCRIPT || !readFileSync(path, "utf8").includes(SNAP)) return command;
  return isProgram(SNAP) ? SNAP : undefined;
}

/**
 * The folder that a browser which is a snap can write to; none for any other browser. A snap reaches no hidden folder in
 * the reader's home, and has a temporary folder of its own.
 */
export function snapFolderOf(program: string): string | undefined {
  const [, name] = /\/snap\/bin\/([^/.]+)$/.exec(program) ?? [];
  return name && join(homedir(), "snap", name, "common");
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
  const programs = places.filter(isProgram).flatMap((command) => programOf(command) ?? []);
  // A snap starts slower, and knows less of the desktop.
  const program = programs.find((each) => snapFolderOf(each) === undefined) ?? programs[0];
  if (program === undefined) throw new MissingEngineError(undefined);
  return program;
}
