/*
 * Runs the writer against real files in a new temporary folder for each test, removed afterwards.
 * Appending only queues a line, so the tests await a flush before they read files or look at
 * reports. The last test needs a process of its own, because its error stream must itself be full.
 */
import { execFileSync } from "node:child_process";
import { openSync } from "node:fs";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DailyFileWriter } from "./daily-file-writer.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "talvero-log-"));
});
afterEach(() => rm(folder, { recursive: true }));

test("each line goes to the file of its own day, in the order given", async () => {
  const logs = join(folder, "deep", "logs");
  const writer = new DailyFileWriter(logs, "talvero-main-");
  // Months count from zero, so this is local midnight of 5 March 2026, and one millisecond less
  // falls on 4 March.
  const midnight = new Date(2026, 2, 5).getTime();
  for (let line = 0; line < 50; line += 1) writer.append(`before ${line} é`, midnight - 1);
  writer.append("after", midnight);
  await writer.flush();
  expect(await readdir(logs)).toEqual(["talvero-main-20260304.log", "talvero-main-20260305.log"]);
  const expected = Array.from({ length: 50 }, (_, line) => `before ${line} é\n`).join("");
  expect(await readFile(join(logs, "talvero-main-20260304.log"), "utf8")).toBe(expected);
  expect(await readFile(writer.fileOf(midnight), "utf8")).toBe("after\n");
});

test("a file that grows too large keeps its newest lines, also where an earlier run began it", async () => {
  for (const run of ["first", "second"]) {
    // The second run's writer remembers no size and must take it from the file. Past 1000 bytes a
    // file keeps its last 500, less the line at the cut, so some 45 to 100 lines of about ten
    // bytes remain.
    const writer = new DailyFileWriter(folder, "talvero-main-", 1000);
    for (let line = 0; line < 200; line += 1) writer.append(`${run} ${line}`, 0);
    await writer.flush();
    const lines = (await readFile(writer.fileOf(0), "utf8")).trimEnd().split("\n");
    expect(lines.at(-1)).toBe(`${run} 199`);
    expect(lines.length).toBeGreaterThan(30);
    expect(lines.length).toBeLessThan(100);
    // A cut through the middle of a line would leave a fragment that fails this pattern.
    expect(lines.every((line) => /^(first|second) \d+$/.test(line))).toBe(true);
  }
});

test("a line that can't be written is reported, and the next is tried again", async () => {
  const logs = join(folder, "logs");
  // A plain file where the folder should be makes creating the folder fail with EEXIST.
  await writeFile(logs, "in the way");
  const writer = new DailyFileWriter(logs, "talvero-host-");
  const reported = vi.spyOn(console, "error").mockReturnValue();
  writer.append("lost", 0);
  await writer.flush();
  expect(reported.mock.calls.map(([text]) => text)).toEqual([
    expect.stringContaining(`a log line could not be written to ${writer.fileOf(0)}: EEXIST`),
  ]);
  reported.mockRestore();
  // The folder can be made now, since each line tries that anew.
  await rm(logs);
  writer.append("kept", 0);
  await writer.flush();
  expect(await readFile(writer.fileOf(0), "utf8")).toBe("kept\n");
});

test.runIf(process.platform === "linux")("a disk too full for the log and the error stream ends no process", () => {
  const program = `
    import { DailyFileWriter } from ${JSON.stringify(import.meta.resolve("./daily-file-writer.ts"))};
    const writer = new DailyFileWriter("/dev/full", "talvero-host-");
    writer.append("lost", 0);
    await writer.flush();
    setTimeout(() => console.log("goes on"), 20);`;
  // Whatever is written to this device fails as on a full disk.
  const stdio = ["ignore", "pipe", openSync("/dev/full", "w")] as const;
  const said = execFileSync(process.execPath, ["--input-type=module", "-e", program], { stdio: [...stdio] });
  expect(`${said}`).toBe("goes on\n");
});
