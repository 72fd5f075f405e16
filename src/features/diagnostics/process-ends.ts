import type { DesktopShell, Stop } from "../../desktop-shell/interface.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/diagnostics/process-ends");

const CLEAN_EXIT = "clean-exit";

/** Logs the end of the engine and of each page's process. */
export function watchProcessEnds(shell: DesktopShell): Stop {
  return shell.onProcessEnded(({ type, name = type, reason, exitCode }) => {
    const level = reason === CLEAN_EXIT ? "info" : "error";
    logger.write(level, "a child process ended", { type, name, reason, exitCode });
  });
}
