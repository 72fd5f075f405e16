import type { AppWindow, Stop, TrayEntry, TrayIcon } from "../../../desktop-shell/interface.ts";
import type { DesktopPlatform, UpdateState } from "../../../shared/bridge/payloads.ts";
import { bringToFront } from "../window-front.ts";

const TRAY_TOOLTIP = "Talvero";

/** Whether this kind of run has a tray at all; the desktop may still offer none. */
export const hasTray = (platform: DesktopPlatform, packed: boolean): boolean => platform === "Linux" && packed;

interface TrayUpdates {
  state(): UpdateState;
  onChange(listener: (state: UpdateState) => void): Stop;
}

interface TrayActions {
  restartToUpdate(): void;
  quit(): void;
}

/** Talvero in the desktop's tray: it brings the window back, restarts to a waiting update and quits. */
export class SystemTray {
  readonly #window: () => AppWindow | undefined;
  readonly #actions: TrayActions;
  #icon: TrayIcon | undefined;
  #stopFollowing: Stop | undefined;
  #isUpdateWaiting: boolean;

  constructor(icon: TrayIcon, window: () => AppWindow | undefined, updates: TrayUpdates, actions: TrayActions) {
    this.#icon = icon;
    this.#window = window;
    this.#actions = actions;
    this.#isUpdateWaiting = updates.state().waitingVersion !== undefined;
    icon.setTooltip(TRAY_TOOLTIP);
    icon.setMenu(this.#entries());
    icon.onClick(() => this.#show());
    this.#stopFollowing = updates.onChange((state) => {
      const isWaiting = state.waitingVersion !== undefined;
      if (isWaiting === this.#isUpdateWaiting) return;
      this.#isUpdateWaiting = isWaiting;
      this.#icon?.setMenu(this.#entries());
    });
  }

  /** Whether a hidden window could be brought back by the tray now. */
  get isShown(): boolean {
    return this.#icon?.shown ?? false;
  }

  close(): void {
    this.#stopFollowing?.();
    this.#icon?.remove();
    this.#stopFollowing = undefined;
    this.#icon = undefined;
  }

  #entries(): readonly TrayEntry[] {
    const restart = { label: "Restart to update", choose: () => this.#actions.restartToUpdate() };
    return [
      { label: "Open Talvero", choose: () => this.#show() },
      ...(this.#isUpdateWaiting ? [restart] : []),
      { label: "Quit Talvero", choose: () => this.#actions.quit() },
    ];
  }

  #show(): void {
    const window = this.#window();
    if (window !== undefined && !window.destroyed) bringToFront(window);
  }
}
