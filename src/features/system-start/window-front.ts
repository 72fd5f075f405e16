import type { AppWindow } from "../../desktop-shell/interface.ts";
import { type CloseState, closeKindOf } from "./close-rule.ts";

/** Brings the window before the reader, from wherever it is. */
export function bringToFront(window: AppWindow): void {
  if (window.minimised) window.restore();
  window.show();
  window.focus();
}

/** Has every close of the window follow the close rule. */
export function followWindowClose(window: AppWindow, state: () => CloseState, quit: () => Promise<void>): void {
  window.holdClose(() => {
    const kind = closeKindOf(state());
    if (kind === "Hide") window.hide();
    if (kind === "Quit") void quit();
    return kind !== "Close";
  });
}
