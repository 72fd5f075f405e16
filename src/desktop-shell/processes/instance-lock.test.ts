/*
 * Tests the claim of a folder between real processes: `otherStart` runs a second one that prints
 * what happens to it, while the test process claims the same folder. Killing or signalling the
 * other one shows when the folder passes on.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { claimFolder } from "./instance-lock.ts";

let scratch: string;
let folder: string;
const children: ChildProcess[] = [];

beforeEach(() => {
  scratch = mkdtempSync(join(tmpdir(), "talvero-lock-"));
  // Longer than a socket's path may be.
  folder = join(scratch, "a".repeat(120));
  mkdirSync(folder);
});
afterEach(() => {
  for (const child of children.splice(0)) child.kill("SIGKILL");
  rmSync(scratch, { recursive: true });
});

/** Another process that claims the folder, and ends at SIGUSR2 as the app does: not at once. */
function otherStart(claimed: string) {
  // The first line tells whether the claim succeeded, later ones what other starts hand over. The
  // interval keeps the process alive, since the claim's server is unreferenced.
  const program = `
    import { claimFolder } from ${JSON.stringify(resolve(import.meta.dirname, "instance-lock.ts"))};
    const hold = await claimFolder(${JSON.stringify(claimed)}, {}, (data) => console.log(JSON.stringify(data)));
    process.on("SIGUSR2", () => {
      hold.beginEnd();
      console.log("ending");
      setTimeout(() => process.exit(), 500);
    });
    console.log(hold !== undefined);
    setInterval(() => undefined, 1000);
  `;
  const child = spawn(process.execPath, ["--input-type=module", "-e", program], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  children.push(child);
  return {
    child,
    // Takes the next chunk of output, so call it before causing the line; a chunk that comes while
    // nobody waits is lost.
    line: (): Promise<string> => new Promise((done) => child.stdout.once("data", (text) => done(`${text}`.trim()))),
  };
}

it("gives a folder to one process, hands later starts over to it, and frees it with the process", async () => {
  // One process claims by the link, the other by the real path, and both must still meet.
  const link = join(scratch, "link");
  symlinkSync(folder, link);
  const first = otherStart(link);
  expect(await first.line()).toBe("true");
  const told = first.line();
  expect(await claimFolder(folder, { dataFolder: folder }, () => undefined)).toBeUndefined();
  expect(JSON.parse(await told)).toEqual({ dataFolder: folder });
  const ended = new Promise((done) => first.child.on("exit", done));
  first.child.kill("SIGKILL");
  // A claim made before the exit could still find the folder locked.
  await ended;
  const hold = await claimFolder(folder, {}, () => undefined);
  hold?.letGo();
  expect(await otherStart(folder).line(), "freed while this process goes on").toBe("true");
});

it("has a start wait for a process that is about to end, and then gives it the folder", async () => {
  const first = otherStart(folder);
  expect(await first.line()).toBe("true");
  const ending = first.line();
  const ended = new Promise((done) => first.child.on("exit", done));
  first.child.kill("SIGUSR2");
  // `ending` is printed after `beginEnd`, so the claim below can't connect and tries again every
  // 100 ms until the process exits, some 500 ms later.
  expect(await ending).toBe("ending");
  expect(await claimFolder(folder, {}, () => undefined)).toBeDefined();
  expect(await ended).toBe(0);
});
