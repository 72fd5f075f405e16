import type { WindowOptions } from "./interface.ts";
import type { PageFiles } from "./pages/page-files.ts";
import type { PlayerFrames } from "./pages/page-server.ts";
import type { PortRelay } from "./ports/port-relay.ts";

/** What the desktop shell is started with. */
export interface ShellOptions {
  /** The installed browser that draws the windows, as `findEngine` gives it. */
  readonly program: string;
  /** The folder for the engine's own profile. */
  readonly profile: string;
  readonly crashFolder: string;
  /** The folder of the shell's page scripts and its window extension. */
  readonly scriptFolder: string;
  /** The app's first window; none where that one isn't to show. */
  readonly firstWindow: Pick<WindowOptions, "entry" | "size" | "shape"> | undefined;
  readonly files: PageFiles;
  /** Joins the pages to the child processes, which may have started before the shell. */
  readonly relay: PortRelay;
  readonly players: PlayerFrames;
  /** The hosts that the players' frames load from. */
  readonly playerHosts: readonly string[];
  readonly hardwareAcceleration: boolean;
  readonly spelling: boolean;
  /** Opens the engine's debugging port for a test that drives the app. */
  readonly testPort: boolean;
}

/**
 * Whether the first window opens with the engine, before anybody asks for it. A card doesn't: the engine would end with one
 * that the reader closes before the window behind it has opened, and the switch that prevents that puts the browser's own
 * icon into the tray.
 */
export function opensWithEngine(window: ShellOptions["firstWindow"]): window is NonNullable<typeof window> {
  return window !== undefined && window.shape === undefined;
}
