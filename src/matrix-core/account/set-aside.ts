import { existsSync } from "node:fs";
import { readdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Logger } from "../../shared/log.ts";
import type { Vault } from "../secrets/vault.ts";
import { hasWords, type OwnFile, STAGED, takeWords } from "../sending/left-words.ts";
import { keptValue } from "../storage/kept-values.ts";
import { openOwnFile, RECORD, type SessionRecord } from "./own-file.ts";

const log = new Logger("matrix-core/account/set-aside");

/** An account's folder under the name that it bears once it makes room for the next: "account.20260131…". */
export const asideOf = (folder: string): string => `${folder}.${new Date().toISOString().replace(/\D/g, "")}`;

/** Whether the folder holds something that its reader would miss; also when that can't be found out now. */
export function holdsWords(folder: string): boolean {
  try {
    using own = openOwnFile(folder);
    return hasWords(own);
  } catch {
    return true;
  }
}

/** Sets an account's folder aside with nothing in it but what its reader would miss. */
export async function keepWordsOnly(folder: string): Promise<void> {
  const aside = asideOf(folder);
  await rename(folder, aside);
  for (const name of await readdir(aside)) {
    if (!name.startsWith("own.") && name !== STAGED) await rm(join(aside, name), { recursive: true, force: true });
  }
}

/** An earlier session's folder whose words are in another one's file now. */
export interface TakenOver {
  readonly folder: string;
  readonly record: SessionRecord;
}

/**
 * Takes the words of sessions that could not go on into a new one, the oldest first: of those set aside and of the one in
 * `folder`. `vaultOf` gives what opens a session's seals, if it is the same person's. What fails stays for another time.
 */
export async function takeEarlierWords(
  folder: string,
  vaultOf: (record: SessionRecord) => Promise<Vault | undefined>,
  to: OwnFile,
): Promise<readonly TakenOver[]> {
  const [root, own] = [dirname(folder), basename(folder)];
  const aside = (await readdir(root)).filter((name) => name.startsWith(`${own}.`) && /\.\d+$/.test(name)).sort();
  const taken: TakenOver[] = [];
  for (const each of [...aside.map((name) => join(root, name)), ...(existsSync(folder) ? [folder] : [])]) {
    try {
      const record = await takeFrom(each, vaultOf, to);
      if (record) taken.push({ folder: each, record });
    } catch (error) {
      log.warn("an earlier session's words could not be taken over, and stay where they are", { folder: each, error });
    }
  }
  return taken;
}

async function takeFrom(
  folder: string,
  vaultOf: (record: SessionRecord) => Promise<Vault | undefined>,
  to: OwnFile,
): Promise<SessionRecord | undefined> {
  using own = openOwnFile(folder);
  const record = keptValue<SessionRecord>(own, RECORD);
  const vault = record && (await vaultOf(record));
  if (!vault) return undefined;
  await takeWords({ own, vault, folder }, to);
  return record;
}
