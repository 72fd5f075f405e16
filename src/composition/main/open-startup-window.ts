/*
 * Opens the startup window and keeps the newest stage and look outside the page, so that a
 * document that loads late or again can be given both. Until draw has delivered a look, show only
 * remembers the stage. The first draw then sends the look with the remembered stage, and from
 * there on each stage goes out at once.
 */
import type { AppWindow, DesktopShell } from "../../desktop-shell/interface.ts";
import type { StartupView } from "../../features/updates/startup-window.ts";
import { STARTUP_CHANNELS } from "../../shared/bridge/channels.ts";
import { STARTUP_BRIDGE } from "../../shared/bridge/page-bridge.ts";
import type { StartupLook, StartupStage } from "../../shared/bridge/payloads.ts";
import type { StartLook } from "../../shared/core-host-messages.ts";
import { STARTUP_WINDOW } from "./first-windows.ts";

interface OpenStartupWindow extends StartupView {
  readonly window: AppWindow;
  /** Draws the card in the reader's look; until then it is empty. */
  draw(look: StartLook): void;
}

export function openStartupWindow(shell: DesktopShell): OpenStartupWindow {
  let stage: StartupStage = { kind: "Starting" };
  let look: StartupLook | undefined;
  const window = shell.openWindow({
    ...STARTUP_WINDOW,
    resizable: false,
    shown: true,
    page: { bridge: STARTUP_BRIDGE, caughtKeys: [], portMessage: "" },
  });
  const tell = (): void => {
    // Without a look the card has to stay empty, so the stage is held back as well.
    if (look === undefined) return;
    window.page.tell(STARTUP_CHANNELS.look, look);
    window.page.tell(STARTUP_CHANNELS.stage, stage);
  };
  window.page.onDocument(tell);
  return {
    window,
    draw: ({ colourTheme, theme, deviceDarkTheme, syncContrast, lookSheet, measuresSheet }) => {
      // Spreading an undefined colourTheme adds nothing, so the look then has no colourThemeId key
      // at all, rather than one set to undefined.
      const choices = { theme, deviceDarkTheme, ...(colourTheme && { colourThemeId: colourTheme.id }) };
      look = { ...choices, syncContrast, lookSheet, measuresSheet };
      tell();
    },
    show: (next) => {
      // Stored before the check, so a stage that comes ahead of the look isn't lost: draw sends it
      // through tell.
      stage = next;
      if (look !== undefined) window.page.tell(STARTUP_CHANNELS.stage, stage);
    },
    close: () => window.close(),
  };
}
