import { spawnSync } from "node:child_process";
import { globSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const STAMP = join(ROOT, "dist/built");
const INPUTS = ["src/**/*", "scripts/build*.ts", "package-lock.json"];

/** Notes that everything in `dist` was built from the files as they were at `since`. */
export function markBuilt(since: Date): void {
  writeFileSync(STAMP, "");
  utimesSync(STAMP, since, since);
}

/** Builds the app unless the last build is newer than everything that it is made of; gives whether there is one. */
export function buildIfStale(): boolean {
  const built = statSync(STAMP, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const isStale = globSync(INPUTS, { cwd: ROOT }).some((path) => statSync(join(ROOT, path)).mtimeMs > built);
  if (!isStale) return true;
  console.log("Building Talvero...");
  const { status } = spawnSync(process.execPath, [join(ROOT, "scripts/build.ts")], { cwd: ROOT, stdio: "inherit" });
  return status === 0;
}
