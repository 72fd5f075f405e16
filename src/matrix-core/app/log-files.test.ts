/*
 * Checks on a real temporary folder, new for each test, which files the pruning deletes and which
 * it leaves.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { pruneLogs } from "./log-files.ts";

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "talvero-logs-"));
});
afterEach(() => rm(folder, { recursive: true }));

test("keeps the newest fourteen days of the prefix, and every other file", async () => {
  // Padding the day to two digits makes the order of the names the order of the days.
  const days = Array.from({ length: 20 }, (_, day) => `202601${String(day + 1).padStart(2, "0")}`);
  // Each misses in one way: another prefix, no eight digits, a further ending.
  const others = ["talvero-main-20200101.log", "talvero-core-notes.log", "talvero-core-20200101.log.gz"];
  await Promise.all([...days.map((day) => `talvero-core-${day}.log`), ...others].map((name) => file(name)));
  await mkdir(join(folder, "crashes"));

  await pruneLogs(folder, "talvero-core-");

  // Of 20 days the newest 14 stay, so the first 6 go.
  const left = days.slice(6).map((day) => `talvero-core-${day}.log`);
  expect((await readdir(folder)).sort()).toEqual([...left, ...others, "crashes"].sort());
});

test("has nothing to do where there is no folder", async () => {
  await expect(pruneLogs(join(folder, "none"), "talvero-core-")).resolves.toBeUndefined();
});

const file = (name: string) => writeFile(join(folder, name), "");
