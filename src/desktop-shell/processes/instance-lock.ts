import { createHash } from "node:crypto";
import { mkdirSync, realpathSync, rmSync } from "node:fs";
import { createConnection, createServer } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { Logger } from "../../shared/log.ts";

const log = new Logger("desktop-shell/processes/instance-lock");

/** More than any start hands over; a longer message is no start of ours. */
const LONGEST_MESSAGE = 10_000;

/** Where the starts on one folder meet: on Linux and Windows a name that goes with its process, on macOS a file. */
function meetingPlace(folder: string): string {
  const name = createHash("sha256").update(folder).digest("hex").slice(0, 32);
  const user = userInfo().username;
  if (process.platform === "linux") return `\0talvero-${user}-${name}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\talvero-${user}-${name}`;
  return join(tmpdir(), `talvero-${name.slice(0, 16)}.sock`);
}

/**
 * Claims the folder for this process until it ends. When another process holds it, that one gets `handedOver` and the
 * answer is false. `onLaterStart` hears what each later start hands over.
 */
export async function claimFolder(
  folder: string,
  handedOver: unknown,
  onLaterStart: (handedOver: unknown) => void,
): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const place = meetingPlace(realpathSync(folder));
  if (await listen(place, onLaterStart)) return true;
  if (await handOver(place, handedOver)) return false;
  // Nobody answers: the file of a process that has ended, or a process that ended just now.
  if (!place.startsWith("\0")) rmSync(place, { force: true });
  return listen(place, onLaterStart);
}

function listen(place: string, onLaterStart: (handedOver: unknown) => void): Promise<boolean> {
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
    server.on("error", (error: NodeJS.ErrnoException) =>
      error.code === "EADDRINUSE" ? resolve(false) : reject(error),
    );
    server.listen(place, () => resolve(true));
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
