import { Logger } from "../shared/log.ts";
import { isDiskFull } from "../shared/node/disk-space.ts";
import { launchEngine } from "./engine/launch-engine.ts";
import type { DesktopShell } from "./interface.ts";
import { pageAddress } from "./pages/page-server.ts";
import type { ShellOptions } from "./shell-options.ts";

const log = new Logger("desktop-shell/start-shell");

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
