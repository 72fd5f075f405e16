import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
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
 * Gives this run the message bus and, where it keeps secrets, the keyring that a desktop session has. What a session
 * lacks is started for the run alone and ends with it; one line says so.
 */
export async function completeSession(keepsSecrets: boolean): Promise<void> {
  if (process.platform !== "linux") return;
  const missing: string[] = [];
  if (!hasBus()) {
    await startBus();
    missing.push("message bus");
  }
  if (keepsSecrets && (missing.length > 0 || !hasKeyring())) {
    await startKeyring();
    missing.push("keyring");
  }
  if (missing.length > 0) console.log(`This session has no ${missing.join(" and no ")}: Talvero runs with its own.`);
}

/** Starts a program that serves this run and ends with it. */
function startServant(command: string, args: readonly string[], environment: NodeJS.ProcessEnv) {
  const servant = spawn(command, args, { stdio: ["pipe", "pipe", "ignore"], env: environment });
  servant.on("error", () => console.error(`There is no ${command} to start: please install it.`));
  servant.unref();
  process.on("exit", () => servant.kill());
  return servant;
}

async function startBus(): Promise<void> {
  const bus = startServant("dbus-daemon", ["--session", "--nofork", "--print-address=1"], process.env);
  for await (const line of createInterface({ input: bus.stdout })) {
    process.env.DBUS_SESSION_BUS_ADDRESS = line;
    return;
  }
}

/** Starts a keyring whose files last, apart from any that the reader may have. */
async function startKeyring(): Promise<void> {
  const data = join(process.env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "talvero-keyring");
  mkdirSync(data, { recursive: true, mode: 0o700 });
  const args = ["--foreground", "--unlock", "--components=secrets"];
  const keyring = startServant("gnome-keyring-daemon", args, { ...process.env, XDG_DATA_HOME: data });
  keyring.stdin.end("\n");
  for (let tries = 0; tries < 50 && !isOwned(); tries += 1) await sleep(100);
}
