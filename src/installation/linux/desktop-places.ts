import { chmod, copyFile, mkdir, rename, rm, writeFile } from "node:fs/promises";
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
const iconFile = ({ data }: DesktopFolders, size: number): string =>
  join(data, `icons/hicolor/${size}x${size}/apps`, ICON);

/** Puts a version's launcher in its place, and the app in the desktop's menu with its icons. */
export async function showOnDesktop(version: string, launcher: string, folders: DesktopFolders): Promise<void> {
  // A shell that still reads the old launcher goes on reading that.
  await copyFile(join(version, "resources/launcher.sh"), `${launcher}.new`);
  await chmod(`${launcher}.new`, 0o755);
  await rename(`${launcher}.new`, launcher);
  for (const size of ICON_SIZES) {
    const file = iconFile(folders, size);
    await mkdir(dirname(file), { recursive: true });
    await copyFile(join(version, `resources/talvero-${size}.png`), file);
  }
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
  const entry = entryFile(folders);
  await mkdir(dirname(entry), { recursive: true });
  await writeFile(entry, lines.join("\n"));
}

export async function takeOffDesktop(folders: DesktopFolders): Promise<void> {
  for (const file of [entryFile(folders), ...ICON_SIZES.map((size) => iconFile(folders, size))])
    await rm(file, { force: true });
}
