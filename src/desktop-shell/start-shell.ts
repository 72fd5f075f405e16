import { launchEngine } from "./engine/launch-engine.ts";
import type { DesktopShell } from "./interface.ts";
import { pageAddress } from "./pages/page-address.ts";
import { opensWithEngine, type ShellOptions } from "./shell-options.ts";

/**
 * Starts the engine and everything around it. The shell is there long before the engine answers, so that nothing of ours
 * is still to be done by then. What else the desktop lacks is logged and missing.
 */
export async function startDesktopShell(options: ShellOptions): Promise<DesktopShell> {
  const { firstWindow } = options;
  const switches = opensWithEngine(firstWindow)
    ? [`--app=${pageAddress(firstWindow.entry)}`, `--window-size=${firstWindow.size.width},${firstWindow.size.height}`]
    : ["--no-startup-window"];
  const engine = await launchEngine({ ...options, reachableHosts: options.playerHosts, switches });
  // All that only windows and the desktop's services need loads while the engine comes up.
  const { openDisplay, Shell } = await import("./shell.ts");
  return new Shell(engine, options, await openDisplay());
}
