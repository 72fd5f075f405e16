import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const SECRETS = "org.freedesktop.secrets";
const BUS_CALL = ["--session", "--print-reply", "--dest=org.freedesktop.DBus", "/org/freedesktop/DBus"];

/** One sentence that names the way out when there is no screen to draw on; none when there is one. */
export function displayProblem(): string | undefined {
  if (process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return undefined;
  return "There is no display to open a window on: start Talvero from a desktop session, or under `xvfb-run`.";
}

function hasBus(): boolean {
  if (process.env.DBUS_SESSION_BUS_ADDRESS) return true;
  return existsSync(join(process.env.XDG_RUNTIME_DIR || `/run/user/${process.getuid?.()}`, "bus"));
}

function askBus(method: string, ...words: string[]): string {
  return spawnSync("dbus-send", [...BUS_CALL, `org.freedesktop.DBus.${method}`, ...words], { encoding: "utf8" }).stdout;
}

const isOwned = (): boolean => askBus("NameHasOwner", `string:${SECRETS}`).includes("boolean true");

/** Whether somebody on the bus keeps secrets, or would be started to. */
const hasKeyring = (): boolean => isOwned() || askBus("ListActivatableNames").includes(SECRETS);

/**
 * Gives a run the message bus and the keyring that a desktop session has. Where there is no bus, the same script is
 * started again within a bus of its own, and this process only waits for it: then the answer is the exit code.
 */
export async function joinSession(
  script: string,
  needs: "Bus" | "BusAndKeyring" = "BusAndKeyring",
): Promise<number | undefined> {
  if (process.platform !== "linux") return undefined;
  if (!hasBus()) {
    const child = spawn("dbus-run-session", ["--", process.execPath, script, ...process.argv.slice(2)], {
      stdio: "inherit",
      env: { ...process.env, TALVERO_OWN_BUS: "1" },
    });
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => child.kill(signal));
    return new Promise<number | undefined>((resolve) => {
      child.on("error", () => resolve(undefined));
      child.on("exit", (code) => resolve(code ?? 1));
    });
  }
  if (needs === "Bus") return undefined;
  const hasOwnBus = process.env.TALVERO_OWN_BUS === "1";
  if (hasOwnBus || !hasKeyring()) {
    await startKeyring();
    console.log(`This session has no ${hasOwnBus ? "message bus" : "keyring"}: Talvero runs with its own keyring.`);
  }
  return undefined;
}

/** Starts a keyring whose files last, apart from any that the reader may have. It ends with this process. */
async function startKeyring(): Promise<void> {
  const data = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "talvero-keyring");
  mkdirSync(data, { recursive: true, mode: 0o700 });
  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
    stdio: ["pipe", "ignore", "ignore"],
    env: { ...process.env, XDG_DATA_HOME: data },
  });
  keyring.on("error", () => console.error("There is no keyring to start: please install gnome-keyring."));
  keyring.stdin.end("\n");
  keyring.unref();
  process.on("exit", () => keyring.kill());
  for (let tries = 0; tries < 50 && !isOwned(); tries += 1) await sleep(100);
}
