import type { AppWindow, DesktopShell } from "../../desktop-shell/interface.ts";
import type { StartupView } from "../../features/updates/startup-window.ts";
import { STARTUP_CHANNELS } from "../../shared/bridge/channels.ts";
import { STARTUP_BRIDGE } from "../../shared/bridge/page-bridge.ts";
import type { StartupLook, StartupStage } from "../../shared/bridge/payloads.ts";

/** The start-up card's own size and the room around it. */
const CARD_SIZE = 300;
const CARD_PADDING = 16;
const STARTUP_WINDOW_SIZE = CARD_SIZE + 2 * CARD_PADDING;
/** The radius of the dialogues' cards. */
const CARD_RADIUS = 12;

/** Opens the start-up window, which shows itself once its page has the reader's look and the stage. */
export function openStartupWindow(
  shell: DesktopShell,
  look: StartupLook,
  closed: () => void,
): StartupView & { readonly window: AppWindow } {
  let stage: StartupStage = { kind: "Starting" };
  const window = shell.openWindow({
    title: "Talvero",
    size: { width: STARTUP_WINDOW_SIZE, height: STARTUP_WINDOW_SIZE },
    resizable: false,
    shown: false,
    shape: { inset: CARD_PADDING, radius: CARD_RADIUS },
    entry: "startup",
    page: { bridge: STARTUP_BRIDGE, caughtKeys: [], portMessage: "" },
  });
  const tellStage = (): void => window.page.tell(STARTUP_CHANNELS.stage, stage);
  window.page.onLoaded(() => {
    window.page.tell(STARTUP_CHANNELS.look, look);
    tellStage();
    window.show();
  });
  window.onClosed(closed);
  return {
    window,
    show: (next) => {
      stage = next;
      tellStage();
    },
    close: () => window.close(),
  };
}
