import type { AppWindow } from "../../../desktop-shell/interface.ts";
import type { DesktopPlatform, StartSettings, WindowNeed } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import { AUTOSTART_ARGUMENT } from "../autostart-argument.ts";
import { bringToFront } from "../window-front.ts";

const logger = new Logger("features/system-start/start-minimised/hidden-start");

/** Whether this start at login stays in the tray. */
export const startsHidden = (
  platform: DesktopPlatform,
  packed: boolean,
  args: readonly string[],
  settings: StartSettings,
): boolean => platform === "Linux" && packed && args.includes(AUTOSTART_ARGUMENT) && settings.startMinimised;

/** Holds back the window of a hidden start until something shows it, or the page needs it. */
export class HiddenStart {
  #held: AppWindow | undefined;

  constructor(window: AppWindow, hidden: boolean) {
    if (!hidden) return;
    this.#held = window;
    logger.info("the start at login opens no window and runs in the tray");
    const stop = window.onShown(() => {
      stop();
      this.#held = undefined;
    });
  }

  /** The desktop shows no tray, so nothing else could bring the held window back. */
  trayMissing(): void {
    const window = this.#held;
    if (window === undefined || window.destroyed) return;
    logger.info("the desktop has no tray, so the window that a start minimised held back is shown");
    bringToFront(window);
  }

  /** The page can't go on without the reader: the first need shows the held window, later ones change nothing. */
  windowNeeded(need: WindowNeed): void {
    const window = this.#held;
    this.#held = undefined;
    if (window === undefined || window.destroyed) return;
    logger.info("the page needs the window a start minimised held back", { need });
    bringToFront(window);
  }
}
