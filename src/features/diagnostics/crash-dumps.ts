import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "../../shared/node/is-missing.ts";

const DUMP_ENDING = ".dmp";
/** What the engine writes beside each dump. */
const META_ENDING = ".meta";
const CRASH_DUMPS_KEPT = 10;

export interface CrashDump {
  readonly path: string;
  /** When it was written, in milliseconds since the epoch. */
  readonly time: number;
}

/** The crash dumps below the folder, in any subfolder; none when the folder is missing. */
export async function crashDumpsIn(folder: string): Promise<readonly CrashDump[]> {
  let names: readonly string[];
  try {
    names = await readdir(folder, { recursive: true });
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
  const paths = names.filter((name) => name.endsWith(DUMP_ENDING)).map((name) => join(folder, name));
  const dumps = await Promise.all(paths.map(dumpAt));
  return dumps.filter((dump) => dump !== undefined);
}

/** The dump; none when it went meanwhile: the engine moves a dump once it is whole, and old ones are deleted. */
async function dumpAt(path: string): Promise<CrashDump | undefined> {
  try {
    return { path, time: (await stat(path)).mtimeMs };
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export const newestFirst = (dumps: readonly CrashDump[]): readonly CrashDump[] =>
  dumps.toSorted((one, other) => other.time - one.time);

/** Deletes all dumps but the newest ten; answers how many went. */
export async function pruneCrashDumps(folder: string): Promise<number> {
  const old = newestFirst(await crashDumpsIn(folder)).slice(CRASH_DUMPS_KEPT);
  for (const { path } of old) {
    await rm(path, { force: true });
    await rm(`${path.slice(0, -DUMP_ENDING.length)}${META_ENDING}`, { force: true });
  }
  return old.length;
}
