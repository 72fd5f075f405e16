import { join } from "node:path";
import type { AppWindow, Picture } from "../../desktop-shell/interface.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import type { AppIconChoice } from "../../shared/core-port/settings.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/main/window-icons");

/** The squares of pixels that packing makes of the icons. */
export const WINDOW_ICON_FILES: Readonly<Record<AppIconChoice, string>> = {
  Flat: "talvero-256.pixels",
  Default: "talvero-icon-default.pixels",
  Dark: "talvero-icon-dark.pixels",
};
export const WINDOW_ICON_SIZE = 256;
export const TRAY_ICON_FILE = "talvero-32.pixels";
export const TRAY_ICON_SIZE = 32;

/** Reads a picture file of the given width and height; none when it holds no picture. */
export type PictureLoader = (file: string, size: number) => Promise<Picture | undefined>;

/** The folder of the icons, on the runs that bring some of their own. */
export function iconFolderOf(
  platform: DesktopPlatform,
  packed: boolean,
  resources: string | undefined,
): string | undefined {
  return platform === "Linux" && packed ? resources : undefined;
}

export interface WindowIcons {
  choose(choice: AppIconChoice): void;
  /** Gives the window the chosen icon. */
  apply(window: AppWindow): void;
}

/** Puts the reader's choice of app icon on every open window; without a resources folder it does nothing. */
export function windowIconsOf(
  resources: string | undefined,
  load: PictureLoader,
  windows: () => readonly AppWindow[],
): WindowIcons {
  if (resources === undefined) return { choose: () => undefined, apply: () => undefined };
  const pictures = new Map<AppIconChoice, Promise<Picture | undefined>>();
  let current: AppIconChoice = "Flat";

  const read = async (choice: AppIconChoice): Promise<Picture | undefined> => {
    const file = join(resources, WINDOW_ICON_FILES[choice]);
    const picture = await load(file, WINDOW_ICON_SIZE).catch(() => undefined);
    if (picture !== undefined) return picture;
    pictures.delete(choice);
    logger.warn("the window icon could not be read", { choice, file });
    return undefined;
  };
  const apply = async (window: AppWindow): Promise<void> => {
    const choice = current;
    const picture = pictures.get(choice) ?? read(choice);
    pictures.set(choice, picture);
    const icon = await picture;
    if (icon !== undefined && choice === current && !window.destroyed) window.setIcon(icon);
  };
  return {
    choose(choice) {
      if (choice === current) return;
      current = choice;
      for (const window of windows()) void apply(window);
    },
    apply: (window) => void apply(window),
  };
}
