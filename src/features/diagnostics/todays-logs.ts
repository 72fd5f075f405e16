import { open } from "node:fs/promises";
import { join } from "node:path";
import { LOG_PREFIXES, localDay } from "../../shared/log.ts";
import { isMissing } from "../../shared/node/is-missing.ts";

const LINES_SHOWN = 200;
const TIMED_LINE = /^\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}\.\d{3}/;
const PIECE_LENGTH = 256 * 1024;
const LINE_END = 10;

/**
 * The newest lines of today's logs of each process, its older lines left out: enough of them that the newest lines of
 * all together are among them, with the start of the record that the first of them continues.
 */
export async function readTodaysLogs(folder: string, now: number): Promise<readonly (readonly string[])[]> {
  return Promise.all(LOG_PREFIXES.map((prefix) => newestLines(join(folder, `${prefix}${localDay(now)}.log`))));
}

/** Reads a file from its end until it has enough lines; a day's log may be far longer than what is shown of it. */
async function newestLines(path: string): Promise<readonly string[]> {
  let file: Awaited<ReturnType<typeof open>>;
  try {
    file = await open(path);
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
  try {
    let start = (await file.stat()).size;
    let end = Buffer.alloc(0);
    while (start > 0 && !hasEnough(linesOf(end, start))) {
      const length = Math.min(PIECE_LENGTH, start);
      const piece = Buffer.alloc(length);
      start -= length;
      await file.read(piece, 0, length, start);
      end = Buffer.concat([piece, end]);
    }
    return linesOf(end, start);
  } finally {
    await file.close();
  }
}

/** The whole lines of a file's end, which begins at `start`: a line that begins before it is left out. */
function linesOf(end: Buffer, start: number): readonly string[] {
  const first = start === 0 ? 0 : end.indexOf(LINE_END) + 1;
  const text = end.toString("utf8", first);
  return text.split("\n").filter((line) => line !== "");
}

/** Whether the last lines are all there, and the time of the first of them is known. */
function hasEnough(lines: readonly string[]): boolean {
  const before = lines.length - LINES_SHOWN;
  return before >= 0 && lines.slice(0, before + 1).some((line) => TIMED_LINE.test(line));
}

/**
 * The newest lines of all logs together, oldest first. A line without a time of its own continues the record before it
 * and stays behind it; lines of the same time keep the order of the logs.
 */
export function mergedLogLines(logs: readonly (readonly string[])[]): readonly string[] {
  const timed = logs.flatMap((lines) => {
    let time = "";
    return lines
      .filter((line) => line !== "")
      .map((line) => {
        time = TIMED_LINE.exec(line)?.[0] ?? time;
        return { time, line };
      });
  });
  const inOrder = timed.toSorted((one, other) => (one.time < other.time ? -1 : one.time > other.time ? 1 : 0));
  return inOrder.slice(-LINES_SHOWN).map(({ line }) => line);
}
