import { spawnSync } from "node:child_process";
import { globSync, mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const STAMP = join(ROOT, "dist/built");
const INPUTS = ["src/**/*", "scripts/build*.ts", "package-lock.json"];

/** Builds the app unless the last build is newer than everything that it is made of. */
export function buildIfStale(): void {
  const built = statSync(STAMP, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const isStale = globSync(INPUTS, { cwd: ROOT }).some((path) => statSync(join(ROOT, path)).mtimeMs > built);
  if (!isStale) return;
  const started = new Date();
  console.log("Building Talvero...");
  const { status } = spawnSync(process.execPath, [join(ROOT, "scripts/build.ts")], { cwd: ROOT, stdio: "inherit" });
  if (status !== 0) process.exit(1);
  mkdirSync(join(ROOT, "dist"), { recursive: true });
  writeFileSync(STAMP, `${started.toISOString()}\n`);
}
