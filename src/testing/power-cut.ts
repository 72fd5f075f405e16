import { execFileSync, spawn } from "node:child_process";
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { createInterface } from "node:readline";

/** Keeps a copy of each file as it is when the disk has given its word for it, under the file's number. */
const WITNESS = `
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>
static int kept(const char *name, int file) {
  int (*real)(int) = dlsym(RTLD_NEXT, name);
  int result = real(file);
  struct stat about;
  char from[64], to[4096], part[65536];
  if (result != 0 || fstat(file, &about) != 0 || !S_ISREG(about.st_mode)) return result;
  snprintf(from, sizeof from, "/proc/self/fd/%d", file);
  snprintf(to, sizeof to, "%s/%lu", getenv("SYNCED"), (unsigned long)about.st_ino);
  int in = open(from, O_RDONLY), out = open(to, O_WRONLY | O_CREAT | O_TRUNC, 0600);
  for (ssize_t count; (count = read(in, part, sizeof part)) > 0;) if (write(out, part, count) != count) abort();
  close(in);
  close(out);
  return result;
}
int fsync(int file) { return kept("fsync", file); }
int fdatasync(int file) { return kept("fdatasync", file); }
`;

/** Whether this machine can play a power cut: it takes a C compiler. */
export const canCutPower = process.platform === "linux" && ["/usr/bin/cc", "/usr/bin/gcc"].some(existsSync);

/**
 * Runs a program and cuts the power at its first printed line. Gives a copy of the folder in which each file holds only
 * what the disk had confirmed by then.
 */
export async function cutPower(folder: string, program: string): Promise<string> {
  const place = mkdtempSync(join(tmpdir(), "talvero-power-"));
  const [witness, synced, left] = ["witness.so", "synced", "left"].map((name) => join(place, name)) as [
    string,
    string,
    string,
  ];
  mkdirSync(synced);
  execFileSync("cc", ["-shared", "-fPIC", "-w", "-xc", "-", "-o", witness, "-ldl"], { input: WITNESS });
  const child = spawn(process.execPath, ["--input-type=module", "--eval", program], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, LD_PRELOAD: witness, SYNCED: synced },
  });
  for await (const _ of createInterface({ input: child.stdout })) break;
  child.kill("SIGKILL");
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    const confirmed = join(synced, `${statSync(file).ino}`);
    const copy = join(left, relative(folder, file));
    mkdirSync(dirname(copy), { recursive: true });
    if (existsSync(confirmed)) copyFileSync(confirmed, copy);
    else writeFileSync(copy, "");
  }
  return left;
}
