import { Logger } from "../shared/log.ts";
import { isDiskFull } from "../shared/node/disk-space.ts";
import { launchEngine } from "./engine/launch-engine.ts";
import type { DesktopShell, WindowOptions } from "./interface.ts";
import type { PageFiles } from "./pages/page-files.ts";
import { type PlayerFrames, pageAddress } from "./pages/page-server.ts";
import type { PortRelay } from "./ports/port-relay.ts";

const log = new Logger("desktop-shell/start-shell");

export interface ShellOptions {
  /** The installed browser that draws the windows, as `findEngine` gives it. */
  readonly program: string;
  /** The folder for the engine's own profile. */
  readonly profile: string;
  readonly crashFolder: string;
  /** The folder of the shell's page scripts and its window extension. */
  readonly scriptFolder: string;
  /** The app's first window: it opens with the engine, before anybody asks for it. None where that one isn't to show. */
  readonly firstWindow: Pick<WindowOptions, "entry" | "size"> | undefined;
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

/** How long an engine may take to answer at all. */
const ANSWER_MS = 20_000;

/**
 * Starts the engine and everything around it. Fails only when the engine doesn't come up; what else the desktop lacks
 * is logged and missing.
 */
export async function startDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  const { firstWindow } = options;
  const switches = firstWindow
    ? [`--app=${pageAddress(firstWindow.entry)}`, `--window-size=${firstWindow.size.width},${firstWindow.size.height}`]
    : ["--no-startup-window"];
  const launch = launchEngine({ ...options, reachableHosts: options.playerHosts, switches });
  // All that only windows and the desktop's services need loads while the engine comes up.
  const [engine, { openDisplay, Shell }] = await Promise.all([launch, import("./shell.ts")]);
  const display = await openDisplay();
  const timer = setTimeout(() => {
    log.error("the engine gives no answer; an administrator may have forbidden its remote debugging");
    engine.kill();
  }, ANSWER_MS);
  const shell = new Shell(engine, options, display);
  try {
    await shell.prepare();
    return shell;
  } catch (error) {
    // An engine that ended by itself has said why, which stands in the log.
    if ((await shell.endEngine()) === 0) throw error;
    const hasDisplay = process.platform !== "linux" || display !== undefined || process.env.WAYLAND_DISPLAY;
    const reason = isDiskFull(options.profile) ? ": the disk is full" : hasDisplay ? "" : ": there is no display";
    throw new Error(`the browser that draws the windows ended at once${reason}`);
  } finally {
    clearTimeout(timer);
  }
}
