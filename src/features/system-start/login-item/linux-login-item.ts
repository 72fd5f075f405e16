import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { Logger } from "../../../shared/log.ts";
import { quotedForExec } from "../../../shared/node/desktop-entry.ts";
import { isMissing } from "../../../shared/node/is-missing.ts";
import { AUTOSTART_ARGUMENT } from "../autostart-argument.ts";

const logger = new Logger("features/system-start/login-item/linux-login-item");

const AUTOSTART_FILE = "Talvero.desktop";
const GROUP = "[Desktop Entry]";

export interface EntryFiles {
  read(file: string): Promise<string>;
  makeFolder(folder: string): Promise<unknown>;
  write(file: string, text: string): Promise<void>;
  /** Removing a missing file is no failure. */
  remove(file: string): Promise<void>;
}

export const LOGIN_ITEM_FILES_ON_DISK: EntryFiles = {
  read: (file) => readFile(file, "utf8"),
  makeFolder: (folder) => mkdir(folder, { recursive: true }),
  write: (file, text) => writeFile(file, text, "utf8"),
  remove: (file) => rm(file, { force: true }),
};

/** The value of an entry's "Exec" key that starts the image at login. */
export const execValue = (image: string): string => `${quotedForExec(image)} ${AUTOSTART_ARGUMENT}`;

function entryText(image: string): string {
  const lines = [GROUP, "Type=Application", "Name=Talvero", `Exec=${execValue(image)}`, "Terminal=false"];
  return [...lines, "X-GNOME-Autostart-enabled=true", ""].join("\n");
}

/** The keys of a desktop entry's own group as they stand in the text; of a repeated key the first counts. */
function desktopEntryKeys(text: string): ReadonlyMap<string, string> {
  const keys = new Map<string, string>();
  let isInGroup = false;
  for (const line of text.split("\n").map((raw) => raw.trim())) {
    if (line.startsWith("[")) isInGroup = line === GROUP;
    const equals = line.indexOf("=");
    if (!isInGroup || line.startsWith("#") || line.startsWith("[") || equals < 1) continue;
    const key = line.slice(0, equals).trim();
    if (!keys.has(key)) keys.set(key, line.slice(equals + 1).trim());
  }
  return keys;
}

/** The start at login by an entry in the desktop's autostart folder. An entry for another image counts as off. */
export function linuxLoginItem(folder: string, image: string, files: EntryFiles) {
  const entry = `${folder}/${AUTOSTART_FILE}`;
  return {
    async isOn(): Promise<boolean> {
      try {
        const keys = desktopEntryKeys(await files.read(entry));
        const isEnabled = keys.get("Hidden") !== "true" && keys.get("X-GNOME-Autostart-enabled") !== "false";
        return isEnabled && keys.get("Exec") === execValue(image);
      } catch (error) {
        if (!isMissing(error)) logger.warn("the autostart entry could not be read", { entry, error });
        return false;
      }
    },
    async set(on: boolean): Promise<"Changed" | "Refused"> {
      try {
        if (on) {
          await files.makeFolder(folder);
          await files.write(entry, entryText(image));
        } else await files.remove(entry);
        return "Changed";
      } catch (error) {
        logger.warn("the autostart entry could not be changed", { entry, on, error });
        return "Refused";
      }
    },
  };
}
