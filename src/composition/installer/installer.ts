/**
 * Comes with every Linux package and runs on the package's own Node. With a folder it installs the version that was
 * unpacked there; with `--remove` it takes the installed Talvero away.
 */
import { readdirSync, readFileSync, readlinkSync, realpathSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { LOGIN_ITEM_FILES_ON_DISK, linuxLoginItem } from "../../features/system-start/login-item/linux-login-item.ts";
import { showOnDesktop, takeOffDesktop } from "../../installation/linux/desktop-places.ts";
import { homeOf, LAUNCHER } from "../../installation/linux/home.ts";
import { LinuxCopies } from "../../installation/linux/linux-copies.ts";
import { reasonOf } from "../../shared/core-error.ts";
import { autostartFolder } from "../main/run-record.ts";

/** How long a running Talvero may take to end in order. */
const ENDS_WITHIN_MS = 15_000;

/** The running Talvero of an installation: its main processes. */
function runningIn(home: string): readonly number[] {
  // The system names a running program by its real path.
  const versions = join(realpathSync(home), "versions/");
  return readdirSync("/proc")
    .map(Number)
    .filter((id) => {
      try {
        const [, script = ""] = readFileSync(`/proc/${id}/cmdline`, "utf8").split("\0");
        return readlinkSync(`/proc/${id}/exe`).startsWith(versions) && script.endsWith("main/main.js");
      } catch {
        return false;
      }
    });
}

function signalRunning(home: string, signal: NodeJS.Signals): void {
  for (const id of runningIn(home)) {
    try {
      process.kill(id, signal);
    } catch {
      // It has ended meanwhile.
    }
  }
}

async function endRunning(home: string): Promise<void> {
  signalRunning(home, "SIGTERM");
  for (let waited = 0; waited < ENDS_WITHIN_MS && runningIn(home).length > 0; waited += 100) await sleep(100);
  signalRunning(home, "SIGKILL");
}

async function install(folder: string): Promise<void> {
  const home = dirname(folder);
  const desktop = { data: dirname(home) };
  const copies = new LinuxCopies(home, desktop);
  // A running Talvero would clear away a version that it doesn't know.
  await endRunning(home);
  const version = await copies.add(folder);
  await showOnDesktop(join(home, "versions", version), join(home, LAUNCHER), desktop);
  await copies.putInForce(version);
}

async function remove(): Promise<void> {
  const home = homeOf(resolve(import.meta.dirname, ".."));
  if (home === undefined) throw new Error("this isn't an installed Talvero");
  await endRunning(home);
  // Without this, the package's file takes what a removal that was cut off has left for no whole installation.
  rmSync(join(home, "current"));
  const autostart = autostartFolder("Linux", process.env);
  // The desktop may have switched it off, which leaves its entry.
  await linuxLoginItem(autostart, join(home, LAUNCHER), LOGIN_ITEM_FILES_ON_DISK).set(false);
  await takeOffDesktop({ data: dirname(home) });
  const cache = join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "Talvero");
  for (const folder of [cache, home]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  console.log("Talvero is removed. Your data stays in your account's folder.");
}

const [, , task = ""] = process.argv;
try {
  await (task === "--remove" ? remove() : install(resolve(task)));
} catch (error) {
  console.error(reasonOf(error));
  process.exitCode = 1;
}
