export interface CloseState {
  /** The quit has done its work: windows may close. */
  readonly mayQuit: boolean;
  readonly quitting: boolean;
  /** This run has a tray, from which a hidden window comes back. */
  readonly tray: boolean;
  readonly minimiseToTray: boolean;
}

/** What a close of the main window means. */
export function closeKindOf({ mayQuit, quitting, tray, minimiseToTray }: CloseState): "Close" | "Hide" | "Quit" {
  if (mayQuit) return "Close";
  return !quitting && tray && minimiseToTray ? "Hide" : "Quit";
}
