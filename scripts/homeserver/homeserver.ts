/**
 * A real Synapse on loopback for tests and for `npm run try`. It lives in a small Debian tree of its own in the cache
 * folder, which outlives the clone; each start gets new, empty data that its stop deletes.
 */
import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, openSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { CHRONICLE, configuration, type HomeserverLimits, LOG_CONFIGURATION } from "./configuration.ts";

const CACHE = join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "talvero", "homeserver");
const TREE = join(CACHE, "tree");
const SETTING_UP = join(CACHE, "setting-up");
const SERVER_MODULE = "usr/lib/python3/dist-packages/synapse/app/homeserver.py";
const START_LIMIT_MS = 300_000;

interface Homeserver {
  readonly address: string;
  /** Ends the server and deletes what it kept. */
  stop(): Promise<void>;
}

/** Starts a program that gets a signal when this process ends, however that comes about. */
function spawnServant(command: readonly string[], signal: "TERM" | "KILL", options: SpawnOptions): ChildProcess {
  return spawn("setpriv", ["--pdeathsig", signal, ...command], options);
}

/** Whether there is a tree to start a homeserver from. */
function isSetUp(): boolean {
  return existsSync(join(TREE, SERVER_MODULE));
}

/** Makes the tree unless it is there. It takes place only when it is whole, so a broken set-up is never used. */
export async function setUpHomeserver(): Promise<void> {
  if (isSetUp()) return;
  if (process.getuid?.() !== 0) throw new Error("the test homeserver is set up by root alone (it lives in a chroot)");
  if (await isSetUpByAnother()) return;
  console.log("Setting up a homeserver (once, some minutes)...");
  removeLeftovers(CACHE);
  const fresh = join(CACHE, `tree-${process.pid}`);
  writeFileSync(SETTING_UP, `${process.pid}`);
  try {
    const log = join(CACHE, "set-up.log");
    const output = openSync(log, "w");
    const made = spawnServant(
      ["debootstrap", "--variant=minbase", "--include=matrix-synapse,python3-cffi-backend", "sid", fresh],
      "TERM",
      { stdio: ["ignore", output, output], env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } },
    );
    const code = await new Promise((resolve) => {
      made.on("error", resolve);
      made.on("exit", resolve);
    });
    if (code !== 0 || !existsSync(join(fresh, SERVER_MODULE))) {
      const end = readFileSync(log, "utf8").trimEnd().split("\n").slice(-3).join("; ");
      throw new Error(`debootstrap could not make the homeserver's tree (${code}): ${end}`);
    }
    removeTree(TREE);
    renameSync(fresh, TREE);
  } finally {
    removeTree(fresh);
    rmSync(SETTING_UP, { force: true });
  }
}

/** Deletes a tree but nothing that is mounted in it, as the machine's own devices are while it is made. */
function removeTree(path: string): void {
  spawnSync("rm", ["-rf", "--one-file-system", path]);
}

/** Deletes what runs that were killed have left in a folder. */
function removeLeftovers(folder: string): void {
  for (const name of readdirSync(folder)) {
    const [, pid] = /^(?:tree|run)-(\d+)/.exec(name) ?? [];
    if (pid !== undefined && !isAlive(Number(pid))) removeTree(join(folder, name));
  }
}

/** Waits while another live process sets the tree up. */
async function isSetUpByAnother(): Promise<boolean> {
  mkdirSync(CACHE, { recursive: true });
  while (existsSync(SETTING_UP) && isAlive(Number(readFileSync(SETTING_UP, "utf8")))) await sleep(500);
  return isSetUp();
}

function isAlive(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  await new Promise((resolve) => server.close(resolve));
  return typeof address === "object" && address ? address.port : 0;
}

/** Starts a homeserver with open registration on loopback. It ends with this process at the latest. */
export async function startHomeserver(limits: HomeserverLimits = "None"): Promise<Homeserver> {
  await setUpHomeserver();
  removeLeftovers(join(TREE, "srv"));
  const port = await freePort();
  const name = `run-${process.pid}-${randomBytes(4).toString("hex")}`;
  const inside = `/srv/${name}`;
  const data = join(TREE, "srv", name);
  mkdirSync(data, { recursive: true });
  writeFileSync(join(data, "signing.key"), `ed25519 a_test ${randomBytes(32).toString("base64").replace(/=+$/, "")}\n`);
  writeFileSync(join(data, "log.yaml"), LOG_CONFIGURATION);
  writeFileSync(join(data, "chronicle.yaml"), CHRONICLE);
  writeFileSync(join(data, "homeserver.yaml"), configuration(inside, port, limits));
  const output = openSync(join(data, "output.log"), "w");
  const python = ["/usr/bin/python3", "-m", "synapse.app.homeserver", "-c", `${inside}/homeserver.yaml`];
  const server = spawnServant(["chroot", TREE, ...python], "KILL", {
    stdio: ["ignore", output, output],
    env: { PATH: "/usr/sbin:/usr/bin:/sbin:/bin", HOME: inside, LANG: "C.UTF-8" },
  });
  const stop = async (): Promise<void> => {
    await end(server);
    rmSync(data, { recursive: true, force: true });
  };
  const address = `http://127.0.0.1:${port}`;
  if (await answers(address, server)) return { address, stop };
  const last = readFileSync(join(data, "output.log"), "utf8").trimEnd().split("\n").slice(-5).join("\n");
  await stop();
  throw new Error(`the homeserver did not start:\n${last}`);
}

async function answers(address: string, server: ChildProcess): Promise<boolean> {
  const until = Date.now() + START_LIMIT_MS;
  while (Date.now() < until && server.exitCode === null && server.signalCode === null) {
    const answer = await fetch(`${address}/_matrix/client/versions`).catch(() => undefined);
    if (answer?.ok) return true;
    await sleep(100);
  }
  return false;
}

async function end(server: ChildProcess): Promise<void> {
  if (server.exitCode !== null || server.signalCode !== null) return;
  const ended = new Promise((resolve) => server.once("exit", resolve));
  server.kill("SIGKILL");
  await ended;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  if (process.argv[2] === "start") {
    const { address, stop } = await startHomeserver(process.argv[3] === "limited" ? "Own" : "None");
    console.log(address);
    for (const signal of ["SIGINT", "SIGTERM"] as const)
      process.once(signal, () => void stop().then(() => process.exit(0)));
  } else if (process.argv[2] === "set-up") {
    await setUpHomeserver();
    console.log(spawnSync("du", ["-sh", TREE], { encoding: "utf8" }).stdout.trim());
  } else console.log("set-up, start or start limited?");
}
