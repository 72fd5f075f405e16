import { statfsSync } from "node:fs";

/** Databases and profiles grow by more than this at a time. */
const LEAST_SPACE_BYTES = 256 * 1024;

/** Whether the disk that holds the folder has no room for anything new; not where that can't be told. */
export function isDiskFull(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < LEAST_SPACE_BYTES;
  } catch {
    return false;
  }
}
