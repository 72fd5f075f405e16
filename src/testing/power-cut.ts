import { execFileSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Keeps a copy of each file as it is when the disk has given its word for it, under the file's number. A copy that a kill
 * cuts short leaves the one before it.
 */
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
  char from[64], to[4096], whole[4096], part[65536];
  if (result != 0 || fstat(file, &about) != 0 || !S_ISREG(about.st_mode)) return result;
  snprintf(from, sizeof from, "/proc/self/fd/%d", file);
  snprintf(whole, sizeof whole, "%s/%lu", getenv("SYNCED"), (unsigned long)about.st_ino);
  snprintf(to, sizeof to, "%s.new", whole);
  int in = open(from, O_RDONLY), out = open(to, O_WRONLY | O_CREAT | O_TRUNC, 0600);
  for (ssize_t count; (count = read(in, part, sizeof part)) > 0;) if (write(out, part, count) != count) abort();
  close(in);
  close(out);
  if (rename(to, whole) != 0) abort();
  return result;
}
int fsync(int file) { return kept("fsync", file); }
int fdatasync(int file) { return kept("fdatasync", file); }
`;

/** Whether this machine can play a power cut: it takes a C compiler. */
export const canCutPower = process.platform === "linux" && ["/usr/bin/cc", "/usr/bin/gcc"].some(existsSync);

/** The power of the processes that run in its environment. */
interface PowerSupply {
  readonly environment: { readonly LD_PRELOAD: string; readonly SYNCED: string };
  /** Once the processes are gone: leaves each of the folder's files with only what the disk had confirmed. */
  cut(folder: string): void;
}

/** Counts as confirmed what the folder holds already. */
export function openPower(folder: string): PowerSupply {
  const place = mkdtempSync(join(tmpdir(), "talvero-power-"));
  process.once("exit", () => rmSync(place, { recursive: true, force: true }));
  const [witness, synced] = [join(place, "witness.so"), join(place, "synced")];
  mkdirSync(synced);
  execFileSync("cc", ["-shared", "-fPIC", "-w", "-xc", "-", "-o", witness, "-ldl"], { input: WITNESS });
  const confirmed = (file: string): string => join(synced, `${statSync(file).ino}`);
  for (const file of filesIn(folder)) copyFileSync(file, confirmed(file));
  return {
    environment: { LD_PRELOAD: witness, SYNCED: synced },
    cut(left) {
      for (const file of filesIn(left)) {
        const copy = confirmed(file);
        writeFileSync(file, existsSync(copy) ? readFileSync(copy) : "");
      }
    },
  };
}

function filesIn(folder: string): readonly string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}
