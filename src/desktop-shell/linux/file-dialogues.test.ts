/*
 * Starts a second process that asks for a file through a fake zenity placed first in its PATH,
 * then ends that process and waits until the dialogue's process is gone too. It relies on /proc.
 */
import { spawn } from "node:child_process";
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, it } from "vitest";

it("closes its dialogue when the app ends", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-dialogue-"));
  const dialogue = join(folder, "zenity");
  // The id is written under another name and then moved, so the test can't read a half-written
  // file. The exec keeps the shell's process id for the sleep.
  writeFileSync(dialogue, `#!/bin/sh\necho $$ > "${folder}/new" && mv "${folder}/new" "${folder}/id"\nexec sleep 60\n`);
  chmodSync(dialogue, 0o755);
  const module = resolve(import.meta.dirname, "file-dialogues.ts");
  const ask = `import(${JSON.stringify(module)}).then((it) => it.askForFile(undefined, { kind: "Open", filters: [], parent: "" }));`;
  const app = spawn(process.execPath, ["-e", `${ask} process.stdin.on("end", () => process.exit()).resume();`], {
    stdio: ["pipe", "ignore", "inherit"],
    env: { ...process.env, PATH: `${folder}:${process.env.PATH}` },
  });
  await expect.poll(() => existsSync(join(folder, "id"))).toBe(true);
  const id = readFileSync(join(folder, "id"), "utf8").trim();
  expect(existsSync(`/proc/${id}`)).toBe(true);
  app.stdin.end();
  await expect.poll(() => existsSync(`/proc/${id}`)).toBe(false);
  rmSync(folder, { recursive: true });
});
