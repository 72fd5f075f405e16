import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { isMissing } from "../../shared/node/is-missing.ts";

/** How many days' log files of each kind are kept, today's included. */
const KEPT_DAYS = 14;

/** Deletes the log files of the prefix but the newest ones. Files of other names are left alone. */
export async function pruneLogs(folder: string, prefix: string): Promise<void> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const ours = names.filter((name) => name.startsWith(prefix) && /^\d{8}\.log$/.test(name.slice(prefix.length)));
  const old = ours.sort().reverse().slice(KEPT_DAYS);
  await Promise.all(old.map((name) => rm(join(folder, name), { force: true })));
}
