/*
 * Logs 1,000 lines through a file writer and counts the file requests that are pending once the
 * calls have returned.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Logger, startLog } from "../src/shared/log.ts";
import { DailyFileWriter } from "../src/shared/node/daily-file-writer.ts";
import { atMost, type Figure } from "./figure.ts";

/**
 * Node lists its pending asynchronous file requests under names that begin so; synchronous calls
 * do not appear here.
 */
const fileOperations = (): number =>
  process.getActiveResourcesInfo().filter((resource) => resource.startsWith("FSReq")).length;

export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const writer = new DailyFileWriter(folder, "bench-");
  startLog(writer.sink());
  const logger = new Logger("bench/logging");
  for (let line = 0; line < 1000; line += 1) logger.info("a line", { line });
  // Must be read before the first await, while no pending request could have finished and left the
  // list.
  const started = fileOperations();
  await writer.flush();
  rmSync(folder, { recursive: true });
  return [atMost("file operations that 1,000 logger calls start before they return", started, 0)];
}
