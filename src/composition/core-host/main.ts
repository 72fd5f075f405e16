import { enableCompileCache, flushCompileCache } from "node:module";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { openParentChannel } from "../../desktop-shell/child/parent-channel.ts";
import type { ToCoreHost } from "../../shared/core-host-messages.ts";
import { HOST_LOG_PREFIX, Logger, startLog } from "../../shared/log.ts";
import { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import { loadCore } from "./load-core.ts";
import { mainProcessMessages } from "./message-queue.ts";

/** The core host: the process that loads the Matrix core and serves the page. */
const logger = new Logger("composition/core-host/main");

/** By then the first window is drawn, and little is made from then on. */
const START_MS = 2500;

let logFiles: DailyFileWriter | undefined;

async function exit(code: number): Promise<void> {
  await logFiles?.flush();
  await channel.sent();
  process.exit(code);
}

const receive = mainProcessMessages({
  toMain: (message) => channel.post(message),
  loadCore: (folder) => {
    // What Node has made of the core at one start serves the next. It lies beside this version's files and goes with them.
    enableCompileCache(join(folder, "../compiled"));
    return loadCore(folder);
  },
  startLogFiles: (folder) => {
    logFiles = new DailyFileWriter(folder, HOST_LOG_PREFIX);
    startLog(logFiles.sink());
  },
  exit,
});

const channel = openParentChannel((message, ports) => void receive(message as ToCoreHost, ports));

// A promise that nobody waits for, deep in a library, is no reason to take the reader's session down.
const outlive = (error: unknown): void => logger.error("a failure reached nobody", { error });
process.on("unhandledRejection", outlive);
process.on("uncaughtException", (error: unknown) => {
  // The session hears of a damaged store by itself, and opens it anew.
  if (error instanceof Error && "code" in error && error.code === "ERR_SQLITE_ERROR") return outlive(error);
  logger.error("the core host failed", { error });
  void exit(1);
});

// What the start leaves behind, above all the file of the encryption's program, would lie in memory for long.
setTimeout(() => {
  // What is made under other flags serves no start.
  flushCompileCache();
  setFlagsFromString("--expose-gc");
  runInNewContext("gc()");
}, START_MS).unref();
