import { mkdir, readFile, rename, rm, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { quotedForExec } from "../../shared/node/desktop-entry.ts";

/** The folder for what the reader's desktop finds of applications, "~/.local/share" for most. */
export interface DesktopFolders {
  readonly data: string;
}

/** The sizes in pixels in which desktops look for an icon. */
export const ICON_SIZES = [16, 24, 32, 48, 64, 128, 256, 512] as const;

const ICON = "talvero.png";
const entryFile = ({ data }: DesktopFolders): string => join(data, "applications/Talvero.desktop");
const iconTheme = ({ data }: DesktopFolders): string => join(data, "icons/hicolor");
const iconFile = (folders: DesktopFolders, size: number): string =>
  join(iconTheme(folders), `${size}x${size}/apps`, ICON);

/** Writes a file that is whole or what it was before, also when the power goes. */
async function writeWhole(file: string, content: string | Uint8Array, mode = 0o644): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(`${file}.new`, content, { mode, flush: true });
  await rename(`${file}.new`, file);
}

/** Puts a version's launcher in its place, and the app in the desktop's menu with its icons. */
export async function showOnDesktop(version: string, launcher: string, folders: DesktopFolders): Promise<void> {
  // A shell that still reads the old launcher goes on reading that.
  await writeWhole(launcher, await readFile(join(version, "resources/launcher.sh")), 0o755);
  for (const size of ICON_SIZES)
    await writeWhole(iconFile(folders, size), await readFile(join(version, `resources/talvero-${size}.png`)));
  // Desktops that remember a theme's icons look for others only when its folder is newer.
  await utimes(iconTheme(folders), new Date(), new Date());
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    "Name=Talvero",
    "GenericName=Chat",
    "Comment=Talk with people on Matrix",
    `Exec=${quotedForExec(launcher)}`,
    "Icon=talvero",
    "Terminal=false",
    "Categories=Network;InstantMessaging;Chat;",
    "StartupWMClass=Talvero",
    "",
  ];
  await writeWhole(entryFile(folders), lines.join("\n"));
}

export async function takeOffDesktop(folders: DesktopFolders): Promise<void> {
  for (const file of [entryFile(folders), ...ICON_SIZES.map((size) => iconFile(folders, size))])
    await rm(file, { force: true });
}
