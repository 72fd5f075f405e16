import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, it } from "vitest";
import { claimFolder } from "./instance-lock.ts";

it("gives a folder to one process, hands later starts over to it, and frees it with the process", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-lock-"));
  const other = `${folder}-link`;
  symlinkSync(folder, other);
  const program = `
    import { claimFolder } from ${JSON.stringify(resolve(import.meta.dirname, "instance-lock.ts"))};
    const held = await claimFolder(${JSON.stringify(other)}, {}, (data) => console.log(JSON.stringify(data)));
    console.log(held);
    setInterval(() => undefined, 1000);
  `;
  const first = spawn(process.execPath, ["--input-type=module", "-e", program], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const line = (): Promise<string> =>
    new Promise((done) => first.stdout.once("data", (text) => done(`${text}`.trim())));
  try {
    expect(await line()).toBe("true");
    const told = line();
    expect(await claimFolder(folder, { dataFolder: folder }, () => undefined)).toBe(false);
    expect(JSON.parse(await told)).toEqual({ dataFolder: folder });
    const ended = new Promise((done) => first.on("exit", done));
    first.kill("SIGKILL");
    await ended;
    expect(await claimFolder(folder, {}, () => undefined)).toBe(true);
  } finally {
    first.kill("SIGKILL");
    rmSync(other);
    rmSync(folder, { recursive: true });
  }
});
