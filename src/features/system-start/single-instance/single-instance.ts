import type { AppWindow } from "../../../desktop-shell/interface.ts";
import { Logger } from "../../../shared/log.ts";
import { bringToFront } from "../window-front.ts";

const logger = new Logger("features/system-start/single-instance/single-instance");

/** Claims a folder for this process, or hands something over to the one that holds it. */
type FolderClaim = (
  folder: string,
  handedOver: unknown,
  onLaterStart: (handedOver: unknown) => void,
) => Promise<boolean>;

/**
 * Claims the data folder for this start; answers whether it holds it. Each later start on the folder brings the window
 * that stands for the app to the front.
 */
export function claimDataFolder(
  claim: FolderClaim,
  dataFolder: string,
  window: () => AppWindow | undefined,
): Promise<boolean> {
  return claim(dataFolder, { dataFolder }, (data) => {
    const front = window();
    const open = front !== undefined && !front.destroyed;
    logger.info("a second start on this data folder hands over", { data, open });
    if (open) bringToFront(front);
  });
}
