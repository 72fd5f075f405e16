import { spawn } from "node:child_process";
import { access, constants } from "node:fs/promises";
import { Logger } from "../../../shared/log.ts";
import { AUTOSTART_ARGUMENT } from "../autostart-argument.ts";

const logger = new Logger("features/system-start/hardware-acceleration/restart-talvero");

const SHELL = "/bin/sh";
/** The script's own name among the processes. */
const SCRIPT_NAME = "talvero-restart";
/** Waits until the process of the first argument has ended, and becomes the program of the others. */
const WAIT_THEN_START = 'while kill -0 "$1" 2>/dev/null; do sleep 0.1; done; shift; exec "$@"';

/** Starts a program that outlives this one; completes once it has started. */
type DetachedStart = (program: string, args: readonly string[]) => Promise<void>;

export const DETACHED_START_ON_DISK: DetachedStart = (program, args) =>
  new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: "ignore" });
    child.on("error", reject);
    child.on("spawn", () => {
      child.unref();
      resolve();
    });
  });

export interface RestartParts {
  /** The program that runs now, with the script that it was started with, if any. */
  readonly program: readonly string[];
  /** The arguments of this start. */
  readonly args: readonly string[];
  readonly processId: number;
  readonly startDetached: DetachedStart;
}

/** Arranges that the app starts again once this process has ended; answers whether that could be arranged. */
export async function arrangeRestart({ program, args, processId, startDetached }: RestartParts): Promise<boolean> {
  const command = [...program, ...args.filter((argument) => argument !== AUTOSTART_ARGUMENT)];
  try {
    // Moved or deleted since this start, it could not be started again, and nobody would be left to tell.
    await access(program[0] ?? "", constants.X_OK);
    await startDetached(SHELL, ["-c", WAIT_THEN_START, SCRIPT_NAME, `${processId}`, ...command]);
    return true;
  } catch (error) {
    logger.warn("Talvero could not start its restart and keeps running", { program: program[0], error });
    return false;
  }
}
