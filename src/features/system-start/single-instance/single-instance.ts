import type { AppWindow } from "../../../desktop-shell/interface.ts";
import { Logger } from "../../../shared/log.ts";
import { bringToFront } from "../window-front.ts";

const logger = new Logger("features/system-start/single-instance/single-instance");

/** Claims a folder for this process, or hands something over to the one that holds it and answers nothing. */
type FolderClaim<Hold> = (
  folder: string,
  handedOver: unknown,
  onLaterStart: (handedOver: unknown) => void,
) => Promise<Hold | undefined>;

/**
 * Claims the data folder for this start; answers nothing when another one holds it. Each later start on the folder brings
 * the window that stands for the app to the front.
 */
export function claimDataFolder<Hold>(
  claim: FolderClaim<Hold>,
  dataFolder: string,
  window: () => AppWindow | undefined,
): Promise<Hold | undefined> {
  return claim(dataFolder, { dataFolder }, (data) => {
    const front = window();
    const open = front !== undefined && !front.destroyed;
    logger.info("a second start on this data folder hands over", { data, open });
    if (open) bringToFront(front);
  });
}
