import { constants, mkdirSync, openSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createConnection, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { Logger } from "../../shared/log.ts";

const log = new Logger("desktop-shell/processes/instance-lock");

/** More than any start hands over; a longer message is no start of ours. */
const LONGEST_MESSAGE = 10_000;

/** A process that is ending frees its folder within this time. */
const ENDING_MS = 30_000;
const LOOK_EVERY_MS = 100;

/** The claim of a folder. It ends with the process at the latest, however that ends. */
export interface FolderHold {
  /** From now on later starts wait until the folder is free, and then take it. */
  beginEnd(): void;
  /** Frees the folder, which this process must not use any more. */
  letGo(): void;
}

/** By their folders. Whoever lets go of one lets go of its folder. */
const locks = new Map<string, DatabaseSync>();

/**
 * Claims the folder for this process. When another process holds it, that one gets `handedOver` and there is no answer.
 * `onLaterStart` hears what each later start hands over.
 */
export async function claimFolder(
  folder: string,
  handedOver: unknown,
  onLaterStart: (handedOver: unknown) => void,
): Promise<FolderHold | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const place = await meetingPlace(folder);
  const limit = Date.now() + ENDING_MS;
  while (!takeLock(folder)) {
    if (await handOver(place, handedOver)) return undefined;
    // The other process has only just begun, or is about to end.
    if (Date.now() > limit) throw new Error(`another Talvero holds ${folder} and does not answer`);
    await sleep(LOOK_EVERY_MS);
  }
  if (process.platform !== "win32") rmSync(place, { force: true });
  const server = await listen(place, onLaterStart);
  return {
    beginEnd: () => void server.close(),
    letGo() {
      server.close();
      locks.get(folder)?.close();
      locks.delete(folder);
    },
  };
}

const SQLITE_BUSY = 5;

/** Locks the folder unless another process has. The system takes the lock back when this process is gone. */
function takeLock(folder: string): boolean {
  const file = join(folder, "instance.lock");
  // Whoever can read a file can lock it.
  writeFileSync(file, "", { flag: "a", mode: 0o600 });
  const lock = new DatabaseSync(file);
  try {
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    locks.set(folder, lock);
    return true;
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}

/** Where the starts on one folder meet. Only this user can put anything there. */
async function meetingPlace(folder: string): Promise<string> {
  // A socket's path must be short, which the folder's own need not be.
  if (process.platform === "linux") {
    return `/proc/self/fd/${openSync(folder, constants.O_DIRECTORY)}/instance.sock`;
  }
  const { createHash } = await import("node:crypto");
  const name = createHash("sha256").update(realpathSync(folder)).digest("hex").slice(0, 32);
  if (process.platform === "win32") return `\\\\.\\pipe\\talvero-${userInfo().username}-${name}`;
  return join(tmpdir(), `talvero-${name.slice(0, 16)}.sock`);
}

function listen(place: string, onLaterStart: (handedOver: unknown) => void): Promise<Server> {
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("data", (part: string) => {
      text += part;
      if (text.length > LONGEST_MESSAGE) socket.destroy();
    });
    socket.on("end", () => {
      try {
        onLaterStart(JSON.parse(text));
      } catch (error) {
        log.warn("something that is no start of Talvero called", { error });
      }
    });
    socket.on("error", () => undefined);
  });
  server.unref();
  return new Promise((resolve, reject) => {
    server.on("error", reject);
    server.listen(place, () => resolve(server));
  });
}

/** How long the process that holds the folder may take to answer; one that hangs has been told all the same. */
const ANSWER_MS = 5000;

function handOver(place: string, handedOver: unknown): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(place, () => socket.end(JSON.stringify(handedOver)));
    socket.setTimeout(ANSWER_MS, () => socket.destroy());
    socket.on("error", () => resolve(false));
    socket.on("close", (failed) => resolve(!failed));
  });
}
