/*
 * Runs the real restart script against a `sleep` process that stands for the running app, and then
 * checks the two ways in which arranging fails.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { arrangeRestart, DETACHED_START_ON_DISK } from "./restart-talvero.ts";

it("starts the app again once this process has ended, with the reader's own arguments", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-restart-"));
  const told = join(folder, "told");
  const running = spawn("sleep", ["30"]);
  try {
    // After `-c` and its script, the shell takes `told` as `$0` and the rest as `$@`, so the
    // started program writes its own arguments into that file. `--autostart` is filtered out
    // before.
    const arranged = await arrangeRestart({
      program: ["/bin/sh", "-c", 'echo "$@" > "$0"', told],
      args: ["--autostart", "a b", "--flag"],
      processId: running.pid ?? 0,
      startDetached: DETACHED_START_ON_DISK,
    });
    expect(arranged).toBe(true);
    // The script looks every 0.1 seconds, so 400 ms give it several chances to start too early.
    await new Promise((later) => setTimeout(later, 400));
    expect(existsSync(told)).toBe(false);
    running.kill();
    // The shell creates the file before `echo` fills it, so an empty file means waiting on.
    while (!existsSync(told) || readFileSync(told, "utf8") === "") await new Promise((later) => setTimeout(later, 20));
    expect(readFileSync(told, "utf8")).toBe("a b --flag\n");
  } finally {
    running.kill();
    rmSync(folder, { recursive: true });
  }
});

it("tells when the restart can't be arranged, also because the program has gone", async () => {
  const noShell = () => Promise.reject(new Error("no shell"));
  const parts = { args: [], processId: 1 };
  // The shell exists, so here the start itself fails; in the next case the start would succeed and
  // the check of the program's path answers.
  expect(await arrangeRestart({ ...parts, program: ["/bin/sh"], startDetached: noShell })).toBe(false);
  expect(await arrangeRestart({ ...parts, program: ["/T"], startDetached: async () => undefined })).toBe(false);
});
